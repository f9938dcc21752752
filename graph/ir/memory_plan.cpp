#include "graph/ir/memory_plan.h"

#include "foundation/arena.h"
#include "foundation/call_memory.h"
#include "foundation/message.h"
#include "graph/ir/access.h"
#include "graph/ir/control_flow.h"
#include "graph/ir/kernel_info.h"

#include <algorithm>
#include <array>
#include <map>
#include <ranges>
#include <utility>
#include <vector>

namespace velt {
namespace {

constexpr uint64_t planning_failed = IR::none;
// The value of `planning_mode` for which all tensors of the outermost subgraph get their own memory.
constexpr uint32_t mode_without_sharing = 0;

// Time is measured in steps. Each operation of a subgraph has two of them: the step in which it is executed, and the
// step after it. An output that is only in use after the operation can reuse the memory of an input that isn't.
constexpr uint64_t execution_step(size_t operation_index) { return 2 * operation_index + 1; }
constexpr uint64_t step_after(size_t operation_index) { return execution_step(operation_index) + 1; }

// The time steps from `first` to `last`.
struct interval {
  uint64_t first, last;
  bool overlaps(const interval& other) const { return first <= other.last && other.first <= last; }
  friend bool operator==(const interval&, const interval&) = default;
  // returns 0 for `always`, whose length overflows
  uint64_t length() const { return first <= last ? last - first + 1 : 0; }
};
constexpr interval always{0, ~uint64_t{0}}, never{1, 0};

interval intersection(const interval& a, const interval& b) {
  if (!a.overlaps(b)) return never;
  return {.first = std::max(a.first, b.first), .last = std::min(a.last, b.last)};
}

// Lists that grow step by step get memory for this many elements at once, so that small subgraphs are planned faster.
constexpr size_t small_list_length = 16;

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
  // At most `tensor_count` tensors may be added.
  explicit memory_packer(size_t tensor_count) : leaf_count_(1) {
    while (leaf_count_ < tensor_count) leaf_count_ *= 2;
    busy_interval_tree_.assign(2 * leaf_count_, never);
    placements_.reserve(tensor_count);
    groups_.reserve(std::min(tensor_count, small_list_length));
  }

  void add_tensor(const workspace_tensor& tensor) {
    size_t group_index = find_partly_free_group(0, tensor.lifetime);
    while (group_index < groups_.size()) {
      const std::optional<size_t> free_chunk = find_free_chunk(groups_[group_index], tensor);
      if (free_chunk) return place_tensor(group_index, *free_chunk, tensor);
      group_index = find_partly_free_group(group_index + 1, tensor.lifetime);
    }
    add_group(tensor.bytes);
    place_tensor(groups_.size() - 1, 0, tensor);
  }

  // Calls visit_tensor(tensor, offset) for each tensor, with its offset in the workspace. Tensors are packed into
  // groups of chunks: a tensor begins at the start of a chunk, and tensors that aren't in use at the same time can
  // begin at the same one. Returns false if `visit_tensor` returns false, or if an offset overflows.
  template <class F> bool for_each_offset(F&& visit_tensor) {
    if (!assign_chunk_offsets()) return false;
    return std::ranges::all_of(placements_, [&](const placement& placed) {
      return visit_tensor(*placed.tensor, groups_[placed.group].chunks[placed.first_chunk].offset);
    });
  }

 private:
  // The time steps at which a part of the memory is in use, as a list of intervals. Adjacent intervals are merged.
  class reservation_list {
    // `first` is the first time step of the reservation. `starts_in_earlier_chunk` is whether the tensor that uses the
    // memory in the last step starts in an earlier chunk.
    struct reservation { uint64_t first; bool starts_in_earlier_chunk; };
    // The key is the last step of the reservation, because most reservations grow at their beginning: tensors of equal
    // size are added in descending order of their index.
    std::map<uint64_t, reservation, std::less<>, arena_allocator<std::pair<const uint64_t, reservation>>> reservations_;

    // Returns an iterator to the first reservation that ends after `lifetime` has begun.
    static auto find_next(auto& reservations, const interval& lifetime) {
      const bool comes_first = reservations.empty() || lifetime.last < reservations.begin()->second.first;
      return comes_first ? reservations.begin() : reservations.lower_bound(lifetime.first);
    }

   public:
    // Whether the memory is free during `lifetime`.
    //
    // An output may only overwrite an input of its operation if both have the same address. So if a tensor starts in an
    // earlier chunk, its memory isn't free yet in the first step after the tensor's lifetime.
    // `all_start_in_earlier_chunk` treats all reservations like this.
    bool is_free_during(const interval& lifetime, bool all_start_in_earlier_chunk = false) const {
      const auto next = find_next(reservations_, lifetime);
      const bool overlaps_next = next != reservations_.end() && next->second.first <= lifetime.last;
      if (overlaps_next) return false;
      if (next == reservations_.begin()) return true;
      const auto& [previous_last, previous] = *std::prev(next);
      const bool starts_in_earlier_chunk = previous.starts_in_earlier_chunk || all_start_in_earlier_chunk;
      const uint64_t first_free_step = previous_last + (starts_in_earlier_chunk ? 2 : 1);
      return lifetime.first >= first_free_step;
    }

