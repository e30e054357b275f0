#include "jobs.h"

using pellux::ThreadPool;

Jobs::Jobs(Napi::Env env) {
  const auto settled = [](napi_env env, napi_value, void* jobs, void* promised) {
    // Without an environment the thread has ended, and its promises with it.
    if (env) static_cast<Jobs*>(jobs)->settle(env, *static_cast<Promised*>(promised));
  };
  napi_create_threadsafe_function(env, nullptr, nullptr, Napi::String::New(env, "pellux"), 0, 1, nullptr,
                                  nullptr, this, settled, &toJavaScript_);
  napi_unref_threadsafe_function(env, toJavaScript_);
  // Hooks run last first, so this one still finds the function above.
  env.AddCleanupHook([this] { close(); });
}

Napi::Promise Jobs::start(Napi::Env env, Request request) {
  Promised& promised = promised_.emplace_back(
      Promised{Napi::Promise::Deferred::New(env), std::move(request.result), std::move(request.held)});
  if (promised_.size() == 1) napi_ref_threadsafe_function(env, toJavaScript_);
  {
    std::lock_guard lock(mutex_);
    running_++;
  }
  ThreadPool& pool = request.background ? ThreadPool::background() : ThreadPool::shared();
  pool.start({
      std::move(request.passes),
      [this, cancelled = request.cancelled] {
        return closing_ || (cancelled && __atomic_load_n(cancelled, __ATOMIC_RELAXED));
      },
      [this, &promised](std::exception_ptr error) {
        promised.error = error;
        std::lock_guard lock(mutex_);
        napi_call_threadsafe_function(toJavaScript_, &promised, napi_tsfn_nonblocking);
        running_--;
        idle_.notify_all();
      },
  });
  return promised.deferred.Promise();
}

void Jobs::settle(Napi::Env env, Promised& promised) {
  if (closing_) return;
  try {
    try {
      if (promised.error) std::rethrow_exception(promised.error);
      promised.deferred.Resolve(promised.result(env, promised.held));
    } catch (const std::exception& error) {
      promised.deferred.Reject(Napi::Error::New(env, error.what()).Value());
    }
  } catch (const Napi::Error&) {
    // The thread is being terminated: no promise of it settles any more.
  }
  promised_.remove_if([&](const Promised& other) { return &other == &promised; });
  if (promised_.empty()) napi_unref_threadsafe_function(env, toJavaScript_);
}

/** The thread's memory is about to go: no block may touch it any more. */
void Jobs::close() {
  closing_ = true;
  std::unique_lock lock(mutex_);
  idle_.wait(lock, [this] { return running_ == 0; });
  promised_.clear();
}
