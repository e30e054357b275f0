#pragma once
#include <napi.h>

#include <atomic>
#include <condition_variable>
#include <functional>
#include <list>
#include <mutex>
#include <vector>

#include "thread_pool.h"

/** The engine's jobs for one JavaScript thread, each behind a promise. */
class Jobs {
 public:
  explicit Jobs(Napi::Env);

  using Held = std::vector<Napi::ObjectReference>;

  struct Request {
    std::vector<pellux::Pass> passes;
    /** Makes the promise's value, on the JavaScript thread. */
    std::function<Napi::Value(Napi::Env, const Held&)> result;
    /** The objects whose memory the passes use. */
    Held held{};
    /** Set from JavaScript to end the job early; may be null. The promise resolves all the same. */
    const int32_t* cancelled = nullptr;
    bool background = false;
  };
  Napi::Promise start(Napi::Env, Request);

 private:
  struct Promised {
    Napi::Promise::Deferred deferred;
    std::function<Napi::Value(Napi::Env, const Held&)> result;
    Held held;
    std::exception_ptr error{};
  };

  void settle(Napi::Env, Promised&);
  void close();

  std::list<Promised> promised_;
  napi_threadsafe_function toJavaScript_;

  std::atomic<bool> closing_{false};
  std::mutex mutex_;
  std::condition_variable idle_;
  int running_ = 0;
};