    // Reserves memory for a tensor during its lifetime, which is an interval of time steps. Merges the reservation with
    // adjacent ones. In `reservations_`, the key is the last step of a reservation, and the value has the first one.
    // The memory of several tensors is divided into chunks: `starts_in_earlier_chunk` is true if the tensor begins in
    // an earlier chunk, and extends into this one. This only matters in the step after a reservation, so a merged one
    // keeps the value of the tensor that uses the memory last.
    void add_reservation(const interval& lifetime, bool starts_in_earlier_chunk) {
      // The first reservation that ends after the lifetime has begun.
      auto merged = find_next(reservations_, lifetime);
      const bool is_adjacent_to_next = merged != reservations_.end() && merged->second.first == lifetime.last + 1;
      if (is_adjacent_to_next) {
        merged->second.first = lifetime.first;
      } else {
        const reservation added = {.first = lifetime.first, .starts_in_earlier_chunk = starts_in_earlier_chunk};
        merged = reservations_.emplace_hint(merged, lifetime.last, added);
      }
      if (merged != reservations_.begin()) {
        const auto previous = std::prev(merged);
        const bool is_adjacent_to_previous = previous->first + 1 == lifetime.first;
        if (is_adjacent_to_previous) {
          merged->second.first = previous->second.first;
          reservations_.erase(previous);
        }
      }
      const interval merged_interval = {.first = merged->second.first, .last = merged->first};
      if (merged_interval.length() >= longest_reserved_interval_.length()) longest_reserved_interval_ = merged_interval;
    }

    // returns the longest interval without a gap, or `never` if nothing is reserved
    const interval& longest_reserved_interval() const { return longest_reserved_interval_; }

   private:
    interval longest_reserved_interval_ = never;
  };
  struct chunk {
    uint64_t size = 0;
    uint64_t offset = 0;                              // in the workspace; set when all tensors have been added
    reservation_list reservations;                    // reservations by tensors that are smaller than the group
  };
  static constexpr size_t chunks_per_group = 4;
  struct chunk_group {
    std::array<chunk, chunks_per_group> chunks;
    uint64_t bytes, alignment = 1;
    reservation_list reservations;                    // reservations by tensors that are as large as the group

    bool is_free_during(size_t chunk_index, const interval& lifetime) const {
      const bool starts_before_chunk = chunk_index != 0;       // whether tensors as large as the group do
      return reservations.is_free_during(lifetime, starts_before_chunk) &&
             chunks[chunk_index].reservations.is_free_during(lifetime);
    }
  };

  // Returns false if an offset overflows.
  bool assign_chunk_offsets() {
    uint64_t offset = 0;
    for (chunk_group& group : groups_) {
      if (offset > ~uint64_t{0} - group.alignment) return false;
      offset = align_up(offset, group.alignment);
      for (chunk& current_chunk : group.chunks) {
        current_chunk.offset = offset;
        const auto next_offset = checked_add(offset, current_chunk.size);
        if (!next_offset) return false;
        offset = *next_offset;
      }
    }
    return true;
  }

  // The chunk at which a tensor begins.
  struct placement {
    const workspace_tensor* tensor;
    size_t group, first_chunk;
  };

  // Returns the first group from `start` on in which some memory may be free during `lifetime`, or the number of groups
  // if there is none. The memory consists of groups of chunks. A group is busy in a time step if all its chunks are in
  // use.
  //
  // `busy_interval_tree_` is a binary tree whose leaves are the groups. Node k has the children 2k and 2k + 1, and the
  // leaves begin at `leaf_count_`. Each node contains an interval during which all groups below it are busy, so that
  // the search can skip them. Without the tree, the search would take quadratic time if many tensors are in use at the
  // same time, as in the backward pass of a training step.
  size_t find_partly_free_group(size_t start, const interval& lifetime) const {
    const auto is_busy = [&](size_t node) { return busy_interval_tree_[node].overlaps(lifetime); };
    // Go to the right until a node isn't busy. There is always such a node, because the leaf after the last group is
    // never busy.
    size_t node = leaf_count_ + start;
    while (is_busy(node)) {
      // Skip the whole subtree of the parent if possible. Left children have even indices.
      while (node % 2 == 0 && is_busy(node / 2)) node /= 2;
      ++node;
    }
    // Go down to a group.
    while (node < leaf_count_) {
      const size_t left = 2 * node, right = left + 1;
      node = is_busy(left) ? right : left;
    }
    return node - leaf_count_;
  }

  // Returns the first chunk at which the tensor can begin, or nullopt.
  //
  // Only this chunk must be free. If another tensor begins at a later chunk, there is enough memory before it, because
  // it was added earlier, and so is at least as large as this one.
  static std::optional<size_t> find_free_chunk(const chunk_group& group, const workspace_tensor& tensor) {
    for (size_t chunk_index = 0; chunk_index < chunks_per_group; ++chunk_index) {
      // A tensor can extend from chunk 0 into all others, and from chunk 2 into chunk 3.
      uint64_t available_bytes = group.chunks[chunk_index].size;
      if (chunk_index == 0) available_bytes = group.bytes;
      if (chunk_index == 2) available_bytes += group.chunks[3].size;
      if (tensor.bytes <= available_bytes && group.is_free_during(chunk_index, tensor.lifetime)) return chunk_index;
    }
    return std::nullopt;
  }

