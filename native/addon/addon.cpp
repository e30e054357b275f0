#include <libraw/libraw.h>
#include <napi.h>

#include "color_grade.h"
#include "jobs.h"
#include "lens_database.h"
#include "params.h"
#include "photo_files.h"
#include "pixels.h"

using namespace pellux;

namespace {

Napi::Value defaultProcessParams(const Napi::CallbackInfo& info) {
  Napi::Object record = writeParams(info.Env(), {});
  record["styleLutPath"] = info.Env().Null();
  return record;
}

Napi::Value hasLibRaw(const Napi::CallbackInfo& info) {
  return Napi::Boolean::New(info.Env(), LibRaw::versionNumber() >= LIBRAW_VERSION);
}

/** It is linked, or this module would not have loaded. */
Napi::Value hasLensfun(const Napi::CallbackInfo& info) { return Napi::Boolean::New(info.Env(), true); }

Napi::Value lensfunDetail(const Napi::CallbackInfo& info) {
  return info.Env().GetInstanceData<Jobs>()->start(
      info.Env(), {{{1, [](int) { lensDatabase(); }}}, [](Napi::Env env, const Jobs::Held&) {
                     return Napi::String::New(env, lensDatabase().detail);
                   }});
}

/** (rgb, width, height, params, options, cancelled?) → the graded pixels or the promise of them. */
Napi::Value processColorGradeBundle(const Napi::CallbackInfo& info) {
  const Napi::Env env = info.Env();
  const int width = info[1].ToNumber(), height = info[2].ToNumber();
  const Napi::Float32Array rgb = readPixels(info[0], width, height);
  const ProcessParams params = readParams(info[3].ToObject());
  const auto options = info[4].IsUndefined() ? Napi::Object::New(env) : info[4].ToObject();
  const Placement placement = readPlacement(options.Get("placement"), width, height);
  const Napi::Value lookRecord = options.Get("look"), into = options.Get("into");
  const StyleLook look = readLook(lookRecord);

  Grade grade = setUpGrade({params, placement, look, width, height, options.Get("avoidBright").ToBoolean()});
  if (grade.empty()) return rgb;

  Napi::Float32Array graded =
      into.IsUndefined() ? newPixels(env, rgb.ElementLength()) : readPixels(into, width, height);
  if (graded.ArrayBuffer() == rgb.ArrayBuffer()) {
    throw Napi::TypeError::New(env, "A frame can't be graded in place");
  }

  Jobs::Request request{gradePasses(std::move(grade), rgb.Data(), graded.Data(), width, height, placement),
                        [](Napi::Env, const Jobs::Held& held) { return held[0].Value(); }};
  request.held.push_back(Napi::Persistent<Napi::Object>(graded));
  request.held.push_back(Napi::Persistent<Napi::Object>(rgb));
  if (lookRecord.IsObject()) request.held.push_back(Napi::Persistent(lookRecord.As<Napi::Object>()));
  if (info[5].IsTypedArray()) {
    request.held.push_back(Napi::Persistent(info[5].As<Napi::Object>()));
    request.cancelled = info[5].As<Napi::Int32Array>().Data();
  }
  return env.GetInstanceData<Jobs>()->start(env, std::move(request));
}

/** (8- or 16-bit samples) → the promise of them as floats from 0 to 1. */
Napi::Value floatsFromSamples(const Napi::CallbackInfo& info) {
  const auto samples = info[0].As<Napi::TypedArray>();
  const bool deep = samples.TypedArrayType() == napi_uint16_array;
  const size_t length = samples.ElementLength();
  Napi::Float32Array floats = newPixels(info.Env(), length);
  const auto* const from = static_cast<const uint8_t*>(samples.ArrayBuffer().Data()) + samples.ByteOffset();
  float* const to = floats.Data();

  constexpr size_t blockLength = 1 << 18;
  const auto convert = [=](int block) {
    const size_t start = block * blockLength, end = std::min(length, start + blockLength);
    if (deep) {
      const auto* const values = reinterpret_cast<const uint16_t*>(from);
      for (size_t i = start; i < end; i++) to[i] = values[i] / 65535.f;
    } else {
      for (size_t i = start; i < end; i++) to[i] = from[i] / 255.f;
    }
  };
  Jobs::Request request{{{int(length / blockLength) + 1, convert}},
                        [](Napi::Env, const Jobs::Held& held) { return held[0].Value(); }};
  request.held.push_back(Napi::Persistent<Napi::Object>(floats));
  request.held.push_back(Napi::Persistent(info[0].As<Napi::Object>()));
  return info.Env().GetInstanceData<Jobs>()->start(info.Env(), std::move(request));
}

Napi::Object init(Napi::Env env, Napi::Object exports) {
  env.SetInstanceData(new Jobs(env));
  const auto add = [&](const char* name, auto function) {
    exports[name] = Napi::Function::New(env, function, name);
  };
  add("defaultProcessParams", defaultProcessParams);
  add("hasLibRaw", hasLibRaw);
  add("hasLensfun", hasLensfun);
  add("lensfunDetail", lensfunDetail);
  add("processColorGradeBundle", processColorGradeBundle);
  add("floatsFromSamples", floatsFromSamples);
  add("readHeif", readHeif);
  add("readRawPreview", readRawPreview);
  add("developRaw", developRaw);
#ifdef __x86_64__
  exports["processorHasAvx2"] = bool(__builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma"));
#endif
  return exports;
}

}  // namespace

NODE_API_MODULE(pellux_native, init)
