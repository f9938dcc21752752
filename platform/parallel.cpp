#include "platform/parallel.h"

#include "platform/cores.h"

#include <linux/futex.h>
#include <pthread.h>
#include <signal.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <immintrin.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <cerrno>
#include <chrono>
#include <exception>
#include <memory>
#include <optional>
#include <thread>
#include <utility>

// How a parallel loop is executed:
// - The calling thread stores the loop in a free job of the pool, sets the job's bit in `open_jobs_`, and starts to
//   process items. If no job is free, it processes all items alone.
// - Helper threads that see the bit enter the job, and process items until none is left.
// - The calling thread then closes the job, and only waits for helpers that have entered. So short loops end before any
//   helper wakes up, and no loop depends on other threads.
//
// Items are split into one range per thread. Each thread begins with its own range, and then takes items from the
// ranges of other threads. In successive loops, a thread has the same range, so the data is often still in the cache of
// its core.
namespace velt::platform {
namespace {

using clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

// How long threads wait actively before they sleep. Loops often follow one another within microseconds, and waking a
// thread takes as long. The last items of a loop may take a hundred microseconds.
constexpr auto spin_time = 200us;

// Calls `check` repeatedly until its result isn't 0 or false, and returns this result. Calls `pause` after every 32
// checks. Returns 0 or false after `spin_time`.
template <class Check, class Pause> auto spin_until(Check check, Pause pause) -> decltype(check()) {
  const auto end = clock::now() + spin_time;
  do {
    for (int i = 0; i < 32; ++i) {
      if (const auto result = check()) return result;
      _mm_pause();
    }
    pause();
  } while (clock::now() < end);
  return {};
}

// Sleeps until another thread calls `wake_threads`. Returns at once if `futex_word` isn't `value`. May return early.
void sleep_while(std::atomic<uint32_t>& futex_word, uint32_t value) {
  // An early return sets errno to EAGAIN or EINTR. Error messages begin with errno, so a later one would report it.
  const int previous_errno = errno;
  syscall(SYS_futex, &futex_word, FUTEX_WAIT_PRIVATE, value, nullptr, nullptr, 0);
  errno = previous_errno;
}
void wake_threads(std::atomic<uint32_t>& futex_word, unsigned thread_count) {
  syscall(SYS_futex, &futex_word, FUTEX_WAKE_PRIVATE, thread_count, nullptr, nullptr, 0);
}

// Decides whether an idle helper thread waits actively (spins) or sleeps. This depends on whether other threads compute
// on its core.
//
// While a helper waits actively, it calls sched_yield regularly. On an idle core, that returns at once. If another
// thread is computing on the core, each call loses a whole time slice. After three such calls in a row, the helper
// sleeps while it waits, because the scheduler prefers threads that wake up. It is also pinned to its core, since it
// could otherwise wake up on the core of the calling thread. After `yield_interval`, it tries to wait actively again.
class core_contention {
 public:
  void yield_and_detect_contention() {
    constexpr unsigned max_lost_time_slices = 2;
    const auto begin = clock::now();
    sched_yield();
    const auto end = clock::now();
    const bool has_lost_time_slice = end - begin > min_time_slice;
    lost_time_slices_ = has_lost_time_slice ? lost_time_slices_ + 1 : 0;
    if (lost_time_slices_ <= max_lost_time_slices) return;
    next_yield_ = end + yield_interval;
    core_pinning_.emplace();
  }

  // Whether this helper thread should sleep instead of waiting actively for the next loop. If helping has cost more
  // time than it has gained, this function also sleeps until the next attempt to yield.
  bool should_sleep() {
    if (!core_pinning_) return false;
    if (net_time_gain_ < -max_time_loss) {
      std::this_thread::sleep_until(next_yield_);
      net_time_gain_ /= 2;
    }
    if (clock::now() >= next_yield_) core_pinning_.reset();
    return core_pinning_.has_value();
  }

  // Updates the estimate of the time that is gained because this helper thread takes part in loops. `work_time` is the
  // time that the thread spent on the items of a loop, and `start_delay` the time from the start of the loop until the
  // thread entered it.
  void update_time_gain(clock::duration work_time, clock::duration start_delay) {
    // Moves by 1 microsecond toward each new delay, and so approaches the median of the delays.
    median_delay_ += start_delay > median_delay_ ? 1us : -1us;
    net_time_gain_ = std::min<clock::duration>(net_time_gain_ + work_time - median_delay_, max_time_loss);
  }