  void add_group(uint64_t bytes) {
    constexpr uint64_t chunk_alignment = 256;          // in bytes
    const uint64_t quarter = bytes / chunks_per_group + (bytes % chunks_per_group != 0 ? 1 : 0);
    const uint64_t chunk_size = align_up(quarter, chunk_alignment);
    chunk_group& group = groups_.emplace_back();
    group.bytes = bytes;
    uint64_t remaining_bytes = bytes;
    for (chunk& new_chunk : group.chunks) {
      new_chunk.size = std::min(chunk_size, remaining_bytes);
      remaining_bytes -= new_chunk.size;
    }
  }

  // Places a tensor at the beginning of a chunk. The workspace is divided into groups, and each group into chunks, so
  // that small tensors can share the memory of a large one. Reserves all chunks that the tensor covers during its
  // lifetime. Tensors as large as the group are recorded in the group itself.
  void place_tensor(size_t group_index, size_t first_chunk, const workspace_tensor& tensor) {
    chunk_group& group = groups_[group_index];
    group.alignment = std::max(group.alignment, tensor.alignment);
    placements_.push_back({.tensor = &tensor, .group = group_index, .first_chunk = first_chunk});
    if (tensor.bytes == group.bytes) {
      group.reservations.add_reservation(tensor.lifetime, /*starts_in_earlier_chunk=*/false);
    } else {
      uint64_t remaining_bytes = tensor.bytes;
      for (size_t i = first_chunk; i < chunks_per_group && remaining_bytes > 0; ++i) {
        const bool starts_in_earlier_chunk = i != first_chunk;
        group.chunks[i].reservations.add_reservation(tensor.lifetime, starts_in_earlier_chunk);
        remaining_bytes -= std::min(remaining_bytes, group.chunks[i].size);
      }
    }
    update_busy_interval(group_index);
  }

  // Returns an interval during which all chunks of the group are in use, or `never`.
  static interval find_busy_interval(const chunk_group& group) {
    interval all_chunks_busy = always;
    for (const chunk& c : group.chunks)
      if (c.size != 0) all_chunks_busy = intersection(all_chunks_busy, c.reservations.longest_reserved_interval());
    const interval& whole_group_busy = group.reservations.longest_reserved_interval();
    return whole_group_busy.length() > all_chunks_busy.length() ? whole_group_busy : all_chunks_busy;
  }

  void update_busy_interval(size_t group_index) {
    size_t node = group_index + leaf_count_;
    busy_interval_tree_[node] = find_busy_interval(groups_[group_index]);
    while (node > 1) {
      node /= 2;
      const interval busy_interval = intersection(busy_interval_tree_[2 * node], busy_interval_tree_[2 * node + 1]);
      if (busy_interval == busy_interval_tree_[node]) return;
      busy_interval_tree_[node] = busy_interval;
    }
  }

  size_t leaf_count_;                          // a power of two
  // The root is element 1, the children of element k are 2k and 2k + 1, and the leaves begin at `leaf_count_`.
  call_vector<interval> busy_interval_tree_;
  call_vector<chunk_group> groups_;
  call_vector<placement> placements_;         // of all tensors
};

// --- One subgraph -----------------------------------------------------------------------------------

// Returns a reference to the size of a container. A container is a workspace tensor with one dimension, which holds the
// workspace of nested subgraphs.
int64_t& workspace_container_size(const WorkspacePlan& plan, const IR::SerializedTensor& container) {
  return const_cast<int64_t&>(read_shape(plan.shape_area, resolve_mutable_version(plan.graph, container)).sizes[0]);
}

// Returns how many bytes a tensor needs with its current sizes. Returns 1 if a size is unknown, since the memory is
// planned again when the size is known. Returns `planning_failed` if the number of bytes exceeds 63 bits.
uint64_t current_tensor_bytes(const GraphView& graph, const IR::SerializedTensor& tensor) {
  const int64_t bytes = get_tensor_byte_size(graph, tensor);
  if (bytes >= 0) return std::max<uint64_t>(1, static_cast<uint64_t>(bytes));
  return has_unknown_size(graph, tensor) ? 1 : planning_failed;
}

// The tensor that owns the memory of an operand, and whether an output may reuse this memory.
struct memory_owner_info { const IR::SerializedTensor* tensor; bool is_reusable; };

// Follows a chain of views to the tensor that owns the memory. Also returns whether an output may reuse this memory
// when the operand isn't needed any more. This requires that all these tensors begin at the first byte of the memory,
// that the views are contiguous or broadcast, and that the owner is contiguous.
memory_owner_info find_memory_owner(const GraphView& graph, const IR::SerializedTensor& operand) {
  const IR::SerializedTensor* tensor = &operand;
  bool is_reusable = true;
  while (tensor->id.storage() == IR::Storage::view) {
    const TensorShape shape = get_tensor_shape(graph, *tensor);
    const bool is_strided = tensor->layout == IR::Layout::strided || tensor->layout == IR::Layout::strided_dynamic;
    // A modified version of a state is stored as a view, and has the layout of the first version.
    const bool is_contiguous = resolve_mutable_version(graph, *tensor).layout == IR::Layout::plain;
    // Whether the view repeats its elements along the outermost dimension, or this dimension is empty.
    const bool is_broadcast =
        is_strided && shape.rank > 0 && shape.strides && (shape.sizes[0] == 0 || shape.strides[0] == 0);
    if (tensor->data_offset != 0 || !(is_contiguous || is_broadcast)) is_reusable = false;
    tensor = &get_tensor(graph, tensor->target());
  }
  if (tensor->layout != IR::Layout::plain) is_reusable = false;
  return {.tensor = tensor, .is_reusable = is_reusable};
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
  call_vector<workspace_tensor> tensors;
  uint64_t bytes = 0, alignment = 1;
};

class workspace_planner {
 public:
  workspace_planner(const WorkspacePlan& plan, uint32_t subgraph)
      : plan_(plan), graph_(plan.graph), first_tensor_(get_subgraph_function(plan.graph, subgraph).first_tensor) {
    subgraphs_.push_back({.index = subgraph, .workspace_container = nullptr, .tensors = {}});
    lifetimes_.reserve(small_list_length);
  }

