#include "graph/ir/memory_plan.h"

#include "foundation/arena.h"
#include "foundation/message.h"
#include "graph/ir/access.h"
#include "graph/ir/control_flow.h"
#include "graph/ir/kernel_info.h"

#include <algorithm>
#include <array>
#include <map>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

namespace velt {
namespace {

constexpr uint64_t planning_failed = IR::none;
constexpr uint64_t chunk_alignment = 256;

// A range of time steps. Each operation of a subgraph has two steps: operation k is executed at step 2k + 1, and step
// 2k + 2 is the time after it.
struct interval {
  uint64_t first, last;
  bool overlaps(const interval& other) const { return first <= other.last && other.first <= last; }
  friend bool operator==(const interval&, const interval&) = default;
  // returns 0 for `always`, whose length overflows
  uint64_t length() const { return first <= last ? last - first + 1 : 0; }
};
constexpr interval always{0, ~uint64_t{0}}, never{1, 0};

interval intersection(const interval& a, const interval& b) {
  const interval overlap{std::max(a.first, b.first), std::min(a.last, b.last)};
  return overlap.first <= overlap.last ? overlap : never;
}

struct workspace_tensor {
  uint64_t index;              // index of the tensor in the graph
  interval lifetime;
  uint64_t bytes;
  uint64_t alignment;
};

// --- Packing ----------------------------------------------------------------------------------------

// Assigns memory to tensors. Tensors with disjoint lifetimes can share memory.
//
// The memory is divided into groups of four chunks. A tensor begins at the start of a chunk, and may extend into the
// next chunks of the group. The largest tensors must be added first, so that none is larger than its group. For
// example, a tensor of 1000 bytes creates a group with chunks of 256, 256, 256 and 232 bytes.
class memory_packer {
 public:
  explicit memory_packer(size_t tensor_count) : leaf_count_(1) {
    while (leaf_count_ < tensor_count) leaf_count_ *= 2;
    busy_interval_tree_.assign(2 * leaf_count_, never);
  }

  void add_tensor(const workspace_tensor& tensor) {
    size_t group_index = find_partly_free_group(0, tensor.lifetime), chunk_index = 4;
    for (; group_index < groups_.size(); group_index = find_partly_free_group(group_index + 1, tensor.lifetime))
      if ((chunk_index = find_free_chunk(groups_[group_index], tensor)) < 4) break;
    if (group_index == groups_.size()) add_group(tensor.bytes), chunk_index = 0;
    place_tensor(group_index, chunk_index, tensor);
  }

  // Calls visit_tensor(tensor, offset) for each tensor. Returns false if `visit_tensor` returns false, or if an offset
  // overflows.
  template <class F> bool for_each_offset(F&& visit_tensor) const {
    uint64_t offset = 0;
    for (const chunk_group& group : groups_) {
      if (offset > ~uint64_t{0} - group.alignment) return false;
      offset = align_up(offset, group.alignment);
      for (const chunk& current_chunk : group.chunks) {
        for (const workspace_tensor* tensor : current_chunk.tensors)
          if (!visit_tensor(*tensor, offset)) return false;
        const auto next_offset = checked_add(offset, current_chunk.size);
        if (!next_offset) return false;
        offset = *next_offset;
      }
    }
    return true;
  }

 private:
  // The time steps at which a part of the memory is in use, as a list of intervals. Adjacent intervals are merged.
  class reservation_list {
   public:
    // Whether the memory is free during `lifetime`.
    //
    // An output may only overwrite an input of its operation if both have the same address. So if a tensor starts in an
    // earlier chunk, its memory isn't free yet in the first step after the tensor's lifetime.
    // `all_start_in_earlier_chunk` treats all reservations like this.
    bool is_free_during(const interval& lifetime, bool all_start_in_earlier_chunk = false) const {
      if (reservations_.empty() || lifetime.last < reservations_.begin()->first) return true;
      const reservation& previous = std::prev(reservations_.upper_bound(lifetime.last))->second;
      return previous.last < lifetime.first &&
             !((previous.starts_in_earlier_chunk || all_start_in_earlier_chunk) && previous.last + 1 == lifetime.first);
    }

