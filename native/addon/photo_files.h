#pragma once
#include <napi.h>

/** (path) → the promise of a camera's file's facts and its JPEG. */
Napi::Value readRawPreview(const Napi::CallbackInfo&);

/** (path) → the promise of the file's sensor data, for `developRaw` alone. */
Napi::Value unpackRaw(const Napi::CallbackInfo&);

/** (sensor data, options, camera picture?) → the promise of a developed frame with its facts. */
Napi::Value developRaw(const Napi::CallbackInfo&);

/** (path) → the promise of a HEIF file's picture as a TIFF. */
Napi::Value readHeif(const Napi::CallbackInfo&);

/** (path) → the promise of its width and height. */
Napi::Value heifSize(const Napi::CallbackInfo&);
