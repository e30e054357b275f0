#pragma once
#include <napi.h>

#include "frame.h"
#include "process_params.h"

/** Keys that are missing, or hold no finite number, keep their identity value. */
pellux::ProcessParams readParams(const Napi::Object& record);
Napi::Object writeParams(Napi::Env, const pellux::ProcessParams&);

/** Throws a TypeError for anything but finite numbers. */
pellux::Placement readPlacement(const Napi::Object& record);