  // Plans the workspace of a subgraph, the memory for its intermediate tensors, including that of branches and loop
  // bodies inside it. Sets the offset and the number of bytes of each tensor. `planning_mode` tells whether tensors may
  // share memory. Returns the size of the workspace in bytes, or `planning_failed`.
  uint64_t plan_workspace(uint32_t planning_mode) {
    if (!collect_nested_subgraphs()) return planning_failed;
    // Plan the innermost subgraphs first. Their workspace is in a tensor of the enclosing subgraph, whose size must be
    // known before that subgraph is planned. `subgraphs_` lists each subgraph after the one that executes it.
    for (planned_subgraph& subgraph : subgraphs_ | std::views::reverse) {
      if (!assign_memory(subgraph, planning_mode)) return planning_failed;
      if (subgraph.workspace_container) grow_workspace_container(*subgraph.workspace_container, subgraph);
    }
    make_offsets_relative_to_outermost_workspace();
    for (const auto& [index, owner] : memory_owners_) {        // tensors that reuse the memory of another one
      plan_.tensors[index].data_offset = plan_.tensors[owner].data_offset;
      plan_.capacities[index] = plan_.capacities[owner];
    }
    return subgraphs_.front().bytes;
  }

 private:
  // Adds all subgraphs to `subgraphs_` whose workspace lies inside that of the outermost subgraph. Returns false if the
  // graph is invalid.
  bool collect_nested_subgraphs() {
    arena_set<uint32_t> collected_subgraphs;                   // without the outermost one
    for (size_t i = 0; i < subgraphs_.size(); ++i)             // the loop adds subgraphs
      for (const IR::SerializedOperationV3& op : get_subgraph_operations(graph_, subgraphs_[i].index))
        if (!add_nested_subgraphs(op, collected_subgraphs)) return false;
    return true;
  }

  // Adds the subgraphs that an operation executes, such as the branches of a condition, to the list of subgraphs to
  // plan. Their workspace, the memory for their intermediate tensors, lies in a tensor of the operation, its container.
  // This is an output that comes after the actual results. The container has no size until the nested subgraphs are
  // planned. Returns false if the graph is invalid.
  bool add_nested_subgraphs(const IR::SerializedOperationV3& op, arena_set<uint32_t>& collected_subgraphs) {
    const auto nested_subgraphs = get_nested_subgraphs(graph_, op);
    if (!nested_subgraphs) return true;
    const IR::SerializedTensor& container = get_op_tensor(graph_, op, count_non_scratch_outputs(graph_, op));
    if (container.id.storage() != IR::Storage::workspace || container.rank != 1) return false;
    workspace_container_size(plan_, container) = 0;
    for (const uint32_t subgraph : *nested_subgraphs) {
      const bool is_new = subgraph != subgraphs_.front().index && collected_subgraphs.insert(subgraph).second;
      if (!is_new) return false;                               // each subgraph has only one workspace
      subgraphs_.push_back({.index = subgraph, .workspace_container = &container, .tensors = {}});
    }
    return true;
  }

  // Adds the offset of its container to each tensor of a nested subgraph. Containers must get their final offset before
  // the tensors in them, so the enclosing subgraphs come first.
  void make_offsets_relative_to_outermost_workspace() {
    for (const planned_subgraph& subgraph : subgraphs_) {
      if (!subgraph.workspace_container) continue;
      for (const workspace_tensor& tensor : subgraph.tensors)
        plan_.tensors[tensor.index].data_offset += subgraph.workspace_container->data_offset;
    }
  }

  // Assigns memory to the tensors of a subgraph. Returns false if a size or an offset overflows.
  bool assign_memory(planned_subgraph& subgraph, uint32_t planning_mode) {
    const bool is_outermost = !subgraph.workspace_container;
    if (is_outermost && planning_mode == mode_without_sharing) return assign_separate_memory(subgraph);
    return compute_lifetimes(subgraph) && assign_shared_memory(subgraph);
  }

