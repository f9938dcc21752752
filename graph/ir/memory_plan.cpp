#include "graph/ir/memory_plan.h"

#include "foundation/block_memory.h"
#include "foundation/message.h"
#include "graph/ir/access.h"
#include "graph/ir/control_flow.h"
#include "graph/ir/kernel_row.h"

#include <algorithm>
#include <array>
#include <map>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

namespace velt {
namespace {

constexpr uint64_t failed = IR::none;
constexpr uint64_t chunk_alignment = 256;

// The k-th operation of a subgraph owns two steps: 2k + 1 while it runs, 2k + 2 after it.
struct interval {
  uint64_t first, last;
  bool overlaps(const interval& other) const { return first <= other.last && other.first <= last; }
  friend bool operator==(const interval&, const interval&) = default;
  uint64_t length() const { return first <= last ? last - first + 1 : 0; }     // that of `always` wraps to 0
};
constexpr interval always{0, ~uint64_t{0}}, never{1, 0};

interval intersection(const interval& a, const interval& b) {
  const interval common{std::max(a.first, b.first), std::min(a.last, b.last)};
  return common.first <= common.last ? common : never;
}

struct workspace_tensor {
  uint64_t index;              // of the record
  interval life;
  uint64_t bytes;
  uint64_t alignment;
};

// --- Packing ----------------------------------------------------------------------------------------
//
// Memory is a row of groups of four chunks. A tensor starts in one chunk and may spill into the next ones of its
// group; tensors that are not alive together share chunks. Tensors come largest first, so nothing runs past its
// group: 1000 bytes make chunks of 256, 256, 256 and 232.
class packing {
 public:
  explicit packing(size_t tensors) : leaves_(1) {
    while (leaves_ < tensors) leaves_ *= 2;
    busy_.assign(2 * leaves_, never);
  }

  void place(const workspace_tensor& tensor) {
    size_t group = next_group(0, tensor.life), chunk = 4;
    for (; group < groups_.size(); group = next_group(group + 1, tensor.life))
      if ((chunk = find_chunk(groups_[group], tensor)) < 4) break;
    if (group == groups_.size()) add_group(tensor.bytes), chunk = 0;
    occupy(group, chunk, tensor);
  }

  // Hands every tensor its offset: f(tensor, offset). Answers false when an offset does not fit.
  template <class F> bool for_each_offset(F&& f) const {
    uint64_t offset = 0;
    for (const group& g : groups_) {
      if (offset > ~uint64_t{0} - g.alignment) return false;
      offset = align_up(offset, g.alignment);
      for (const chunk& c : g.chunks) {
        for (const workspace_tensor* tensor : c.tensors)
          if (!f(*tensor, offset)) return false;
        const auto next = checked_add(offset, c.size);
        if (!next) return false;
        offset = *next;
      }
    }
    return true;
  }

 private:
  // When some memory is taken. Tensors that follow each other without a gap share a record.
  class timetable {
   public:
    // An input may hand its memory over to an output that starts at the same place, not to one that starts inside: so
    // nothing may begin right after a tensor that started in an earlier chunk.
    bool is_free(const interval& life, bool all_continue = false) const {
      if (records_.empty() || life.last < records_.begin()->first) return true;
      const record& r = std::prev(records_.upper_bound(life.last))->second;
      return r.last < life.first && !((r.continues || all_continue) && r.last + 1 == life.first);
    }

    // `continues`: the tensor started in an earlier chunk.
    void take(interval life, bool continues) {
      // Tensors of one size come in reverse order, so that most stand in front of all others.
      const bool is_first = records_.empty() || life.first < records_.begin()->first;
      const auto after = is_first ? records_.begin() : records_.lower_bound(life.first);
      const bool joins_after = after != records_.end() && after->first == life.last + 1;
      const bool joins_before = !is_first && std::prev(after)->second.last + 1 == life.first;
      const record end = joins_after ? after->second : record{life.last, continues};
      if (joins_before) {
        const auto before = std::prev(after);
        if (joins_after) records_.erase(after);
        before->second = end;
        life.first = before->first;
      } else if (joins_after) {
        auto node = records_.extract(after);
        node.key() = life.first;
        records_.insert(std::move(node));
      } else {
        records_.emplace_hint(after, life.first, end);
      }
      life.last = end.last;
      if (life.length() >= longest_.length()) longest_ = life;
    }

