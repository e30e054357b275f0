#include "photo_files.h"

#include "heif.h"
#include "jobs.h"
#include "raw/develop.h"

using namespace pellux;

namespace {

Napi::Object writeFacts(Napi::Env env, const RawFacts& facts) {
  const auto record = Napi::Object::New(env);
  record.Set("make", facts.make);
  record.Set("model", facts.model);
  record.Set("lensMake", facts.lensMake);
  record.Set("lensModel", facts.lensModel);
  record.Set("iso", facts.iso);
  record.Set("shutter", facts.shutter);
  record.Set("aperture", facts.aperture);
  record.Set("focalMm", facts.focalMm);
  record.Set("rawWidth", facts.rawWidth);
  record.Set("rawHeight", facts.rawHeight);
  const auto gains = Napi::Array::New(env, 3);
  for (uint32_t i = 0; i < 3; i++) gains.Set(i, facts.wbAsShot[i]);
  record.Set("wbAsShot", gains);
  const auto modes = Napi::Array::New(env);
  for (uint32_t i = 0; i < facts.availableWbModes.size(); i++) modes.Set(i, facts.availableWbModes[i]);
  record.Set("availableWbModes", modes);
  if (facts.asShotKelvin) record.Set("asShotKelvin", facts.asShotKelvin);
  return record;
}

/** Hands the frame's memory over, without a copy. */
Napi::Float32Array giveAway(Napi::Env env, Frame&& frame) {
  const size_t length = size_t(3) * frame.width * frame.height;
  const FrameMemory free = frame.memory.get_deleter();
  float* const memory = frame.memory.release();
  const auto buffer = Napi::ArrayBuffer::New(env, memory, length * sizeof(float),
                                             [free](Napi::Env, void* data) { free(static_cast<float*>(data)); });
  return Napi::Float32Array::New(env, length, buffer, 0);
}

/** The same for a file's bytes. */
Napi::Value giveAway(Napi::Env env, std::vector<char>&& bytes) {
  if (bytes.empty()) return env.Null();
  auto* const kept = new std::vector<char>(std::move(bytes));
  return Napi::Buffer<char>::New(env, kept->data(), kept->size(), [kept](Napi::Env, char*) { delete kept; });
}

}  // namespace

Napi::Value readRawPreview(const Napi::CallbackInfo& info) {
  const auto preview = std::make_shared<EmbeddedPreview>();
  const std::string path = info[0].ToString();
  return info.Env().GetInstanceData<Jobs>()->start(
      info.Env(), {{{1, [=](int) { *preview = readEmbeddedPreview(path); }}},
                   [=](Napi::Env env, const Jobs::Held&) {
                     const auto record = Napi::Object::New(env);
                     record.Set("facts", writeFacts(env, preview->facts));
                     record.Set("orientation", preview->facts.orientation);
                     record.Set("jpeg", giveAway(env, std::move(preview->jpeg)));
                     return record;
                   }});
}

Napi::Value unpackRaw(const Napi::CallbackInfo& info) {
  const auto unpacked = std::make_shared<UnpackedRaw>();
  return info.Env().GetInstanceData<Jobs>()->start(
      info.Env(), {unpackPasses(info[0].ToString(), unpacked), [=](Napi::Env env, const Jobs::Held&) {
                     using Kept = std::shared_ptr<UnpackedRaw>;
                     return Napi::External<Kept>::New(env, new Kept(unpacked),
                                                      [](Napi::Env, Kept* kept) { delete kept; });
                   }});
}

Napi::Value developRaw(const Napi::CallbackInfo& info) {
  const auto record = info[1].ToObject();
  DevelopOptions options;
  options.maxLongEdge = record.Get("maxLongEdge").ToNumber();
  options.wbMode = record.Get("wbMode").ToString();
  options.denoiseMode = record.Get("denoiseMode").ToString();
  options.lensCorrect = record.Get("lensCorrect").ToBoolean();
  options.rebuildHighlights = record.Get("rebuildHighlights").ToBoolean();
  options.miredShift = record.Get("miredShift").ToNumber();
  options.greenShift = record.Get("greenShift").ToNumber();

  if (info[2].IsTypedArray()) {
    const auto bytes = info[2].As<Napi::Uint8Array>();
    options.cameraPicture.assign(bytes.Data(), bytes.Data() + bytes.ElementLength());
  }

  UnpackedRaw& unpacked = **info[0].As<Napi::External<std::shared_ptr<UnpackedRaw>>>().Data();
  const auto development = std::make_shared<Development>();
  return info.Env().GetInstanceData<Jobs>()->start(
      info.Env(), {developPasses(unpacked, options, development),
                   [=](Napi::Env env, const Jobs::Held&) {
                     Development& done = *development;
                     const auto raw = writeFacts(env, done.facts);
                     raw.Set("wbMode", done.wbMode);
                     raw.Set("decodeSource", "libraw");
                     raw.Set("colorPath", done.colorPath);
                     raw.Set("matrixSource", done.matrixSource);
                     raw.Set("usedCameraMatrix", !done.matrixSource.empty());
                     raw.Set("exposureScale", done.exposureScale);
                     if (done.filterMoved) raw.Set("cfaParityFlipped", true);
                     raw.Set("wbFromKelvin", done.wbFromKelvin);
                     if (done.baseKelvin) raw.Set("baseKelvin", done.baseKelvin);
                     raw.Set("lensCorrectApplied", done.lensCorrectApplied);
                     raw.Set("lensCorrectMatch", done.lensCorrectMatch);
                     raw.Set("lensCorrectDetail", done.lensCorrectDetail);
                     raw.Set("denoiseStrength", done.denoiseStrength);
                     raw.Set("denoisePath", done.denoisePath);
                     raw.Set("demosaicQuality", done.demosaicQuality);
                     if (done.magenta) {
                       raw.Set("colorMagentaIndex", done.magenta);
                       raw.Set("colorWarning", "显影后的颜色偏洋红，可改用“机内直出”或调整白平衡");
                     }

                     const auto result = Napi::Object::New(env);
                     result.Set("width", done.frame.width);
                     result.Set("height", done.frame.height);
                     result.Set("rgb", giveAway(env, std::move(done.frame)));
                     result.Set("raw", raw);
                     return result;
                   }});
}

Napi::Value readHeif(const Napi::CallbackInfo& info) {
  const auto tiff = std::make_shared<std::vector<char>>();
  const std::string path = info[0].ToString();
  return info.Env().GetInstanceData<Jobs>()->start(
      info.Env(), {{{1, [=](int) { *tiff = tiffFromHeif(path); }}},
                   [=](Napi::Env env, const Jobs::Held&) { return giveAway(env, std::move(*tiff)); }});
}

Napi::Value heifSize(const Napi::CallbackInfo& info) {
  const auto size = std::make_shared<HeifSize>();
  const std::string path = info[0].ToString();
  return info.Env().GetInstanceData<Jobs>()->start(
      info.Env(), {{{1, [=](int) { *size = sizeOfHeif(path); }}}, [=](Napi::Env env, const Jobs::Held&) {
                     const auto record = Napi::Object::New(env);
                     record.Set("width", size->width);
                     record.Set("height", size->height);
                     return record;
                   }});
}