  void grow_workspace_container(const IR::SerializedTensor& container, const planned_subgraph& subgraph) {
    int64_t& size = workspace_container_size(plan_, container);
    size = std::max(size, int64_t(subgraph.bytes));
    uint64_t& alignment = container_alignments_[container.id.index()];
    alignment = std::max(alignment, subgraph.alignment);
  }

  // Adds a tensor to the list of tensors that get memory in the workspace of a subgraph. Returns false if its size
  // overflows. A result that fusion needn't write only gets the memory that `elide_results` has determined. A tensor
  // that contains the workspace of nested subgraphs gets the alignment that these need.
  bool add_tensor(planned_subgraph& subgraph, const IR::SerializedTensor& tensor, const interval& lifetime) {
    const uint64_t index = tensor.id.index();
    const auto elided_result = elided_result_bytes_.find(index);
    const bool is_elided = elided_result != elided_result_bytes_.end();
    const uint64_t bytes = is_elided ? elided_result->second : current_tensor_bytes(graph_, tensor);
    uint64_t alignment =
        std::max<uint64_t>({1, element_bytes(get_tensor_data_type(graph_, tensor)), tensor.target_or_alignment});
    const auto container_alignment = container_alignments_.find(index);
    if (container_alignment != container_alignments_.end())
      alignment = std::max(alignment, container_alignment->second);
    subgraph.tensors.push_back({.index = index, .lifetime = lifetime, .bytes = bytes, .alignment = alignment});
    subgraph.alignment = std::max(subgraph.alignment, alignment);
    return bytes != planning_failed;
  }

  // Finds the tensors of a subgraph that need memory, and their lifetimes: the time steps in which their memory is in
  // use. Tensors that reuse the memory of an operation's input get no memory of their own. Returns false if a size
  // overflows.
  bool compute_lifetimes(planned_subgraph& subgraph) {
    call_vector<uint64_t> used_tensors;
    const auto ops = get_subgraph_operations(graph_, subgraph.index);
    used_tensors.reserve(ops.size());
    for (size_t i = 0; i < ops.size(); ++i) extend_operand_lifetimes(ops[i], i, subgraph.index, used_tensors);
    if (plan_.context) elide_results(subgraph.index);
    reuse_input_memory(subgraph.index);

    subgraph.tensors.reserve(used_tensors.size());
    for (const uint64_t index : used_tensors | std::views::reverse) {
      interval lifetime = std::exchange(lifetime_of(index), unused_lifetime);
      const bool reuses_input_memory = memory_owners_.contains(index);
      if (reuses_input_memory) continue;
      // If the graph marks no time step of a tensor as in use, its last step comes before the first one.
      lifetime.last = std::max(lifetime.first, lifetime.last);
      if (!add_tensor(subgraph, graph_.tensors[index], lifetime)) return false;
    }
    return true;
  }

  interval& lifetime_of(uint64_t tensor_index) { return lifetimes_[tensor_index - first_tensor_]; }

  // Extends the lifetimes of the intermediate tensors that operation `op_index` uses, if they belong to this subgraph.
  // Adds tensors that no operation has used so far to `used_tensors`. A lifetime is an interval of time steps. Each
  // operation has two of them, its execution and the step after it, in which its results are in use. For a view, the
  // lifetime of the tensor that owns the memory is extended.
  void extend_operand_lifetimes(const IR::SerializedOperationV3& op, size_t op_index, uint32_t subgraph,
                                call_vector<uint64_t>& used_tensors) {
    const size_t operand_count = get_op_operands(graph_, op).size();
    for (size_t k = 0; k < operand_count; ++k) {
      const memory_owner_info memory = find_memory_owner(graph_, get_op_tensor(graph_, op, k));
      if (memory.tensor->id.storage() != IR::Storage::workspace || memory.tensor->subgraph != subgraph) continue;
      const uint64_t index = memory.tensor->id.index();
      if (index - first_tensor_ >= lifetimes_.size()) lifetimes_.resize(index - first_tensor_ + 1, unused_lifetime);
      interval& lifetime = lifetime_of(index);
      if (lifetime == unused_lifetime) used_tensors.push_back(index);

      // The operation uses this memory during its execution, after it, or both.
      const uint8_t use = get_memory_use(op, k, memory);
      const uint64_t first_step = use & IR::in_use_during_operation ? execution_step(op_index) : step_after(op_index);
      const uint64_t last_step = use & IR::in_use_after_operation ? step_after(op_index) : execution_step(op_index);
      lifetime.first = std::min(lifetime.first, first_step);
      lifetime.last = std::max(lifetime.last, last_step);
    }
  }

  // Returns when an operation uses the memory of an operand, as a combination of `in_use_during_operation` and
  // `in_use_after_operation`.
  uint8_t get_memory_use(const IR::SerializedOperationV3& op, size_t operand, const memory_owner_info& memory) const {
    if (!memory.is_reusable) return IR::in_use_throughout;
    const auto use = static_cast<uint8_t>(graph_.layout_info[op.layout_offset + operand]);
    if (use != IR::in_use_by_size) return use;
    const bool is_as_large_as_first_operand =
        current_tensor_bytes(graph_, *memory.tensor) == current_tensor_bytes(graph_, get_op_tensor(graph_, op, 0));
    return is_as_large_as_first_operand ? IR::in_use_during_operation : IR::in_use_throughout;
  }

