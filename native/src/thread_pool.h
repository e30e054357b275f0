#pragma once
#include <condition_variable>
#include <exception>
#include <functional>
#include <list>
#include <mutex>
#include <vector>

namespace pellux {

/** Work in `blocks` parts (at least one), which may run at the same time and in any order. */
struct Pass {
  int blocks;
  std::function<void(int block)> run;
};

/** Several rows of passes that don't wait for each other: the first of each run together, then the second ones. */
std::vector<Pass> sideBySide(std::vector<std::vector<Pass>> rows);

struct Job {
  /** One after the other: each sees all that the ones before it have written. */
  std::vector<Pass> passes;
  /** Asked before each block; once it answers yes, no further block starts. */
  std::function<bool()> cancelled;
  /**
   * Called on a thread of the pool when no block runs any more, also after a cancel. `error` is what a block
   * has thrown; it ends the job.
   */
  std::function<void(std::exception_ptr error)> done;
};

/**
 * All pixel work of the process. Its threads take blocks from the job that has the fewest left, so that the
 * frame under a moving slider overtakes an export. Every eighth block is the oldest job's, so none starves.
 */
class ThreadPool {
 public:
  /** Started at first use and never stopped, since it may be at work while the process ends. */
  static ThreadPool& shared();
  /** For work that nobody watches: its threads get what all others leave of the processor. */
  static ThreadPool& background();

  explicit ThreadPool(int threads, bool yields = false);
  void start(Job job);

 private:
  struct Running {
    Job job;
    int blocksLeft;
    size_t pass = 0;
    int nextBlock = 0;
    int atWork = 0;
    bool stopped = false;
    std::exception_ptr error{};

    bool hasBlock() const { return !stopped && nextBlock < job.passes[pass].blocks; }
  };
  using Place = std::list<Running>::iterator;

  void work();
  Place choose();
  void runBlock(Running& running, std::unique_lock<std::mutex>& lock);

  std::mutex mutex_;
  std::condition_variable wake_;
  std::list<Running> running_;
  unsigned blocksTaken_ = 0;
};

}  // namespace pellux