 private:
  // A call of sched_yield that takes longer than `min_time_slice` has lost a time slice, since the scheduler's time
  // slices are 2 to 4 ms long.
  static constexpr auto min_time_slice = 1500us, max_time_loss = 1000us, yield_interval = 100'000us;

  unsigned lost_time_slices_ = 0;                      // number of successive sched_yield calls that lost a time slice
  clock::time_point next_yield_;
  std::optional<pinned_thread> core_pinning_;         // pins the helper to its core while another thread uses that core
  clock::duration median_delay_{}, net_time_gain_{};
};

// The worker number of the thread that started a loop. Helpers have higher numbers.
constexpr unsigned calling_thread = 0;
// A loop that is being executed. Members that aren't atomic are only written while no helper can enter, and only read
// by threads that have entered. Exception: `exception_` is written by the first thread that fails, and read after all
// helpers have left.
class alignas(64) loop_job {
 public:
  // Prepares a parallel loop, and then lets helper threads enter it. process_item(context, i, worker) processes item i.
  // There is a range of items for the calling thread and for each of the `max_helpers` helpers, which take items from
  // other ranges when their own is finished. If there are more threads than elements of `ranges_`, some begin with the
  // same range. No helper reads the members now, because `wait_for_helpers` has waited until all had left the
  // previous loop of this job.
  void start_loop(size_t item_count, unsigned max_helpers, parallel_body process_item, void* context) {
    range_count_ = std::min(size_t{max_helpers} + 1, std::size(ranges_));
    // Divide the items evenly. The first ranges have one item more if there is a remainder.
    const size_t items_per_range = item_count / range_count_, longer_ranges = item_count % range_count_;
    size_t first_item = 0;
    for (size_t i = 0; i < range_count_; ++i) {
      const size_t end_item = first_item + items_per_range + (i < longer_ranges ? 1 : 0);
      ranges_[i].next.store(first_item, std::memory_order_relaxed);
      ranges_[i].end = end_item;
      first_item = end_item;
    }
    process_item_ = process_item;
    context_ = context;
    // The rounding mode and the treatment of denormals, which helpers use, too.
    mxcsr_ = _mm_getcsr() & ~_MM_EXCEPT_MASK;
    exception_ = nullptr;
    has_failed_.store(false, std::memory_order_relaxed);
    start_time_ = clock::now();
    // The upper bits of `helper_state_` count how many helpers may still enter. Helpers only read the other members
    // after they have entered, so this store must be the last one.
    helper_state_.store(max_helpers * one_helper_slot, std::memory_order_release);
  }

  // Called by a helper thread that wants to take part in the loop. Returns the thread's worker number, or 0 if the loop
  // needs no more helpers.
  unsigned claim_worker_index() {
    uint32_t state = helper_state_.load(std::memory_order_relaxed);
    while (state >= one_helper_slot) {
      // Turn the slot into an active helper. After a failure, `state` is the current value.
      const uint32_t new_state = state - one_helper_slot + 1;
      if (helper_state_.compare_exchange_weak(state, new_state, std::memory_order_acquire, std::memory_order_relaxed))
        return state / one_helper_slot;
    }
    return 0;
  }
  void leave_job() {
    if (helper_state_.fetch_sub(1, std::memory_order_release) == (caller_sleeps_bit | 1))
      wake_threads(helper_state_, 1);
  }

  clock::time_point start_time() const { return start_time_; }

  // Sets this thread's rounding mode and treatment of denormals (MXCSR) to those of the thread that started the loop.
  void use_caller_fp_environment() const {
    if ((_mm_getcsr() & ~_MM_EXCEPT_MASK) != mxcsr_) _mm_setcsr(mxcsr_);
  }

  // Processes items of the loop until none is left, beginning with those in range number `first_range`.
  void process_items(unsigned worker, size_t first_range) {
    try {
      for (size_t i = 0; i < range_count_; ++i) process_range(ranges_[(first_range + i) % range_count_], worker);
    } catch (...) {
      if (!has_failed_.exchange(true)) exception_ = std::current_exception();
    }
  }