    const interval& longest() const { return longest_; }      // a time when it is taken; `never` while it is not

   private:
    struct record { uint64_t last; bool continues; };          // of the last tensor
    std::map<uint64_t, record, std::less<>, block_allocator<std::pair<const uint64_t, record>>>
        records_;  // by first step
    interval longest_ = never;
  };
  struct chunk {
    uint64_t size = 0;
    timetable parts;                                  // of tensors that leave some of the group free
    std::vector<const workspace_tensor*> tensors;     // that start here
  };
  struct group {
    std::array<chunk, 4> chunks;
    uint64_t bytes, alignment = 1;
    timetable whole;                                  // of tensors that take all of it

    bool is_free(size_t j, const interval& life) const {
      return whole.is_free(life, j != 0) && chunks[j].parts.is_free(life);
    }
  };

  // The first group from `start` on in which some chunk may be free. `busy_` is a tree over the groups that knows,
  // for every node, steps at which all chunks below it are taken: where many tensors are alive at the same time,
  // as in the backward half of a training step, a look at each group would take quadratic time.
  size_t next_group(size_t start, const interval& life) const {
    size_t node = start + leaves_;
    while (start < groups_.size()) {
      while (node % 2 == 0 && busy_[node / 2].overlaps(life)) node /= 2;
      if (!busy_[node].overlaps(life)) {
        while (node < leaves_) node = busy_[2 * node].overlaps(life) ? 2 * node + 1 : 2 * node;
        return std::min(node - leaves_, groups_.size());
      }
      // Everything below this node is taken: on to what stands right of it.
      while (node % 2 == 1 && node > 1) node /= 2;
      if (node <= 1) break;
      ++node;
      size_t leaf = node;
      while (leaf < leaves_) leaf *= 2;
      start = leaf - leaves_;
    }
    return groups_.size();
  }

  static size_t find_chunk(const group& g, const workspace_tensor& tensor) {
    for (size_t j = 0; j < 4; ++j) {
      const uint64_t room = g.chunks[j].size + (j == 2 ? g.chunks[3].size : 0);
      if ((j == 0 || room >= tensor.bytes) && g.is_free(j, tensor.life)) return j;
    }
    return 4;
  }

  void add_group(uint64_t bytes) {
    const uint64_t quarter = align_up(bytes / 4 + (bytes % 4 != 0), chunk_alignment);
    group& added = groups_.emplace_back();
    added.bytes = bytes;
    for (chunk& c : added.chunks) {
      c.size = std::min(quarter, bytes);
      bytes -= c.size;
    }
  }

  void occupy(size_t position, size_t first, const workspace_tensor& tensor) {
    group& g = groups_[position];
    g.alignment = std::max(g.alignment, tensor.alignment);
    g.chunks[first].tensors.push_back(&tensor);
    if (tensor.bytes == g.bytes) g.whole.take(tensor.life, false);
    else
      for (size_t j = first, left = tensor.bytes; j < 4 && left > 0; ++j) {
        g.chunks[j].parts.take(tensor.life, j != first);
        left -= std::min(left, g.chunks[j].size);
      }
    interval taken = always;
    for (const chunk& c : g.chunks)
      if (c.size != 0) taken = intersection(taken, c.parts.longest());
    if (g.whole.longest().length() > taken.length()) taken = g.whole.longest();
    size_t node = position + leaves_;
    busy_[node] = taken;
    while (node /= 2) {
      const interval both = intersection(busy_[2 * node], busy_[2 * node + 1]);
      if (both == busy_[node]) break;
      busy_[node] = both;
    }
  }

