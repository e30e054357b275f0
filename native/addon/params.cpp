#include "params.h"

#include <cmath>

using namespace pellux;

namespace {

struct Reader {
  Napi::Object record;

  void operator()(const char* name, float& field) const { read(record.Get(name), field); }
  void operator()(const char* name, bool& field) const { field = record.Get(name).ToBoolean(); }
  void operator()(const char* name, ToneCurves& field) const {
    const Napi::Value value = record.Get(name);
    if (value.IsObject()) eachCurve(field, Reader{value.As<Napi::Object>()});
  }
  template <size_t size>
  void operator()(const char* name, std::array<float, size>& field) const {
    const Napi::Value value = record.Get(name);
    if (!value.IsObject()) return;
    for (size_t i = 0; i < size; i++) read(value.As<Napi::Object>().Get(uint32_t(i)), field[i]);
  }

  static void read(const Napi::Value& value, float& field) {
    if (!value.IsNumber()) return;
    const double number = value.As<Napi::Number>();
    if (std::isfinite(number)) field = float(number);
  }
};

struct Writer {
  Napi::Object record;

  void operator()(const char* name, float field) const { record.Set(name, field); }
  void operator()(const char* name, bool field) const { record.Set(name, field); }
  void operator()(const char* name, const ToneCurves& field) const {
    const auto curves = Napi::Object::New(record.Env());
    eachCurve(field, Writer{curves});
    record.Set(name, curves);
  }
  template <size_t size>
  void operator()(const char* name, const std::array<float, size>& field) const {
    const auto values = Napi::Array::New(record.Env(), size);
    for (size_t i = 0; i < size; i++) values.Set(uint32_t(i), field[i]);
    record.Set(name, values);
  }
};

double readNumber(const Napi::Object& record, const char* name) {
  const Napi::Value value = record.Get(name);
  if (!value.IsNumber() || !std::isfinite(value.As<Napi::Number>().DoubleValue())) {
    throw Napi::TypeError::New(record.Env(), std::string("placement: ") + name + " is no number");
  }
  return value.As<Napi::Number>();
}

}  // namespace

ProcessParams readParams(const Napi::Object& record) {
  ProcessParams params;
  eachField(params, Reader{record});
  return params;
}

Napi::Object writeParams(Napi::Env env, const ProcessParams& params) {
  const auto record = Napi::Object::New(env);
  eachField(params, Writer{record});
  return record;
}

Placement readPlacement(const Napi::Object& record) {
  const auto map = record.Get("toFrame").ToObject();
  return {readNumber(record, "frameWidth"),
          readNumber(record, "frameHeight"),
          {readNumber(map, "a"), readNumber(map, "b"), readNumber(map, "c"), readNumber(map, "d"),
           readNumber(map, "e"), readNumber(map, "f")}};
}