  // Keeps further helper threads from entering the loop, and waits until those that have entered leave. Returns the
  // first exception that was thrown for an item, or null.
  std::exception_ptr wait_for_helpers() {
    const uint32_t old_state = helper_state_.fetch_and(active_helpers_mask, std::memory_order_acquire);
    const bool has_active_helpers = (old_state & active_helpers_mask) != 0;
    const auto have_all_left = [&] { return helper_state_.load(std::memory_order_acquire) == 0; };
    if (has_active_helpers && !spin_until(have_all_left, [] {})) sleep_until_helpers_leave();
    return std::exchange(exception_, nullptr);
  }

 private:
  // Bits of `helper_state_`: bits 0 to 14 count the helpers that are taking part, bit 15 is set while the calling
  // thread sleeps, and bits 16 to 31 count the helpers that may still enter.
  static constexpr uint32_t caller_sleeps_bit = 0x8000, one_helper_slot = 0x10000;
  static constexpr uint32_t active_helpers_mask = caller_sleeps_bit - 1;

  struct alignas(64) item_range {
    std::atomic<size_t> next = 0;
    size_t end = 0;
  };

  // Called by the thread that started the loop. No further helper may enter.
  void sleep_until_helpers_leave() {
    uint32_t active_helpers = helper_state_.fetch_or(caller_sleeps_bit) & active_helpers_mask;
    while (active_helpers != 0) {
      sleep_while(helper_state_, active_helpers | caller_sleeps_bit);
      active_helpers = helper_state_.load(std::memory_order_acquire) & active_helpers_mask;
    }
    helper_state_.store(0, std::memory_order_relaxed);
  }
  // Processes items of a range in chunks, like all threads that have no items left in their own range. `range.next` is
  // the first item that no thread has claimed. A chunk has an eighth of the remaining items, so that the last chunks
  // are small and all threads finish at about the same time.
  void process_range(item_range& range, unsigned worker) {
    while (true) {
      const size_t unclaimed_item = range.next.load(std::memory_order_relaxed);
      if (unclaimed_item >= range.end) return;
      const size_t chunk_size = std::max<size_t>(1, (range.end - unclaimed_item) / 8);
      // Other threads may have claimed items in the meantime, so the chunk may begin later, or after the end.
      const size_t first_item = range.next.fetch_add(chunk_size, std::memory_order_relaxed);
      const size_t end_item = std::min(range.end, first_item + chunk_size);
      for (size_t i = first_item; i < end_item; ++i) {
        if (has_failed_.load(std::memory_order_relaxed)) return;
        process_item_(context_, i, worker);
      }
    }
  }

  // Members that change during the loop have cache lines of their own, to avoid false sharing.
  size_t range_count_ = 0;
  parallel_body process_item_ = nullptr;
  void* context_ = nullptr;
  unsigned mxcsr_ = 0;
  clock::time_point start_time_;
  std::exception_ptr exception_;
  alignas(64) std::atomic<uint32_t> helper_state_ = 0;
  alignas(64) std::atomic<bool> has_failed_ = false;
  item_range ranges_[32];
};

// Processes all items of a loop on the calling thread.
void process_items_in_order(size_t item_count, parallel_body process_item, void* context) {
  for (size_t i = 0; i < item_count; ++i) process_item(context, i, calling_thread);
}

class pool {
 public:
  // Processes all items of a loop, with the calling thread and up to `max_workers - 1` helper threads (0: no limit).
  // process_item(context, i, worker) processes item i. Rethrows the first exception that was thrown for an item.
  // There must be at least one item.
  //
  // A job is the state of a loop. The pool has 32 jobs for loops that run at the same time. A bit in `used_jobs_` marks
  // a job as taken, and a bit in `open_jobs_` invites helpers. If no job is free, the calling thread processes all
  // items alone.
  void run_loop(size_t item_count, size_t max_workers, parallel_body process_item, void* context) {
    size_t worker_count = std::min(item_count, thread_count());
    if (max_workers != 0) worker_count = std::min(worker_count, max_workers);
    const auto max_helpers = static_cast<unsigned>(worker_count - 1);
    const unsigned job_index = max_helpers == 0 ? max_jobs : acquire_job_slot();
    if (job_index == max_jobs) return process_items_in_order(item_count, process_item, context);

    const uint32_t job_bit = 1u << job_index;
    loop_job& job = jobs_[job_index];
    job.start_loop(item_count, max_helpers, process_item, context);
    open_jobs_.fetch_or(job_bit);
    wake_sleepers(1);
    constexpr size_t first_range = 0;                  // the range of the calling thread
    job.process_items(calling_thread, first_range);
    open_jobs_.fetch_and(~job_bit);
    const std::exception_ptr exception = job.wait_for_helpers();
    used_jobs_.fetch_and(~job_bit, std::memory_order_release);
    if (exception) std::rethrow_exception(exception);
  }