  size_t leaves_;
  std::vector<interval> busy_;
  std::vector<group> groups_;
};

// --- One subgraph -----------------------------------------------------------------------------------

// The one size of a tensor that others lie in.
int64_t& inner_bytes(const PlannedGraph& graph, const IR::SerializedTensor& inside) {
  return const_cast<int64_t&>(read_shape(graph.shape_area, resolve_version(graph.view, inside)).sizes[0]);
}

// What the tensor takes now: a size that is not known yet counts as one byte, and is planned again later.
uint64_t runtime_tensor_bytes(const GraphView& graph, const IR::SerializedTensor& tensor) {
  const int64_t bytes = get_tensor_byte_size(graph, tensor);
  if (bytes < 0) return has_unknown_size(graph, tensor) ? 1 : failed;
  return std::max<uint64_t>(1, uint64_t(bytes));
}

// Where an operand's memory is. `direct`: its first byte is the first byte there, and its elements lie as one
// expects; only such operands can hand memory over.
struct storage { const IR::SerializedTensor* tensor; bool direct; };
storage storage_of(const GraphView& graph, const IR::SerializedTensor& operand) {
  storage found{&operand, true};
  while (found.tensor->id.storage() == IR::Storage::view) {
    const IR::SerializedTensor& view = *found.tensor;
    const TensorShape shape = get_tensor_shape(graph, view);
    const bool strided = view.layout == IR::Layout::strided || view.layout == IR::Layout::strided_dynamic;
    const bool plain = resolve_version(graph, view).layout == IR::Layout::plain;
    const bool broadcast = strided && shape.rank > 0 && shape.strides && (shape.sizes[0] == 0 || shape.strides[0] == 0);
    found.direct &= view.data_offset == 0 && (plain || broadcast);
    found.tensor = &get_tensor(graph, view.target());
  }
  found.direct &= found.tensor->layout == IR::Layout::plain;
  return found;
}

// Subgraphs that live in the memory behind an operation's results.
std::optional<std::array<uint32_t, 2>> blocks_of(const GraphView& graph, const IR::SerializedOperationV3& op) {
  if (op.kernel_id == KERNEL_SUBGRAPH_COND) {
    const auto& cond = op_params<cond_params>(graph, op);
    return {{cond.then_branch, cond.else_branch}};
  }
  if (op.kernel_id != KERNEL_SUBGRAPH_WHILE) return {};
  const auto& loop = op_params<while_params>(graph, op);
  if (loop.own_subgraph != while_params::none) return {};          // it is planned when it runs
  return {{loop.cond_block, loop.body_block}};
}

struct block {
  uint32_t subgraph;
  const IR::SerializedTensor* inside;          // the workspace tensor it lives in; null for the outermost one
  std::vector<workspace_tensor> tensors;
  uint64_t bytes = 0, alignment = 1;
};

class planner {
 public:
  planner(const PlannedGraph& graph, uint32_t subgraph) : planned_(graph), graph_(graph.view) {
    blocks_.push_back({subgraph, nullptr, {}});
  }

  uint64_t plan(uint32_t mode) {
    if (!collect_blocks()) return failed;
    // Blocks stand behind those that run them: inner ones are sized first, and moved last.
    for (size_t i = blocks_.size(); i-- > 0;) {
      block& b = blocks_[i];
      if (!(mode == 0 && i == 0 ? place_side_by_side(b) : find_lives(b) && pack(b))) return failed;
      if (b.inside) enlarge(*b.inside, b);
    }
    for (const block& b : blocks_)
      if (b.inside)
        for (const workspace_tensor& tensor : b.tensors)
          planned_.tensors[tensor.index].data_offset += b.inside->data_offset;
    for (const auto& [index, home] : guests_) {
      planned_.tensors[index].data_offset = planned_.tensors[home].data_offset;
      planned_.capacities[index] = planned_.capacities[home];
    }
    return blocks_.front().bytes;
  }

 private:
  std::span<const IR::SerializedOperationV3> operations(uint32_t subgraph) const {
    const auto range = graph_.subgraphs[subgraph].operations();
    return graph_.operations.subspan(range.begin, range.end - range.begin);
  }

  bool collect_blocks() {
    std::unordered_set<uint32_t> known{blocks_.front().subgraph};
    for (size_t i = 0; i < blocks_.size(); ++i)
      for (const IR::SerializedOperationV3& op : operations(blocks_[i].subgraph))
        if (const auto blocks = blocks_of(graph_, op)) {
          const IR::SerializedTensor& inside = get_op_tensor(graph_, op, count_results(graph_, op));
          if (inside.id.storage() != IR::Storage::workspace || inside.rank != 1) return false;
          inner_bytes(planned_, inside) = 0;
          for (uint32_t subgraph : *blocks) {
            if (!known.insert(subgraph).second) return false;      // a block has one place only
            blocks_.push_back({subgraph, &inside, {}});
          }
        }
    return true;
  }