    // Reserves the memory for a tensor. `starts_in_earlier_chunk` is true if the tensor begins in an earlier chunk of
    // the group, and extends into this one.
    void add_reservation(interval lifetime, bool starts_in_earlier_chunk) {
      // Tensors of equal size are added in descending order of their index, so most reservations are inserted at the
      // front.
      const bool is_first = reservations_.empty() || lifetime.first < reservations_.begin()->first;
      const auto next = is_first ? reservations_.begin() : reservations_.lower_bound(lifetime.first);
      const bool is_adjacent_to_next = next != reservations_.end() && next->first == lifetime.last + 1;
      const bool is_adjacent_to_previous = !is_first && std::prev(next)->second.last + 1 == lifetime.first;
      const reservation merged_reservation =
          is_adjacent_to_next ? next->second : reservation{lifetime.last, starts_in_earlier_chunk};
      if (is_adjacent_to_previous) {
        const auto previous = std::prev(next);
        if (is_adjacent_to_next) reservations_.erase(next);
        previous->second = merged_reservation;
        lifetime.first = previous->first;
      } else if (is_adjacent_to_next) {
        auto node = reservations_.extract(next);
        node.key() = lifetime.first;
        reservations_.insert(std::move(node));
      } else {
        reservations_.emplace_hint(next, lifetime.first, merged_reservation);
      }
      lifetime.last = merged_reservation.last;
      if (lifetime.length() >= longest_reserved_interval_.length()) longest_reserved_interval_ = lifetime;
    }

    // returns the longest interval without a gap, or `never` if nothing is reserved
    const interval& longest_reserved_interval() const { return longest_reserved_interval_; }

   private:
    // `last` is the last time step of the reservation. `starts_in_earlier_chunk` is whether the tensor that uses the
    // memory at that time starts in an earlier chunk.
    struct reservation { uint64_t last; bool starts_in_earlier_chunk; };
    std::map<uint64_t, reservation, std::less<>, arena_allocator<std::pair<const uint64_t, reservation>>>
        reservations_;  // the key is the first step of the reservation
    interval longest_reserved_interval_ = never;
  };
  struct chunk {
    uint64_t size = 0;
    reservation_list reservations;                    // reservations by tensors that are smaller than the group
    std::vector<const workspace_tensor*> tensors;     // tensors that begin at this chunk
  };
  struct chunk_group {
    std::array<chunk, 4> chunks;
    uint64_t bytes, alignment = 1;
    reservation_list reservations;                    // reservations by tensors that are as large as the group

    bool is_free_during(size_t chunk_index, const interval& lifetime) const {
      return reservations.is_free_during(lifetime, chunk_index != 0) &&
             chunks[chunk_index].reservations.is_free_during(lifetime);
    }
  };

  // Returns the first group from `start` on in which a chunk may be free during `lifetime`.
  //
  // `busy_interval_tree_` is a binary tree whose leaves are the groups. Each node contains an interval during which all
  // chunks below the node are in use, so that the search can skip them. Without the tree, the search would take
  // quadratic time if many tensors are in use at the same time, as in the backward pass of a training step.
  size_t find_partly_free_group(size_t start, const interval& lifetime) const {
    size_t tree_node = start + leaf_count_;
    while (start < groups_.size()) {
      while (tree_node % 2 == 0 && busy_interval_tree_[tree_node / 2].overlaps(lifetime)) tree_node /= 2;
      if (!busy_interval_tree_[tree_node].overlaps(lifetime)) {
        while (tree_node < leaf_count_)
          tree_node = busy_interval_tree_[2 * tree_node].overlaps(lifetime) ? 2 * tree_node + 1 : 2 * tree_node;
        return std::min(tree_node - leaf_count_, groups_.size());
      }
      // All groups below this node are in use during `lifetime`. Continue with the next node to the right.
      while (tree_node % 2 == 1 && tree_node > 1) tree_node /= 2;
      if (tree_node <= 1) break;
      ++tree_node;
      size_t leaf = tree_node;
      while (leaf < leaf_count_) leaf *= 2;
      start = leaf - leaf_count_;
    }
    return groups_.size();
  }

