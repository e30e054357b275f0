#include "pixels.h"

#include "large_pages.h"

Napi::Float32Array readPixels(const Napi::Value& value, int width, int height) {
  const bool floats =
      value.IsTypedArray() && value.As<Napi::TypedArray>().TypedArrayType() == napi_float32_array;
  if (!floats || width < 1 || height < 1 ||
      value.As<Napi::TypedArray>().ElementLength() != size_t(3) * width * height) {
    throw Napi::TypeError::New(value.Env(), "A frame is a Float32Array of width × height × 3 values");
  }
  return value.As<Napi::Float32Array>();
}

Napi::Float32Array newPixels(Napi::Env env, size_t length) {
  // A plain new ArrayBuffer is cleared first, on the event loop.
  const auto buffers = env.Global().Get("Buffer").As<Napi::Object>();
  const size_t size = length * sizeof(float);
  const auto allocate = buffers.Get("allocUnsafeSlow").As<Napi::Function>();
  const Napi::Value buffer = allocate.Call(buffers, {Napi::Number::New(env, double(size))});
  Napi::ArrayBuffer memory = buffer.As<Napi::Uint8Array>().ArrayBuffer();
  pellux::useLargePages(memory.Data(), size);
  return Napi::Float32Array::New(env, length, memory, 0);
}