  void enlarge(const IR::SerializedTensor& inside, const block& b) {
    int64_t& size = inner_bytes(planned_, inside);
    size = std::max(size, int64_t(b.bytes));
    uint64_t& alignment = inner_alignment_[inside.id.index()];
    alignment = std::max(alignment, b.alignment);
  }

  bool add(block& b, const IR::SerializedTensor& tensor, const interval& life) {
    const uint64_t index = tensor.id.index();
    const auto left_out = left_out_.find(index);
    const uint64_t bytes = left_out == left_out_.end() ? runtime_tensor_bytes(graph_, tensor) : left_out->second;
    uint64_t alignment = std::max<uint64_t>({1, element_bytes(get_tensor_data_type(graph_, tensor)), tensor.link});
    if (const auto inner = inner_alignment_.find(index); inner != inner_alignment_.end())
      alignment = std::max(alignment, inner->second);
    b.tensors.push_back({index, life, bytes, alignment});
    b.alignment = std::max(b.alignment, alignment);
    return bytes != failed;
  }

  bool find_lives(block& b) {
    const uint64_t first_tensor = get_subgraph_function(graph_, b.subgraph).first_tensor;
    std::vector<uint64_t> used;
    uint64_t step = 1;
    for (const IR::SerializedOperationV3& op : operations(b.subgraph)) {
      const auto operands = get_op_operands(graph_, op);
      const std::byte* uses = graph_.layout_info.data() + op.layout_offset;
      for (size_t k = 0; k < operands.size(); ++k) {
        const storage memory = storage_of(graph_, get_tensor(graph_, operands[k]));
        if (memory.tensor->id.storage() != IR::Storage::workspace || memory.tensor->subgraph != b.subgraph) continue;
        auto use = memory.direct ? uint8_t(uses[k]) : uint8_t(IR::in_use_throughout);
        if (use == IR::in_use_by_size && runtime_tensor_bytes(graph_, *memory.tensor) ==
                                             runtime_tensor_bytes(graph_, get_tensor(graph_, operands[0])))
          use = IR::in_use_during;
        const uint64_t index = memory.tensor->id.index();
        if (index - first_tensor >= lives_.size()) lives_.resize(index - first_tensor + 1, unused);
        interval& life = lives_[index - first_tensor];
        if (life.first == unused.first) used.push_back(index);
        life.first = std::min(life.first, use & IR::in_use_during ? step : step + 1);
        life.last = std::max(life.last, use & IR::in_use_after ? step + 1 : step);
      }
      step += 2;
    }
    if (planned_.runner) leave_out_results(b.subgraph, first_tensor);
    share_places(b.subgraph, first_tensor);
    b.tensors.reserve(used.size());
    return std::all_of(used.rbegin(), used.rend(), [&](uint64_t index) {
      const interval life = std::exchange(lives_[index - first_tensor], unused);
      return guests_.contains(index) || add(b, graph_.tensors[index], {life.first, std::max(life.first, life.last)});
    });
  }

  // Operations that run as one share what is left of their first result from the first to the last of them. Views that
  // stand between them may be of other tensors, such as the values of an attention.
  void leave_out_results(uint32_t subgraph, uint64_t first_tensor) {
    const auto all = operations(subgraph);
    const auto result_of = [&](size_t i) { return storage_of(graph_, get_op_tensor(graph_, all[i], 0)).tensor; };
    for (size_t i = 0; i < all.size(); ++i) {
      const JoinedRoom room = plan_joined_operations(graph_, *planned_.runner, all.subspan(i));
      if (room.operations == 0 || result_of(i)->subgraph != subgraph) continue;
      const size_t last = i + room.operations - 1;
      interval& life = lives_[result_of(i)->id.index() - first_tensor];
      life = {std::min(life.first, 2 * i + 1), std::max(life.last, 2 * last + 2)};
      left_out_.emplace(result_of(i)->id.index(), room.bytes);
      while (++i < last)
        if (!find_kernel(all[i].kernel_id)->is_alias) left_out_.emplace(result_of(i)->id.index(), 1);
      *planned_.leaves_out_results = true;
    }
  }