  static size_t find_free_chunk(const chunk_group& group, const workspace_tensor& tensor) {
    for (size_t chunk_index = 0; chunk_index < 4; ++chunk_index) {
      const uint64_t available_bytes =
          group.chunks[chunk_index].size + (chunk_index == 2 ? group.chunks[3].size : 0);
      if ((chunk_index == 0 || available_bytes >= tensor.bytes) && group.is_free_during(chunk_index, tensor.lifetime))
        return chunk_index;
    }
    return 4;
  }

  void add_group(uint64_t bytes) {
    const uint64_t chunk_size = align_up(bytes / 4 + (bytes % 4 != 0), chunk_alignment);
    chunk_group& group = groups_.emplace_back();
    group.bytes = bytes;
    for (chunk& new_chunk : group.chunks) {
      new_chunk.size = std::min(chunk_size, bytes);
      bytes -= new_chunk.size;
    }
  }

  void place_tensor(size_t group_index, size_t first_chunk, const workspace_tensor& tensor) {
    chunk_group& group = groups_[group_index];
    group.alignment = std::max(group.alignment, tensor.alignment);
    group.chunks[first_chunk].tensors.push_back(&tensor);
    if (tensor.bytes == group.bytes) group.reservations.add_reservation(tensor.lifetime, false);
    else
      for (size_t chunk_index = first_chunk, remaining_bytes = tensor.bytes; chunk_index < 4 && remaining_bytes > 0;
           ++chunk_index) {
        group.chunks[chunk_index].reservations.add_reservation(tensor.lifetime, chunk_index != first_chunk);
        remaining_bytes -= std::min(remaining_bytes, group.chunks[chunk_index].size);
      }
    interval fully_busy_interval = always;
    for (const chunk& c : group.chunks)
      if (c.size != 0)
        fully_busy_interval = intersection(fully_busy_interval, c.reservations.longest_reserved_interval());
    if (group.reservations.longest_reserved_interval().length() > fully_busy_interval.length())
      fully_busy_interval = group.reservations.longest_reserved_interval();
    size_t tree_node = group_index + leaf_count_;
    busy_interval_tree_[tree_node] = fully_busy_interval;
    while (tree_node /= 2) {
      const interval common_busy_interval =
          intersection(busy_interval_tree_[2 * tree_node], busy_interval_tree_[2 * tree_node + 1]);
      if (common_busy_interval == busy_interval_tree_[tree_node]) break;
      busy_interval_tree_[tree_node] = common_busy_interval;
    }
  }