  // Saves memory for intermediate results of operations that will be fused, that is, executed together. These
  // operations share one buffer, which takes the place of the first result until the last operation ends. All other
  // intermediate results need no memory. Some of the operations may only create views of other tensors, such as the
  // values of an attention.
  void elide_results(uint32_t subgraph) {
    const auto ops = get_subgraph_operations(graph_, subgraph);
    size_t i = 0;
    while (i < ops.size()) {
      const FusedMemory fused_memory = plan_fused_memory(graph_, *plan_.context, ops.subspan(i));
      // A result that belongs to an enclosing subgraph gets its memory there.
      if (fused_memory.operation_count == 0 || find_result(ops[i]).subgraph != subgraph) {
        ++i;
        continue;
      }
      elide_fused_results(ops.subspan(i, fused_memory.operation_count), i, fused_memory.first_result_bytes);
      *plan_.elides_results = true;
      i += fused_memory.operation_count;
    }
  }

  // Elides the intermediate results of at least two operations that will be fused. The last one writes its result. The
  // first one has the index `first_op_index` in its subgraph.
  void elide_fused_results(std::span<const IR::SerializedOperationV3> fused_operations, size_t first_op_index,
                           uint64_t first_result_bytes) {
    const uint64_t first_result = find_result(fused_operations.front()).id.index();
    const size_t last_op_index = first_op_index + fused_operations.size() - 1;
    interval& lifetime = lifetime_of(first_result);
    lifetime.first = std::min(lifetime.first, execution_step(first_op_index));
    lifetime.last = std::max(lifetime.last, step_after(last_op_index));
    elided_result_bytes_.emplace(first_result, first_result_bytes);
    for (const IR::SerializedOperationV3& op : fused_operations.subspan(1, fused_operations.size() - 2))
      if (!find_kernel(op.kernel_id)->is_alias) elided_result_bytes_.emplace(find_result(op).id.index(), 1);
  }

  // Returns the tensor that owns the memory of the first output.
  const IR::SerializedTensor& find_result(const IR::SerializedOperationV3& op) const {
    return *find_memory_owner(graph_, get_op_tensor(graph_, op, 0)).tensor;
  }

  // Lets an operation that can work in place overwrite its input, if no later operation reads this input. Then less
  // memory passes through the caches, and the operation may be fused with the previous one.
  void reuse_input_memory(uint32_t subgraph) {
    const auto ops = get_subgraph_operations(graph_, subgraph);
    for (size_t i = 0; i < ops.size(); ++i) {
      const KernelInfo* kernel = find_kernel(ops[i].kernel_id);
      if (kernel && kernel->works_in_place) overwrite_first_input_if_unused(ops[i], i, subgraph);
    }
  }

  // Returns the tensor that owns the memory of an operand, if the operand covers all of this memory. Returns null if it
  // doesn't, or if the memory isn't in the workspace of this subgraph.
  const IR::SerializedTensor* find_covered_tensor(const IR::SerializedTensor& operand, uint32_t subgraph) const {
    const auto [owner, is_reusable] = find_memory_owner(graph_, operand);
    if (owner->id.storage() != IR::Storage::workspace || owner->subgraph != subgraph) return nullptr;
    if (owner == &operand) return owner;
    const int64_t bytes = get_tensor_byte_size(graph_, operand);               // negative if a size is unknown
    const bool has_all_bytes = bytes >= 0 && bytes == get_tensor_byte_size(graph_, *owner);
    return is_reusable && has_all_bytes ? owner : nullptr;
  }

  // Gives the output of operation `op_index` the memory of its first input, so that the operation works in place. This
  // is only possible if both have the same layout, and nothing else reads the input from then on. `memory_owners_` then
  // maps the output to the tensor that owns the memory. Lifetimes are measured in steps: each operation has one for its
  // execution, and one after it.
  void overwrite_first_input_if_unused(const IR::SerializedOperationV3& op, size_t op_index, uint32_t subgraph) {
    const IR::SerializedTensor& output_operand = get_op_tensor(graph_, op, 0);
    const IR::SerializedTensor& input_operand = get_op_tensor(graph_, op, op.output_count);
    const IR::SerializedTensor* const output = find_covered_tensor(output_operand, subgraph);
    const IR::SerializedTensor* const input = find_covered_tensor(input_operand, subgraph);
    if (!input || !output || input == output) return;
    const uint64_t input_alignment = input->target_or_alignment, output_alignment = output->target_or_alignment;
    if (input_alignment < output_alignment || !have_same_layout(input_operand, output_operand)) return;
    const auto reads_input = [&](IR::TensorId id) {
      return find_memory_owner(graph_, get_tensor(graph_, id)).tensor == input;
    };
    // Another operand may read an element after the output has overwritten it.
    const bool is_input_read_twice = std::ranges::any_of(get_op_inputs(graph_, op).subspan(1), reads_input);
    if (is_input_read_twice) return;

    // The input may itself reuse the memory of another tensor.
    const auto owner_entry = memory_owners_.find(input->id.index());
    const uint64_t memory_owner = owner_entry == memory_owners_.end() ? input->id.index() : owner_entry->second;
    interval& memory_lifetime = lifetime_of(memory_owner);
    const interval& output_lifetime = lifetime_of(output->id.index());
    const bool is_input_used_later = memory_lifetime.last > step_after(op_index);
    const bool is_output_used_earlier = output_lifetime.first < execution_step(op_index);
    if (is_input_used_later || is_output_used_earlier) return;
    memory_lifetime.last = std::max(memory_lifetime.last, output_lifetime.last);
    memory_owners_.emplace(output->id.index(), memory_owner);
  }

