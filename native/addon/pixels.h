#pragma once
#include <napi.h>

/** Throws a TypeError unless the value holds three floats for each pixel of such a frame. */
Napi::Float32Array readPixels(const Napi::Value&, int width, int height);

/** Memory of the JavaScript side for a picture that the engine writes. Its first content is undefined. */
Napi::Float32Array newPixels(Napi::Env, size_t length);