  size_t leaf_count_;
  std::vector<interval> busy_interval_tree_;
  std::vector<chunk_group> groups_;
};

// --- One subgraph -----------------------------------------------------------------------------------

// Returns the size of a container. A container is a workspace tensor with one dimension, which holds the workspace of
// nested subgraphs.
int64_t& get_workspace_container_size(const WorkspacePlan& plan, const IR::SerializedTensor& container) {
  return const_cast<int64_t&>(read_shape(plan.shape_area, resolve_mutable_version(plan.graph, container)).sizes[0]);
}

// Returns how many bytes a tensor needs with its current sizes. Returns 1 if a size is unknown, since the memory is
// planned again when the size is known.
uint64_t current_tensor_bytes(const GraphView& graph, const IR::SerializedTensor& tensor) {
  const int64_t bytes = get_tensor_byte_size(graph, tensor);
  if (bytes < 0) return has_unknown_size(graph, tensor) ? 1 : planning_failed;
  return std::max<uint64_t>(1, uint64_t(bytes));
}

// The tensor that owns the memory of an operand. `is_reusable` is whether an output may reuse this memory. For that,
// the operand must begin at the first byte, and must be contiguous or broadcast.
struct memory_owner_info { const IR::SerializedTensor* tensor; bool is_reusable; };
memory_owner_info find_memory_owner(const GraphView& graph, const IR::SerializedTensor& operand) {
  memory_owner_info memory{&operand, true};
  while (memory.tensor->id.storage() == IR::Storage::view) {
    const IR::SerializedTensor& view = *memory.tensor;
    const TensorShape shape = get_tensor_shape(graph, view);
    const bool is_strided = view.layout == IR::Layout::strided || view.layout == IR::Layout::strided_dynamic;
    const bool is_contiguous = resolve_mutable_version(graph, view).layout == IR::Layout::plain;
    const bool is_broadcast =
        is_strided && shape.rank > 0 && shape.strides && (shape.sizes[0] == 0 || shape.strides[0] == 0);
    memory.is_reusable &= view.data_offset == 0 && (is_contiguous || is_broadcast);
    memory.tensor = &get_tensor(graph, view.target());
  }
  memory.is_reusable &= memory.tensor->layout == IR::Layout::plain;
  return memory;
}

// Returns the nested subgraphs of a conditional or a loop if their workspace is an output of the operation, otherwise
// nullopt.
std::optional<std::array<uint32_t, 2>> get_nested_subgraphs(const GraphView& graph,
                                                            const IR::SerializedOperationV3& op) {
  if (op.kernel_id == KERNEL_SUBGRAPH_COND) {
    const auto& cond = op_params<cond_params>(graph, op);
    return {{cond.then_branch, cond.else_branch}};
  }
  if (op.kernel_id != KERNEL_SUBGRAPH_WHILE) return {};
  const auto& loop = op_params<while_params>(graph, op);
  // The workspace of this loop is planned when the loop is executed.
  if (loop.own_subgraph != while_params::none) return {};
  return {{loop.cond_block, loop.body_block}};
}

struct planned_subgraph {
  uint32_t index;
  // The tensor that holds the workspace of this subgraph. Null for the outermost subgraph.
  const IR::SerializedTensor* workspace_container;
  std::vector<workspace_tensor> tensors;
  uint64_t bytes = 0, alignment = 1;
};

class workspace_planner {
 public:
  workspace_planner(const WorkspacePlan& plan, uint32_t subgraph) : plan_(plan), graph_(plan.graph) {
    subgraphs_.push_back({subgraph, nullptr, {}});
  }

  uint64_t plan_workspace(uint32_t planning_mode) {
    if (!collect_nested_subgraphs()) return planning_failed;
    // Plan the innermost subgraphs first. Their workspace is in a tensor of the enclosing subgraph, whose size must be
    // known before that subgraph is planned. `subgraphs_` lists each subgraph after the one that executes it.
    for (size_t i = subgraphs_.size(); i-- > 0;) {
      planned_subgraph& subgraph = subgraphs_[i];
      if (!(planning_mode == 0 && i == 0 ? assign_separate_memory(subgraph)
                                         : compute_lifetimes(subgraph) && assign_shared_memory(subgraph)))
        return planning_failed;
      if (subgraph.workspace_container) grow_workspace_container(*subgraph.workspace_container, subgraph);
    }
    for (const planned_subgraph& subgraph : subgraphs_)
      if (subgraph.workspace_container)
        for (const workspace_tensor& tensor : subgraph.tensors)
          plan_.tensors[tensor.index].data_offset += subgraph.workspace_container->data_offset;
    for (const auto& [index, owner] : memory_owners_) {
      plan_.tensors[index].data_offset = plan_.tensors[owner].data_offset;
      plan_.capacities[index] = plan_.capacities[owner];
    }
    return subgraphs_.front().bytes;
  }

 private:
  std::span<const IR::SerializedOperationV3> get_operations(uint32_t subgraph) const {
    const auto range = graph_.subgraphs[subgraph].operations();
    return graph_.operations.subspan(range.begin, range.end - range.begin);
  }