  // Operations that can work in place write over their input wherever nobody needs it later: less memory passes through
  // the caches, and the operation before can do their work, too.
  void share_places(uint32_t subgraph, uint64_t first_tensor) {
    const auto own_tensor = [&](IR::TensorId id) {
      const IR::SerializedTensor& tensor = get_tensor(graph_, id);
      return id.storage() == IR::Storage::workspace && tensor.subgraph == subgraph &&
             tensor.layout <= IR::Layout::strided ? &tensor : nullptr;
    };
    // Tensors with open sizes have strides of their own, which follow from these.
    const auto lie_alike = [&](const IR::SerializedTensor& a, const IR::SerializedTensor& b) {
      const int64_t* const strides = get_tensor_shape(graph_, a).strides;
      return a.layout == b.layout && a.rank == b.rank &&
             (!strides || std::equal(strides, strides + a.rank, get_tensor_shape(graph_, b).strides));
    };
    uint64_t step = 1;
    for (const IR::SerializedOperationV3& op : operations(subgraph)) {
      const uint64_t during = std::exchange(step, step + 2);
      const KernelRow* row = find_kernel(op.kernel_id);
      if (!row || !row->works_in_place) continue;
      const auto operands = get_op_operands(graph_, op);
      const IR::SerializedTensor *out = own_tensor(operands[0]), *in = own_tensor(operands[op.output_count]);
      if (!in || !out || in == out || in->link < out->link || !lie_alike(*in, *out) ||
          get_tensor_byte_size(graph_, *in) != get_tensor_byte_size(graph_, *out))
        continue;
      const bool is_read_twice = std::ranges::any_of(operands.subspan(op.output_count + 1), [&](IR::TensorId id) {
        return storage_of(graph_, get_tensor(graph_, id)).tensor == in;
      });
      const auto found = guests_.find(in->id.index());
      const uint64_t home = found == guests_.end() ? in->id.index() : found->second;
      interval &life = lives_[home - first_tensor], &result = lives_[out->id.index() - first_tensor];
      if (is_read_twice || life.last > during + 1 || result.first < during) continue;
      life.last = std::max(life.last, result.last);
      guests_.emplace(out->id.index(), home);
    }
  }

  bool pack(block& b) {
    std::sort(b.tensors.begin(), b.tensors.end(), [](const workspace_tensor& a, const workspace_tensor& c) {
      return a.bytes != c.bytes ? a.bytes > c.bytes : a.index > c.index;
    });
    packing chunks(b.tensors.size());
    for (const workspace_tensor& tensor : b.tensors) chunks.place(tensor);
    const bool fits = chunks.for_each_offset([&](const workspace_tensor& tensor, uint64_t offset) {
      return set_offset(b, tensor, offset);
    });
    if (fits && (planned_.messages.message_mask & information))
      planned_.messages.report(information, text<200>("Subgraph %u: workspace size %zu, lower bound (LOAD) %zu",
                                                      b.subgraph, size_t(b.bytes), size_t(lower_bound(b))).c_str());
    return fits;
  }

  // The most bytes in use at one step.
  static uint64_t lower_bound(const block& b) {
    std::map<uint64_t, int64_t> changes;
    for (const workspace_tensor& tensor : b.tensors) {
      changes[tensor.life.first] += int64_t(tensor.bytes);
      changes[tensor.life.last + 1] -= int64_t(tensor.bytes);
    }
    int64_t load = 0, largest = 0;
    for (const auto& [step, change] : changes) largest = std::max(largest, load += change);
    return uint64_t(largest);
  }

  bool set_offset(block& b, const workspace_tensor& tensor, uint64_t offset) {
    const auto end = checked_add(offset, tensor.bytes);
    if (!end || *end > uint64_t(INT64_MAX)) return false;
    planned_.tensors[tensor.index].data_offset = offset;
    const bool has_room = !left_out_.contains(tensor.index) &&
                          (tensor.bytes > 1 || !has_unknown_size(graph_, graph_.tensors[tensor.index]));
    planned_.capacities[tensor.index] = tensor.bytes | (has_room ? 0 : outgrown);
    b.bytes = std::max(b.bytes, *end);
    return true;
  }

  // Every workspace tensor of the subgraph gets a place of its own.
  bool place_side_by_side(block& b) {
    const IR::SerializedFunction& function = get_subgraph_function(graph_, b.subgraph);
    for (uint64_t t = function.first_tensor; t < function.tensor_end; ++t) {
      const IR::SerializedTensor& tensor = graph_.tensors[t];
      if (tensor.id.storage() != IR::Storage::workspace || tensor.subgraph != b.subgraph) continue;
      if (!add(b, tensor, always)) return false;
      const workspace_tensor& placed = b.tensors.back();
      if (!set_offset(b, placed, align_up(b.bytes, placed.alignment))) return false;
    }
    return true;
  }

