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
#include <chrono>
#include <exception>
#include <memory>
#include <optional>
#include <thread>
#include <utility>

// A caller writes its loop into a free job of the pool, announces it on the board, and starts with the first items.
// Helpers that look at the board take a seat, and items until none is left. The caller then closes the job and waits
// only for helpers that sit there: a short loop is over before anybody wakes up. Since help is never needed, a call
// finishes whatever the other threads do, and when no job is free it runs alone.
//
// Every thread begins with its own share of the items, the same part of each loop, and then helps the others: what one
// loop has written, the next finds in the caches of the core that reads it.
namespace velt::platform {
namespace {

using clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

// Loops often follow each other within microseconds, and waking a thread takes as long; the last items of a loop may
// take a hundred.
constexpr auto spin_time = 200us;

// Looks for a condition again and again, and calls `between` now and then.
template <class Condition, class Between> bool spin_until(Condition condition, Between between) {
  const auto end = clock::now() + spin_time;
  do {
    for (int i = 0; i < 32; ++i) {
      if (condition()) return true;
      _mm_pause();
    }
    between();
  } while (clock::now() < end);
  return false;
}

// Sleeps unless the word has changed already; may wake without a reason.
void sleep_while(std::atomic<uint32_t>& word, uint32_t value) {
  syscall(SYS_futex, &word, FUTEX_WAIT_PRIVATE, value, nullptr, nullptr, 0);
}
void wake(std::atomic<uint32_t>& word, unsigned threads) {
  syscall(SYS_futex, &word, FUTEX_WAKE_PRIVATE, threads, nullptr, nullptr, 0);
}

// How a helper gets on with others on its core. Whenever it waits for work it offers them the core, and so loses its
// turns where nobody waits for it. On a core of its own that costs next to nothing. But where somebody computes without
// end, each offer costs a whole turn: there it sleeps instead, for the system lets sleepers go first when they wake. It
// stays on this core, or might wake on that of the thread that called it. After a while it tries an offer again.
class shared_core {
 public:
  void offer() {
    const auto begin = clock::now();
    sched_yield();
    const auto end = clock::now();
    lost_turns_ = end - begin > whole_turn ? lost_turns_ + 1 : 0;
    if (lost_turns_ < 3) return;
    next_offer_ = end + time_between_offers;
    place_.emplace();
  }

  // Whether to sleep rather than to look for work. Answers late where help has been worth less than waking takes.
  bool is_contested() {
    if (!place_) return false;
    if (gain_ < -most_loss) {
      std::this_thread::sleep_until(next_offer_);
      gain_ /= 2;
    }
    if (clock::now() >= next_offer_) place_.reset();
    return place_.has_value();
  }

  // For a loop: how long the helper worked, and how long after the beginning it came.
  void count_help(clock::duration work, clock::duration delay) {
    usual_delay_ += delay > usual_delay_ ? 1us : -1us;                     // goes to the median
    gain_ = std::min<clock::duration>(gain_ + work - usual_delay_, most_loss);
  }

 private:
  // Systems give turns of 2 to 4 ms.
  static constexpr auto whole_turn = 1500us, most_loss = 1000us, time_between_offers = 100'000us;

  unsigned lost_turns_ = 0;                            // in a row
  clock::time_point next_offer_;
  std::optional<pinned_thread> place_;                // while the core is contested
  clock::duration usual_delay_{}, gain_{};
};

// One running loop. Its plain fields are written while no helper can enter, and read after one has entered.
class alignas(64) job {
 public:
  void open(size_t count, unsigned seats, parallel_body body, void* context) {
    shares_ = std::min(size_t{seats} + 1, std::size(share_));
    for (size_t i = 0; i < shares_; ++i) {
      share_[i].next.store(count / shares_ * i + std::min(i, count % shares_), std::memory_order_relaxed);
      share_[i].end = count / shares_ * (i + 1) + std::min(i + 1, count % shares_);
    }
    body_ = body;
    context_ = context;
    arithmetic_ = _mm_getcsr() & ~_MM_EXCEPT_MASK;
    failure_ = nullptr;
    failed_.store(false, std::memory_order_relaxed);
    opened_ = clock::now();
    door_.store(seats * seat, std::memory_order_release);
  }