  bool collect_nested_subgraphs() {
    std::unordered_set<uint32_t> collected_subgraphs{subgraphs_.front().index};
    for (size_t i = 0; i < subgraphs_.size(); ++i)
      for (const IR::SerializedOperationV3& op : get_operations(subgraphs_[i].index))
        if (const auto nested_subgraphs = get_nested_subgraphs(graph_, op)) {
          const IR::SerializedTensor& container = get_op_tensor(graph_, op, count_non_scratch_outputs(graph_, op));
          if (container.id.storage() != IR::Storage::workspace || container.rank != 1) return false;
          get_workspace_container_size(plan_, container) = 0;
          for (uint32_t subgraph : *nested_subgraphs) {
            if (!collected_subgraphs.insert(subgraph).second) return false;  // each subgraph has only one workspace
            subgraphs_.push_back({subgraph, &container, {}});
          }
        }
    return true;
  }

  void grow_workspace_container(const IR::SerializedTensor& container, const planned_subgraph& subgraph) {
    int64_t& size = get_workspace_container_size(plan_, container);
    size = std::max(size, int64_t(subgraph.bytes));
    uint64_t& alignment = container_alignments_[container.id.index()];
    alignment = std::max(alignment, subgraph.alignment);
  }

  bool add_tensor(planned_subgraph& subgraph, const IR::SerializedTensor& tensor, const interval& lifetime) {
    const uint64_t index = tensor.id.index();
    const auto elided_result = elided_result_bytes_.find(index);
    const uint64_t bytes =
        elided_result == elided_result_bytes_.end() ? current_tensor_bytes(graph_, tensor) : elided_result->second;
    uint64_t alignment =
        std::max<uint64_t>({1, element_bytes(get_tensor_data_type(graph_, tensor)), tensor.target_or_alignment});
    if (const auto container = container_alignments_.find(index); container != container_alignments_.end())
      alignment = std::max(alignment, container->second);
    subgraph.tensors.push_back({index, lifetime, bytes, alignment});
    subgraph.alignment = std::max(subgraph.alignment, alignment);
    return bytes != planning_failed;
  }

  bool compute_lifetimes(planned_subgraph& subgraph) {
    const uint64_t first_tensor = get_subgraph_function(graph_, subgraph.index).first_tensor;
    std::vector<uint64_t> used_tensors;
    uint64_t execution_step = 1;
    for (const IR::SerializedOperationV3& op : get_operations(subgraph.index)) {
      const auto operands = get_op_operands(graph_, op);
      const std::byte* operand_uses = graph_.layout_info.data() + op.layout_offset;
      for (size_t k = 0; k < operands.size(); ++k) {
        const memory_owner_info memory = find_memory_owner(graph_, get_tensor(graph_, operands[k]));
        if (memory.tensor->id.storage() != IR::Storage::workspace || memory.tensor->subgraph != subgraph.index)
          continue;
        auto operand_use = memory.is_reusable ? uint8_t(operand_uses[k]) : uint8_t(IR::in_use_throughout);
        if (operand_use == IR::in_use_by_size && current_tensor_bytes(graph_, *memory.tensor) ==
                                                     current_tensor_bytes(graph_, get_tensor(graph_, operands[0])))
          operand_use = IR::in_use_during_operation;
        const uint64_t index = memory.tensor->id.index();
        if (index - first_tensor >= lifetimes_.size()) lifetimes_.resize(index - first_tensor + 1, unused_lifetime);
        interval& lifetime = lifetimes_[index - first_tensor];
        if (lifetime.first == unused_lifetime.first) used_tensors.push_back(index);
        lifetime.first =
            std::min(lifetime.first, operand_use & IR::in_use_during_operation ? execution_step : execution_step + 1);
        lifetime.last =
            std::max(lifetime.last, operand_use & IR::in_use_after_operation ? execution_step + 1 : execution_step);
      }
      execution_step += 2;
    }
    if (plan_.context) elide_results(subgraph.index, first_tensor);
    reuse_input_memory(subgraph.index, first_tensor);
    subgraph.tensors.reserve(used_tensors.size());
    return std::all_of(used_tensors.rbegin(), used_tensors.rend(), [&](uint64_t index) {
      const interval lifetime = std::exchange(lifetimes_[index - first_tensor], unused_lifetime);
      return memory_owners_.contains(index) ||
             add_tensor(subgraph, graph_.tensors[index], {lifetime.first, std::max(lifetime.first, lifetime.last)});
    });
  }