  // Whether two tensors are both contiguous or strided, and have equal strides and byte sizes.
  bool have_same_layout(const IR::SerializedTensor& a, const IR::SerializedTensor& b) const {
    if (a.layout > IR::Layout::strided || a.layout != b.layout || a.rank != b.rank) return false;
    if (get_tensor_byte_size(graph_, a) != get_tensor_byte_size(graph_, b)) return false;
    // Contiguous tensors have no strides in their shape block, even if their sizes are dynamic. Their strides follow
    // from the sizes.
    const int64_t* const strides = get_tensor_shape(graph_, a).strides;
    return !strides || std::equal(strides, strides + a.rank, get_tensor_shape(graph_, b).strides);
  }

  // Assigns memory to the tensors of a subgraph. Tensors with disjoint lifetimes can share memory. `memory_packer`
  // requires that large tensors are placed first; small ones then fit into the gaps. Returns false if an offset
  // overflows.
  bool assign_shared_memory(planned_subgraph& subgraph) {
    const auto is_packed_before = [](const workspace_tensor& a, const workspace_tensor& b) {
      return a.bytes != b.bytes ? a.bytes > b.bytes : a.index > b.index;
    };
    std::sort(subgraph.tensors.begin(), subgraph.tensors.end(), is_packed_before);
    memory_packer packer(subgraph.tensors.size());
    for (const workspace_tensor& tensor : subgraph.tensors) packer.add_tensor(tensor);
    const bool fits = packer.for_each_offset([&](const workspace_tensor& tensor, uint64_t offset) {
      return set_tensor_offset(subgraph, tensor, offset);
    });
    const bool wants_information = plan_.messages.message_mask & information;
    if (fits && wants_information) report_workspace_size(subgraph);
    return fits;
  }

  void report_workspace_size(const planned_subgraph& subgraph) const {
    const text<200> message("Subgraph %u: workspace size %zu, lower bound (LOAD) %zu", subgraph.index,
                            size_t(subgraph.bytes), size_t(compute_peak_bytes(subgraph)));
    plan_.messages.report(information, message.c_str());
  }

  // Returns the maximum number of bytes that are in use at the same time step, according to the lifetimes of the
  // tensors. No plan can need less memory.
  static uint64_t compute_peak_bytes(const planned_subgraph& subgraph) {
    std::map<uint64_t, int64_t> usage_changes;         // for each step, how many bytes more are in use than before
    for (const workspace_tensor& tensor : subgraph.tensors) {
      usage_changes[tensor.lifetime.first] += int64_t(tensor.bytes);
      usage_changes[tensor.lifetime.last + 1] -= int64_t(tensor.bytes);
    }
    int64_t used_bytes = 0, peak_bytes = 0;
    for (const auto& [step, size_change] : usage_changes) {
      used_bytes += size_change;
      peak_bytes = std::max(peak_bytes, used_bytes);
    }
    return uint64_t(peak_bytes);
  }

  // Stores the result for a tensor. Returns false if its end exceeds 63 bits.
  bool set_tensor_offset(planned_subgraph& subgraph, const workspace_tensor& tensor, uint64_t offset) {
    const std::optional<uint64_t> end = checked_add(offset, tensor.bytes);
    if (!end || *end > uint64_t(INT64_MAX)) return false;
    plan_.tensors[tensor.index].data_offset = offset;
    subgraph.bytes = std::max(subgraph.bytes, *end);
    // Elided results and tensors of unknown size have less memory than their elements need. `current_tensor_bytes` is 1
    // if the size is unknown.
    const bool is_elided = elided_result_bytes_.contains(tensor.index);
    const bool is_size_unknown = tensor.bytes <= 1 && has_unknown_size(graph_, graph_.tensors[tensor.index]);
    plan_.capacities[tensor.index] = tensor.bytes | (is_elided || is_size_unknown ? outgrown_flag : 0);
    return true;
  }

  // Assigns separate memory to each workspace tensor of the subgraph.
  bool assign_separate_memory(planned_subgraph& subgraph) {
    const IR::SerializedFunction& function = get_subgraph_function(graph_, subgraph.index);
    for (uint64_t t = function.first_tensor; t < function.tensor_end; ++t) {
      const IR::SerializedTensor& tensor = graph_.tensors[t];
      if (tensor.id.storage() != IR::Storage::workspace || tensor.subgraph != subgraph.index) continue;
      if (!add_tensor(subgraph, tensor, always)) return false;
      const workspace_tensor& added_tensor = subgraph.tensors.back();
      const uint64_t offset = align_up(subgraph.bytes, added_tensor.alignment);
      if (!set_tensor_offset(subgraph, added_tensor, offset)) return false;
    }
    return true;
  }