  // A helper's worker number, or 0 when no seat is free.
  unsigned enter() {
    uint32_t seen = door_.load(std::memory_order_relaxed);
    do
      if (seen < seat) return 0;
    while (!door_.compare_exchange_weak(seen, seen - seat + 1, std::memory_order_acquire, std::memory_order_relaxed));
    return seen / seat;
  }
  void leave() {
    if (door_.fetch_sub(1, std::memory_order_release) == (caller_sleeps | 1)) wake(door_, 1);
  }

  clock::time_point opened() const { return opened_; }

  // A helper rounds as the caller does, and takes tiny numbers for zeros where the caller does.
  void compute_like_caller() const {
    if ((_mm_getcsr() & ~_MM_EXCEPT_MASK) != arithmetic_) _mm_setcsr(arithmetic_);
  }

  // Runs items until none is left, beginning with the share of this thread.
  void work(unsigned worker, size_t thread) {
    try {
      for (size_t i = 0; i < shares_; ++i) work(share_[(thread + i) % shares_], worker);
    } catch (...) {
      if (!failed_.exchange(true)) failure_ = std::current_exception();
    }
  }

  // The caller's end: nobody enters any more, and those inside have left. Answers what an item threw.
  std::exception_ptr close() {
    const auto is_empty = [&] { return door_.load(std::memory_order_acquire) == 0; };
    if ((door_.fetch_and(seat - 1, std::memory_order_acquire) & (seat - 1)) != 0 && !spin_until(is_empty, [] {})) {
      for (uint32_t inside = door_.fetch_or(caller_sleeps) & ~caller_sleeps; inside != 0;
           inside = door_.load(std::memory_order_acquire) & ~caller_sleeps)
        sleep_while(door_, inside | caller_sleeps);
      door_.store(0, std::memory_order_relaxed);
    }
    return std::exchange(failure_, nullptr);
  }

 private:
  // The door counts the helpers inside in its low bits and the free seats above.
  static constexpr uint32_t caller_sleeps = 0x8000, seat = 0x10000;

  struct alignas(64) share {
    std::atomic<size_t> next = 0;
    size_t end = 0;
  };

  // Long shares are taken in portions that shrink towards the end.
  void work(share& own, unsigned worker) {
    for (size_t seen; (seen = own.next.load(std::memory_order_relaxed)) < own.end;) {
      const size_t portion = std::max<size_t>(1, (own.end - seen) / 8);
      const size_t first = own.next.fetch_add(portion, std::memory_order_relaxed);
      for (size_t i = first, last = std::min(own.end, first + portion); i < last; ++i) {
        if (failed_.load(std::memory_order_relaxed)) return;
        body_(context_, i, worker);
      }
    }
  }

  // What changes while helpers work stands in cache lines of its own.
  size_t shares_ = 0;
  parallel_body body_ = nullptr;
  void* context_ = nullptr;
  unsigned arithmetic_ = 0;
  clock::time_point opened_;
  std::exception_ptr failure_;
  alignas(64) std::atomic<uint32_t> door_ = 0;
  alignas(64) std::atomic<bool> failed_ = false;
  share share_[32];
};

class pool {
 public:
  void run(size_t count, size_t limit, parallel_body body, void* context) {
    const size_t seats = std::min({count, limit ? limit : count, threads()}) - 1;
    const unsigned slot = seats ? take_job() : jobs;
    if (slot == jobs) {
      for (size_t i = 0; i < count; ++i) body(context, i, 0);
      return;
    }
    job& mine = jobs_[slot];
    mine.open(count, static_cast<unsigned>(seats), body, context);
    board_.fetch_or(1u << slot);
    wake_sleepers(1);
    mine.work(0, 0);
    board_.fetch_and(~(1u << slot));
    const std::exception_ptr failure = mine.close();
    taken_.fetch_and(~(1u << slot), std::memory_order_release);
    if (failure) std::rethrow_exception(failure);
  }

  size_t threads() const { return helpers_ + 1; }

  // Threads of a library must leave signals to the program, and must not inherit the pinning of whoever came first.
  // But what a thread causes itself ends the process where it is blocked, whatever handler the program has for it.
  void start_helpers() {
    sigset_t others, before;
    sigfillset(&others);
    for (const int own : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGSYS}) sigdelset(&others, own);
    pthread_sigmask(SIG_SETMASK, &others, &before);
    const processor_set processors = process_affinity();
    try {
      for (unsigned i = 0; i < helpers_; ++i)
        std::thread([this, i, processors] {
          sched_setaffinity(0, sizeof processors, processors.data());
          pthread_setname_np(pthread_self(), "velt");
          help(i);
        }).detach();
    } catch (const std::exception&) {                  // fewer threads, then
    }
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
  }