  // Saves memory for intermediate results of operations that will be fused. These operations share one buffer, which
  // takes the place of the first result until the last operation ends. Some of the operations may only create views of
  // other tensors, such as the values of an attention.
  void elide_results(uint32_t subgraph, uint64_t first_tensor) {
    const auto ops = get_operations(subgraph);
    const auto find_result = [&](size_t i) {
      return find_memory_owner(graph_, get_op_tensor(graph_, ops[i], 0)).tensor;
    };
    for (size_t i = 0; i < ops.size(); ++i) {
      const FusedMemory fused_memory = plan_fused_memory(graph_, *plan_.context, ops.subspan(i));
      if (fused_memory.operation_count == 0 || find_result(i)->subgraph != subgraph) continue;
      const size_t last_operation = i + fused_memory.operation_count - 1;
      interval& lifetime = lifetimes_[find_result(i)->id.index() - first_tensor];
      lifetime = {std::min(lifetime.first, 2 * i + 1), std::max(lifetime.last, 2 * last_operation + 2)};
      elided_result_bytes_.emplace(find_result(i)->id.index(), fused_memory.first_result_bytes);
      while (++i < last_operation)
        if (!find_kernel(ops[i].kernel_id)->is_alias) elided_result_bytes_.emplace(find_result(i)->id.index(), 1);
      *plan_.elides_results = true;
    }
  }

  // Lets an operation that can work in place overwrite its input, if no later operation reads this input. Then less
  // memory passes through the caches, and the operation may be fused with the previous one.
  void reuse_input_memory(uint32_t subgraph, uint64_t first_tensor) {
    const auto find_tensor_of_subgraph = [&](IR::TensorId id) {
      const IR::SerializedTensor& tensor = get_tensor(graph_, id);
      return id.storage() == IR::Storage::workspace && tensor.subgraph == subgraph &&
             tensor.layout <= IR::Layout::strided ? &tensor : nullptr;
    };
    // Contiguous tensors have no strides in their shape block, even if their sizes are dynamic. Their strides follow
    // from the sizes.
    const auto have_same_layout = [&](const IR::SerializedTensor& a, const IR::SerializedTensor& b) {
      const int64_t* const strides = get_tensor_shape(graph_, a).strides;
      return a.layout == b.layout && a.rank == b.rank &&
             (!strides || std::equal(strides, strides + a.rank, get_tensor_shape(graph_, b).strides));
    };
    uint64_t next_step = 1;
    for (const IR::SerializedOperationV3& op : get_operations(subgraph)) {
      const uint64_t execution_step = std::exchange(next_step, next_step + 2);
      const KernelInfo* kernel = find_kernel(op.kernel_id);
      if (!kernel || !kernel->works_in_place) continue;
      const auto operands = get_op_operands(graph_, op);
      const IR::SerializedTensor *output = find_tensor_of_subgraph(operands[0]),
                                 *input = find_tensor_of_subgraph(operands[op.output_count]);
      if (!input || !output || input == output || input->target_or_alignment < output->target_or_alignment ||
          !have_same_layout(*input, *output) ||
          get_tensor_byte_size(graph_, *input) != get_tensor_byte_size(graph_, *output))
        continue;
      const bool is_read_twice = std::ranges::any_of(operands.subspan(op.output_count + 1), [&](IR::TensorId id) {
        return find_memory_owner(graph_, get_tensor(graph_, id)).tensor == input;
      });
      const auto owner_entry = memory_owners_.find(input->id.index());
      const uint64_t memory_owner = owner_entry == memory_owners_.end() ? input->id.index() : owner_entry->second;
      interval &lifetime = lifetimes_[memory_owner - first_tensor],
               &output_lifetime = lifetimes_[output->id.index() - first_tensor];
      if (is_read_twice || lifetime.last > execution_step + 1 || output_lifetime.first < execution_step) continue;
      lifetime.last = std::max(lifetime.last, output_lifetime.last);
      memory_owners_.emplace(output->id.index(), memory_owner);
    }
  }