  const PlannedGraph& planned_;
  const GraphView& graph_;
  static constexpr interval unused{~uint64_t{0}, 0};
  std::vector<block> blocks_;                  // each behind the one that runs it
  std::vector<interval> lives_;                // of the block that is being planned, by record
  std::unordered_map<uint64_t, uint64_t> inner_alignment_;
  std::unordered_map<uint64_t, uint64_t> left_out_;    // results that joined operations hand on, and what they get
  std::unordered_map<uint64_t, uint64_t> guests_;      // tensors without a place of their own, and whose they share
};

}  // namespace

uint32_t count_results(const GraphView& graph, const IR::SerializedOperationV3& op) {
  if (op.kernel_id == KERNEL_SUBGRAPH_COND) return op.output_count - 1;
  if (op.kernel_id == KERNEL_SUBGRAPH_WHILE) return op_params<while_params>(graph, op).workspace();
  return op.output_count;
}

JoinedRoom plan_joined_operations(const GraphView& graph, const GraphInternal& runner,
                                  std::span<const IR::SerializedOperationV3> operations) {
  const KernelRow* const row = find_kernel(operations[0].kernel_id);
  if (!row || !row->plan_join) return {};
  const int64_t bytes = get_tensor_byte_size(graph, get_op_tensor(graph, operations[0], 0));
  if (bytes < 0) return {};
  const JoinedRoom room = row->plan_join(runner, operations);
  return room.bytes < uint64_t(bytes) ? room : JoinedRoom{};
}

PlannedGraph plan_in_image(const GraphView& image, std::vector<uint64_t>& capacities, const MessageReceiver& messages) {
  const auto writable = [](const auto section) {
    using T = std::remove_const_t<typename decltype(section)::element_type>;
    return std::span(const_cast<T*>(section.data()), section.size());
  };
  capacities.resize(image.tensors.size());
  return {image, writable(image.tensors), writable(image.shape_area), capacities, messages};
}

uint64_t plan_subgraph_workspace(const PlannedGraph& graph, uint32_t subgraph, uint32_t mode) {
  return planner(graph, subgraph).plan(mode);
}

uint64_t plan_loop_workspace(const PlannedGraph& graph, const IR::SerializedOperationV3& op, uint32_t mode) {
  const auto& loop = op_params<while_params>(graph.view, op);
  const IR::SerializedTensor& inside = get_op_tensor(graph.view, op, loop.workspace());
  const uint64_t cond = plan_subgraph_workspace(graph, loop.cond_block, mode);
  const uint64_t body = plan_subgraph_workspace(graph, loop.body_block, mode);
  if (cond == failed || body == failed) return failed;
  inner_bytes(graph, inside) = int64_t(std::max(cond, body));
  const uint64_t size = plan_subgraph_workspace(graph, loop.own_subgraph, 0);
  for (const uint32_t block : {loop.cond_block, loop.body_block})
    rebase_subgraph_tree_workspace(graph, block, inside.data_offset);
  return size;
}

// Dynamic parts among the nested subgraphs have memory of their own, and so has all that is nested in them.
void rebase_subgraph_tree_workspace(const PlannedGraph& graph, uint32_t subgraph, uint64_t base) {
  const uint32_t end = graph.view.subgraphs[subgraph].nested_end;
  std::vector<bool> moves(end - subgraph + 1);
  moves[0] = true;
  for (uint32_t i = subgraph + 1; i <= end; ++i)
    moves[i - subgraph] = graph.view.subgraphs[i].nested && moves[uint32_t(graph.view.subgraphs[i].parent) - subgraph];
  const IR::SerializedFunction& function = get_subgraph_function(graph.view, subgraph);
  for (uint64_t t = function.first_tensor; t < function.tensor_end; ++t) {
    IR::SerializedTensor& tensor = graph.tensors[t];
    if (tensor.id.storage() == IR::Storage::workspace && tensor.subgraph >= subgraph && tensor.subgraph <= end &&
        moves[tensor.subgraph - subgraph])
      tensor.data_offset += base;
  }
}

}  // namespace velt