  size_t thread_count() const { return helper_count_ + 1; }

  // Creates the helper threads. They block signals, so that the program's own threads handle these. Signals for errors
  // such as SIGSEGV stay unblocked: if they were blocked, the system would end the process without calling the
  // program's handler. Helpers get the affinity of the process, not that of the calling thread.
  void start_helpers() {
    sigset_t blocked_signals, old_signal_mask;
    sigfillset(&blocked_signals);
    for (const int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGSYS}) sigdelset(&blocked_signals, signal);
    pthread_sigmask(SIG_SETMASK, &blocked_signals, &old_signal_mask);
    const processor_set processors = process_affinity();
    const auto run_helper = [this, processors](unsigned helper_index) {
      sched_setaffinity(0, sizeof processors, processors.data());
      pthread_setname_np(pthread_self(), "velt");
      run_helper_thread(helper_index);
    };
    try {
      for (unsigned i = 0; i < helper_count_; ++i) std::thread(run_helper, i).detach();
    } catch (const std::exception&) {                  // If a thread can't be created, the pool has fewer threads.
    }
    pthread_sigmask(SIG_SETMASK, &old_signal_mask, nullptr);
  }

 private:
  static constexpr unsigned max_jobs = 32;

  // Reserves a free job and returns its index, or returns `max_jobs` if all jobs are in use.
  unsigned acquire_job_slot() {
    while (true) {
      const auto job_index = static_cast<unsigned>(std::countr_one(used_jobs_.load(std::memory_order_relaxed)));
      if (job_index == max_jobs) return max_jobs;
      const uint32_t job_bit = 1u << job_index;
      const uint32_t old_used_jobs = used_jobs_.fetch_or(job_bit, std::memory_order_acquire);
      if ((old_used_jobs & job_bit) == 0) return job_index;
    }
  }

  // Returns the index of one of the open jobs, of which there must be at least one. Spreads the helpers over all
  // open jobs.
  static unsigned choose_job(uint32_t open_jobs, unsigned helper_index) {
    const unsigned skipped_jobs = helper_index % static_cast<unsigned>(std::popcount(open_jobs));
    for (unsigned i = 0; i < skipped_jobs; ++i) open_jobs &= open_jobs - 1;        // clears the lowest bit
    return static_cast<unsigned>(std::countr_zero(open_jobs));
  }

  // The function of a helper thread: takes part in parallel loops until the process ends. A job is the state of such a
  // loop, and `open_jobs_` has a bit for each loop that needs more helpers. `contention` measures whether this thread
  // is useful, or only disturbs other threads on its core.
  [[noreturn]] void run_helper_thread(unsigned helper_index) {
    core_contention contention;
    while (true) {
      const unsigned job_index = choose_job(wait_for_jobs(contention), helper_index);
      loop_job& job = jobs_[job_index];
      const unsigned worker = job.claim_worker_index();
      if (worker == 0) continue;
      // Workers are numbered down to 1, so number 1 means that the loop needs no more helpers. Otherwise, each helper
      // wakes two more, so that many threads start quickly.
      const bool is_last_helper = worker == 1;
      if (is_last_helper) open_jobs_.fetch_and(~(1u << job_index));
      else wake_sleepers(2);
      job.use_caller_fp_environment();
      const auto work_begin = clock::now();
      const clock::duration start_delay = work_begin - job.start_time();
      const size_t first_range = helper_index + 1;     // range 0 is that of the calling thread
      job.process_items(worker, first_range);
      job.leave_job();
      contention.update_time_gain(clock::now() - work_begin, start_delay);
    }
  }