  bool assign_shared_memory(planned_subgraph& subgraph) {
    std::sort(subgraph.tensors.begin(), subgraph.tensors.end(),
              [](const workspace_tensor& a, const workspace_tensor& b) {
                return a.bytes != b.bytes ? a.bytes > b.bytes : a.index > b.index;
              });
    memory_packer packer(subgraph.tensors.size());
    for (const workspace_tensor& tensor : subgraph.tensors) packer.add_tensor(tensor);
    const bool fits = packer.for_each_offset([&](const workspace_tensor& tensor, uint64_t offset) {
      return set_tensor_offset(subgraph, tensor, offset);
    });
    if (fits && (plan_.messages.message_mask & information))
      plan_.messages.report(information,
                            text<200>("Subgraph %u: workspace size %zu, lower bound (LOAD) %zu", subgraph.index,
                                      size_t(subgraph.bytes), size_t(compute_peak_bytes(subgraph))).c_str());
    return fits;
  }

  // Returns the maximum number of bytes that are in use at the same step.
  static uint64_t compute_peak_bytes(const planned_subgraph& subgraph) {
    std::map<uint64_t, int64_t> usage_changes;
    for (const workspace_tensor& tensor : subgraph.tensors) {
      usage_changes[tensor.lifetime.first] += int64_t(tensor.bytes);
      usage_changes[tensor.lifetime.last + 1] -= int64_t(tensor.bytes);
    }
    int64_t used_bytes = 0, peak_bytes = 0;
    for (const auto& [step, size_change] : usage_changes) peak_bytes = std::max(peak_bytes, used_bytes += size_change);
    return uint64_t(peak_bytes);
  }

  bool set_tensor_offset(planned_subgraph& subgraph, const workspace_tensor& tensor, uint64_t offset) {
    const auto end = checked_add(offset, tensor.bytes);
    if (!end || *end > uint64_t(INT64_MAX)) return false;
    plan_.tensors[tensor.index].data_offset = offset;
    const bool has_full_memory = !elided_result_bytes_.contains(tensor.index) &&
                                 (tensor.bytes > 1 || !has_unknown_size(graph_, graph_.tensors[tensor.index]));
    plan_.capacities[tensor.index] = tensor.bytes | (has_full_memory ? 0 : outgrown_flag);
    subgraph.bytes = std::max(subgraph.bytes, *end);
    return true;
  }

  // Assigns separate memory to each workspace tensor of the subgraph.
  bool assign_separate_memory(planned_subgraph& subgraph) {
    const IR::SerializedFunction& function = get_subgraph_function(graph_, subgraph.index);
    for (uint64_t t = function.first_tensor; t < function.tensor_end; ++t) {
      const IR::SerializedTensor& tensor = graph_.tensors[t];
      if (tensor.id.storage() != IR::Storage::workspace || tensor.subgraph != subgraph.index) continue;
      if (!add_tensor(subgraph, tensor, always)) return false;
      const workspace_tensor& placed_tensor = subgraph.tensors.back();
      if (!set_tensor_offset(subgraph, placed_tensor, align_up(subgraph.bytes, placed_tensor.alignment))) return false;
    }
    return true;
  }

