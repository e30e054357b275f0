#include "thread_pool.h"

#include <algorithm>
#include <cstdlib>
#include <string>
#include <thread>

#ifdef __linux__
#include <sys/resource.h>
#endif

namespace pellux {

namespace {

int threadCount() {
  if (const char* wanted = std::getenv("PELLUX_CORE_THREADS")) {
    if (const int count = std::atoi(wanted); count > 0) return std::min(count, 256);
  }
  return std::clamp<int>(std::thread::hardware_concurrency(), 1, 8);
}

/** Of the calling thread alone. Below the process that decodes photos for files (10), as the next grade waits for it. */
void lowerPriority() {
#ifdef __linux__
  setpriority(PRIO_PROCESS, 0, 13);
#endif
}

}  // namespace

std::vector<Pass> sideBySide(std::vector<std::vector<Pass>> rows) {
  std::vector<Pass> together;
  for (std::vector<Pass>& row : rows) {
    for (size_t i = 0; i < row.size(); i++) {
      if (i == together.size()) {
        together.push_back(std::move(row[i]));
        continue;
      }
      const int blocks = together[i].blocks;
      together[i] = {blocks + row[i].blocks,
                     [blocks, first = std::move(together[i].run), second = std::move(row[i].run)](int block) {
                       block < blocks ? first(block) : second(block - blocks);
                     }};
    }
  }
  return together;
}

ThreadPool& ThreadPool::shared() {
  static ThreadPool& pool = *new ThreadPool(threadCount());
  return pool;
}

ThreadPool& ThreadPool::background() {
  static ThreadPool& pool = *new ThreadPool(threadCount(), true);
  return pool;
}

ThreadPool::ThreadPool(int threads, bool yields) {
  for (int i = 0; i < threads; i++) {
    std::thread([this, yields] {
      if (yields) lowerPriority();
      work();
    }).detach();
  }
}

void ThreadPool::start(Job job) {
  int blocks = 0;
  for (const Pass& pass : job.passes) blocks += pass.blocks;
  {
    std::lock_guard lock(mutex_);
    running_.push_back({std::move(job), blocks});
  }
  wake_.notify_one();
}

void ThreadPool::work() {
  std::unique_lock lock(mutex_);
  for (;;) {
    const Place chosen = choose();
    if (chosen == running_.end()) {
      wake_.wait(lock);
      continue;
    }
    Running& running = *chosen;
    if (!running.stopped) runBlock(running, lock);

    if (running.atWork > 0 || running.hasBlock()) continue;
    if (!running.stopped && running.pass + 1 < running.job.passes.size()) {
      running.pass++;
      running.nextBlock = 0;
      continue;
    }
    std::list<Running> ended;
    ended.splice(ended.end(), running_, chosen);
    lock.unlock();
    running.job.done(running.error);
    ended.clear();
    lock.lock();
  }
}

ThreadPool::Place ThreadPool::choose() {
  const bool oldestFirst = blocksTaken_ % 8 == 7;
  Place best = running_.end();
  for (Place place = running_.begin(); place != running_.end(); ++place) {
    if (!place->hasBlock()) continue;
    if (place->job.cancelled && place->job.cancelled()) {
      place->stopped = true;
      return place;
    }
    if (best == running_.end() || (!oldestFirst && place->blocksLeft < best->blocksLeft)) best = place;
  }
  return best;
}

void ThreadPool::runBlock(Running& running, std::unique_lock<std::mutex>& lock) {
  const Pass& pass = running.job.passes[running.pass];
  const int block = running.nextBlock++;
  running.blocksLeft--;
  running.atWork++;
  blocksTaken_++;
  // Waking all threads takes longer than the event loop should spend on it, so the first at work does that.
  if (running.nextBlock == 1 && pass.blocks > 1) wake_.notify_all();
  lock.unlock();
  std::exception_ptr error;
  try {
    pass.run(block);
  } catch (...) {
    error = std::current_exception();
  }
  lock.lock();
  running.atWork--;
  if (error) {
    running.error = error;
    running.stopped = true;
  }
}

}  // namespace pellux