 private:
  static constexpr unsigned jobs = 32;

  unsigned take_job() {
    for (;;) {
      const auto slot = static_cast<unsigned>(std::countr_one(taken_.load(std::memory_order_relaxed)));
      if (slot == jobs || !(taken_.fetch_or(1u << slot, std::memory_order_acquire) & 1u << slot)) return slot;
    }
  }

  [[noreturn]] void help(unsigned number) {
    for (shared_core core;;) {
      uint32_t open = wait_for_jobs(core);
      for (unsigned skip = number % static_cast<unsigned>(std::popcount(open)); skip > 0; --skip) open &= open - 1;
      const auto slot = static_cast<unsigned>(std::countr_zero(open));
      job& other = jobs_[slot];
      const unsigned worker = other.enter();
      if (!worker) continue;
      if (worker == 1) board_.fetch_and(~(1u << slot));   // that was the last seat
      else wake_sleepers(2);
      other.compute_like_caller();
      const auto begin = clock::now();
      const clock::duration delay = begin - other.opened();
      other.work(worker, number + 1);
      other.leave();
      core.count_help(clock::now() - begin, delay);
    }
  }

  // Waking a thread takes microseconds, so the caller wakes one, and each helper two more while there are seats.
  void wake_sleepers(unsigned threads) {
    if (sleepers_.load() != 0) wake(board_, threads);
  }

  uint32_t wait_for_jobs(shared_core& core) {
    uint32_t open = 0;
    const auto look = [&] { return (open = board_.load(std::memory_order_relaxed)) != 0; };
    while (core.is_contested() ? !look() : !spin_until(look, [&] { core.offer(); })) {
      sleepers_.fetch_add(1);
      sleep_while(board_, 0);
      sleepers_.fetch_sub(1);
    }
    return open;
  }

  const unsigned helpers_ = physical_core_count() - 1;
  alignas(64) std::atomic<uint32_t> board_ = 0;        // a bit per job that still wants helpers
  std::atomic<uint32_t> sleepers_ = 0;                 // those who look at the board in their sleep
  alignas(64) std::atomic<uint32_t> taken_ = 0;        // a bit per job in use
  job jobs_[jobs];
};

// Never destroyed: its threads run until the process ends. A forked child has none of them and makes its own pool.
std::atomic<pool*> process_pool = nullptr;
std::atomic<bool> knows_forks = false;

constinit thread_local struct {
  clock::time_point help_begins{};
  bool wanted_help = false;

  bool have_help() const { return help_begins == clock::time_point{} || clock::now() >= help_begins; }
} own_loops;

// Null while there is no memory for a pool.
pool* get_pool() try {
  pool* current = process_pool.load(std::memory_order_acquire);
  if (current) return current;
  auto fresh = std::make_unique<pool>();
  if (!process_pool.compare_exchange_strong(current, fresh.get(), std::memory_order_acq_rel)) return current;
  current = fresh.release();
  if (!knows_forks.exchange(true)) pthread_atfork(nullptr, nullptr, [] { process_pool.store(nullptr); });
  current->start_helpers();
  return current;
} catch (const std::exception&) {
  return nullptr;
}

}  // namespace

void parallel_run(size_t count, size_t limit, parallel_body body, void* context) {
  if (count > 1 && limit != 1) {
    own_loops.wanted_help = true;
    pool* const shared = own_loops.have_help() ? get_pool() : nullptr;
    if (shared) return shared->run(count, limit, body, context);
  }
  for (size_t i = 0; i < count; ++i) body(context, i, 0);
}

helper_delay::helper_delay(std::chrono::microseconds alone) {
  own_loops = {alone > 0us ? clock::now() + alone : clock::time_point{}};
}
helper_delay::~helper_delay() { own_loops = {}; }
bool helper_delay::was_wanted() const { return own_loops.wanted_help; }

}  // namespace velt::platform

size_t velt::available_threads(size_t threads) {
  if (!platform::own_loops.have_help()) return 1;
  const platform::pool* const pool = platform::process_pool.load(std::memory_order_acquire);
  return pool ? std::min(threads, pool->threads()) : threads;
}