  const WorkspacePlan& plan_;
  const GraphView& graph_;
  static constexpr interval unused_lifetime{~uint64_t{0}, 0};
  std::vector<planned_subgraph> subgraphs_;    // each subgraph comes after the one that executes it
  // Lifetimes of the current subgraph's tensors, by their index in the function.
  std::vector<interval> lifetimes_;
  std::unordered_map<uint64_t, uint64_t> container_alignments_;
  // How many bytes each intermediate result still gets if fused operations don't write it to memory.
  std::unordered_map<uint64_t, uint64_t> elided_result_bytes_;
  // The key is the index of a tensor that reuses the memory of another tensor. The value is the index of this other
  // tensor.
  std::unordered_map<uint64_t, uint64_t> memory_owners_;
};

}  // namespace

uint32_t count_non_scratch_outputs(const GraphView& graph, const IR::SerializedOperationV3& op) {
  if (op.kernel_id == KERNEL_SUBGRAPH_COND) return op.output_count - 1;
  if (op.kernel_id == KERNEL_SUBGRAPH_WHILE) return op_params<while_params>(graph, op).workspace_index();
  return op.output_count;
}

FusedMemory plan_fused_memory(const GraphView& graph, const GraphInternal& context,
                              std::span<const IR::SerializedOperationV3> operations) {
  const KernelInfo* const kernel = find_kernel(operations[0].kernel_id);
  if (!kernel || !kernel->plan_fused) return {};
  const int64_t bytes = get_tensor_byte_size(graph, get_op_tensor(graph, operations[0], 0));
  if (bytes < 0) return {};
  const FusedMemory fused_memory = kernel->plan_fused(context, operations);
  return fused_memory.first_result_bytes < uint64_t(bytes) ? fused_memory : FusedMemory{};
}

WorkspacePlan make_workspace_plan(const GraphView& graph, std::vector<uint64_t>& capacities,
                                  const MessageReceiver& messages) {
  const auto as_writable = [](const auto section) {
    using T = std::remove_const_t<typename decltype(section)::element_type>;
    return std::span(const_cast<T*>(section.data()), section.size());
  };
  capacities.resize(graph.tensors.size());
  return {graph, as_writable(graph.tensors), as_writable(graph.shape_area), capacities, messages};
}

uint64_t plan_subgraph_workspace(const WorkspacePlan& plan, uint32_t subgraph, uint32_t planning_mode) {
  return workspace_planner(plan, subgraph).plan_workspace(planning_mode);
}

uint64_t plan_loop_workspace(const WorkspacePlan& plan, const IR::SerializedOperationV3& op, uint32_t planning_mode) {
  const auto& loop = op_params<while_params>(plan.graph, op);
  const IR::SerializedTensor& container = get_op_tensor(plan.graph, op, loop.workspace_index());
  const uint64_t cond_bytes = plan_subgraph_workspace(plan, loop.cond_block, planning_mode);
  const uint64_t body_bytes = plan_subgraph_workspace(plan, loop.body_block, planning_mode);
  if (cond_bytes == planning_failed || body_bytes == planning_failed) return planning_failed;
  get_workspace_container_size(plan, container) = int64_t(std::max(cond_bytes, body_bytes));
  const uint64_t size = plan_subgraph_workspace(plan, loop.own_subgraph, 0);
  for (const uint32_t block : {loop.cond_block, loop.body_block})
    rebase_subgraph_tree_workspace(plan, block, container.data_offset);
  return size;
}

// Adds `added_offset` to the offsets of all tensors that share the subgraph's workspace. Nested subgraphs that are
// planned when they are executed don't share it, and neither does anything nested in them.
void rebase_subgraph_tree_workspace(const WorkspacePlan& plan, uint32_t subgraph, uint64_t added_offset) {
  const uint32_t last_subgraph = plan.graph.subgraphs[subgraph].last_nested;
  std::vector<bool> shares_workspace(last_subgraph - subgraph + 1);
  shares_workspace[0] = true;
  for (uint32_t i = subgraph + 1; i <= last_subgraph; ++i)
    shares_workspace[i - subgraph] = plan.graph.subgraphs[i].is_control_flow_body &&
                                     shares_workspace[uint32_t(plan.graph.subgraphs[i].parent) - subgraph];
  const IR::SerializedFunction& function = get_subgraph_function(plan.graph, subgraph);
  for (uint64_t t = function.first_tensor; t < function.tensor_end; ++t) {
    IR::SerializedTensor& tensor = plan.tensors[t];
    if (tensor.id.storage() == IR::Storage::workspace && tensor.subgraph >= subgraph &&
        tensor.subgraph <= last_subgraph && shares_workspace[tensor.subgraph - subgraph])
      tensor.data_offset += added_offset;
  }
}

}  // namespace velt