  const WorkspacePlan& plan_;
  const GraphView& graph_;
  const uint64_t first_tensor_;                // index of the function's first tensor
  // Shorter than any lifetime, so that the first use of a tensor sets both ends.
  static constexpr interval unused_lifetime = {.first = ~uint64_t{0}, .last = 0};
  call_vector<planned_subgraph> subgraphs_;   // each subgraph comes after the one that executes it
  // Lifetimes of the current subgraph's tensors, by their index in the function. `unused_lifetime` if no operation has
  // used the tensor yet.
  call_vector<interval> lifetimes_;
  // The largest alignment of the tensors in each container of a nested workspace, by the index of the container.
  arena_map<uint64_t, uint64_t> container_alignments_;
  // How many bytes each intermediate result still gets if fused operations don't write it to memory.
  arena_map<uint64_t, uint64_t> elided_result_bytes_;
  // The key is the index of a tensor that reuses the memory of another tensor. The value is the index of this other
  // tensor.
  arena_map<uint64_t, uint64_t> memory_owners_;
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
  capacities.resize(graph.tensors.size());
  auto* const tensors = const_cast<IR::SerializedTensor*>(graph.tensors.data());
  auto* const shape_area = const_cast<std::byte*>(graph.shape_area.data());
  return {.graph = graph,
          .tensors = {tensors, graph.tensors.size()},
          .shape_area = {shape_area, graph.shape_area.size()},
          .capacities = capacities,
          .messages = messages};
}

uint64_t plan_subgraph_workspace(const WorkspacePlan& plan, uint32_t subgraph, uint32_t planning_mode) {
  return workspace_planner(plan, subgraph).plan_workspace(planning_mode);
}

// Plans the workspace (memory for intermediate tensors) of a loop whose variables change their shape. Such a loop has a
// subgraph of its own, `own_subgraph`. The workspace of this subgraph has a tensor, the container, with the workspaces
// of the condition and the body. Returns the size in bytes, or `planning_failed`.
uint64_t plan_loop_workspace(const WorkspacePlan& plan, const IR::SerializedOperationV3& op, uint32_t planning_mode) {
  const auto& loop = op_params<while_params>(plan.graph, op);
  const IR::SerializedTensor& container = get_op_tensor(plan.graph, op, loop.workspace_index());
  const uint64_t cond_bytes = plan_subgraph_workspace(plan, loop.cond_block, planning_mode);
  const uint64_t body_bytes = plan_subgraph_workspace(plan, loop.body_block, planning_mode);
  if (cond_bytes == planning_failed || body_bytes == planning_failed) return planning_failed;
  // The condition and the body are never executed at the same time, so they share the container.
  workspace_container_size(plan, container) = int64_t(std::max(cond_bytes, body_bytes));
  // This call sets `container.data_offset`. Tensors can only share memory if the operations of their subgraph tell when
  // they are in use. `own_subgraph` has no operations, only the two blocks and the container.
  const uint64_t size = plan_subgraph_workspace(plan, loop.own_subgraph, mode_without_sharing);
  // So far, the tensors of the condition and the body have offsets in the container.
  rebase_subgraph_tree_workspace(plan, loop.cond_block, container.data_offset);
  rebase_subgraph_tree_workspace(plan, loop.body_block, container.data_offset);
  return size;
}

// Adds `added_offset` to the offsets of all tensors in the workspace of a subgraph, for example because this workspace
// is placed inside a larger one. The branches and loop bodies in the subgraph share its workspace. Nested subgraphs
// that are planned when they are executed don't, and neither does anything nested in them. `last_nested` is the index
// of the last subgraph inside another one.
void rebase_subgraph_tree_workspace(const WorkspacePlan& plan, uint32_t subgraph, uint64_t added_offset) {
  const GraphView& graph = plan.graph;
  const uint32_t last_subgraph = graph.subgraphs[subgraph].last_nested;
  // For each subgraph from `subgraph` to `last_subgraph`, whether it shares the workspace.
  call_vector<bool> shares_workspace(last_subgraph - subgraph + 1);
  shares_workspace[0] = true;
  for (uint32_t i = subgraph + 1; i <= last_subgraph; ++i) {
    const auto parent = static_cast<uint32_t>(graph.subgraphs[i].parent);
    shares_workspace[i - subgraph] = graph.subgraphs[i].is_control_flow_body && shares_workspace[parent - subgraph];
  }
  const IR::SerializedFunction& function = get_subgraph_function(graph, subgraph);
  for (IR::SerializedTensor& tensor :
       plan.tensors.subspan(function.first_tensor, function.tensor_end - function.first_tensor)) {
    if (tensor.id.storage() != IR::Storage::workspace) continue;
    const bool is_in_tree = tensor.subgraph >= subgraph && tensor.subgraph <= last_subgraph;
    if (is_in_tree && shares_workspace[tensor.subgraph - subgraph]) tensor.data_offset += added_offset;
  }
}

}  // namespace velt