  // Wakes sleeping helpers. Waking a thread takes microseconds, so the calling thread wakes only one helper, and each
  // helper wakes two more, as long as the loop needs them.
  void wake_sleepers(unsigned max_threads) {
    if (sleeping_helpers_.load() != 0) wake_threads(open_jobs_, max_threads);
  }

  // Waits until there are open jobs, and returns their bits.
  uint32_t wait_for_jobs(core_contention& contention) {
    const auto load_open_jobs = [&] { return open_jobs_.load(std::memory_order_relaxed); };
    const auto yield = [&] { contention.yield_and_detect_contention(); };
    while (true) {
      const uint32_t open_jobs = contention.should_sleep() ? load_open_jobs() : spin_until(load_open_jobs, yield);
      if (open_jobs != 0) return open_jobs;
      sleeping_helpers_.fetch_add(1);
      sleep_while(open_jobs_, 0);
      sleeping_helpers_.fetch_sub(1);
    }
  }

  const unsigned helper_count_ = physical_core_count() - 1;
  alignas(64) std::atomic<uint32_t> open_jobs_ = 0;    // has a bit for each job that helpers can enter
  std::atomic<uint32_t> sleeping_helpers_ = 0;         // number of helpers that sleep until `open_jobs_` changes
  alignas(64) std::atomic<uint32_t> used_jobs_ = 0;    // has a bit for each job that is in use
  loop_job jobs_[max_jobs];
};

// The pool is never destroyed, because its threads run until the process ends. They don't exist in a forked child,
// which therefore creates a new pool.
std::atomic<pool*> process_pool = nullptr;
std::atomic<bool> has_fork_handler = false;

constinit thread_local struct {
  clock::time_point helpers_allowed_from{};
  bool has_requested_helpers = false;

  bool can_use_helpers() const {
    return helpers_allowed_from == clock::time_point{} || clock::now() >= helpers_allowed_from;
  }
} thread_loop_state;

// Returns the pool of helper threads, which is created at first use, or null if there isn't enough memory.
pool* get_pool() try {
  pool* current_pool = process_pool.load(std::memory_order_acquire);
  if (current_pool) return current_pool;
  auto new_pool = std::make_unique<pool>();
  // If another thread has created a pool in the meantime, `current_pool` becomes that pool.
  const bool was_first = process_pool.compare_exchange_strong(current_pool, new_pool.get(), std::memory_order_acq_rel);
  if (!was_first) return current_pool;
  current_pool = new_pool.release();
  // After a fork, the child process has no helper threads, so it needs a new pool.
  if (!has_fork_handler.exchange(true)) pthread_atfork(nullptr, nullptr, [] { process_pool.store(nullptr); });
  current_pool->start_helpers();
  return current_pool;
} catch (const std::exception&) {
  return nullptr;
}

}  // namespace

void parallel_run(size_t item_count, size_t max_workers, parallel_body process_item, void* context) {
  if (item_count > 1 && max_workers != 1) {
    thread_loop_state.has_requested_helpers = true;
    pool* const thread_pool = thread_loop_state.can_use_helpers() ? get_pool() : nullptr;
    if (thread_pool) return thread_pool->run_loop(item_count, max_workers, process_item, context);
  }
  process_items_in_order(item_count, process_item, context);
}

helper_delay::helper_delay(std::chrono::microseconds delay) {
  thread_loop_state = {};
  if (delay > 0us) thread_loop_state.helpers_allowed_from = clock::now() + delay;
}
helper_delay::~helper_delay() { thread_loop_state = {}; }
bool helper_delay::has_requested_helpers() const { return thread_loop_state.has_requested_helpers; }

}  // namespace velt::platform

size_t velt::available_threads(size_t requested_threads) {
  if (!platform::thread_loop_state.can_use_helpers()) return 1;
  const platform::pool* const pool = platform::process_pool.load(std::memory_order_acquire);
  return pool ? std::min(requested_threads, pool->thread_count()) : requested_threads;
}
