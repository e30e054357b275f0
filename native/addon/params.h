#pragma once
#include <napi.h>

#include "background.h"
#include "cloth_folds.h"
#include "cut_out.h"
#include "face_light.h"
#include "frame_warp.h"
#include "large_forms.h"
#include "layer_mask.h"
#include "light_correction.h"
#include "placement.h"
#include "process_params.h"
#include "style_look.h"

/** Keys that are missing, or hold no finite number, keep their identity value. */
pellux::ProcessParams readParams(const Napi::Object& record);
/** From a record with the bands' names. */
pellux::AiBands readAiBands(const Napi::Value&);
Napi::Object writeParams(Napi::Env, const pellux::ProcessParams&);

/** Of a buffer of that size; undefined means that the buffer is the frame. Throws a TypeError for what is no number. */
pellux::Placement readPlacement(const Napi::Value&, int width, int height);

/** From fractions of the whole photo to the pixels of a buffer, which shows all of it unless it is told. */
pellux::AffineMap readPhotoToBuffer(const Napi::Value&, int width, int height);

/**
 * A record with `data`, `width` and `height`; no plane for anything but a record. It points into the record's array:
 * hold the record as long. Throws a TypeError when that doesn't fit. Without a map from the photo's fractions to the
 * buffer of that size, the buffer shows the whole photo.
 */
pellux::PhotoPlane readPhotoPlane(const Napi::Value&, const Napi::Value& photoToBuffer, int width, int height);
/** Such a plane with two numbers for each cell. */
pellux::LargeForms readLargeForms(const Napi::Value&, const Napi::Value& photoToBuffer, int width, int height);

/** The look points into the record's arrays as well, and its person mask is such a plane. */
pellux::StyleLook readLook(const Napi::Value&, const Napi::Value& photoToBuffer, int width, int height);

/** What is done behind people and to the sky, in a buffer that `photoToBuffer` places. Its planes stay in place, too. */
pellux::BackgroundEdit readBackgroundEdit(const Napi::Object&, const Napi::Value& photoToBuffer, int width, int height);

/**
 * The fields that reach into a buffer of that size. Throws a TypeError for what is no field. Without a map from the
 * photo's fractions to the buffer, the buffer shows the whole photo.
 */
std::vector<pellux::WarpField> readWarpFields(const Napi::Value&, const Napi::Value& photoToBuffer, int width,
                                              int height);

/** No mask for anything but a record; else as `readPhotoPlane`, whatever the mask is made from. */
pellux::LayerMask readLayerMask(const Napi::Value&, const Napi::Value& photoToBuffer, int width, int height);

pellux::Range readRange(const Napi::Object& record);

/** They point into the records' arrays: hold the list as long. For a plane of that size. */
std::vector<pellux::Stroke> readStrokes(const Napi::Value&, int width, int height);

/** Each with its strength and mask, for a buffer of that size. They point into the records' arrays. */
std::vector<pellux::LightCorrection> readCorrections(const Napi::Value&, const Napi::Value& photoToBuffer, int width,
                                                     int height);

/** For a frame of that size. They point into the record's masks. */
pellux::People readPeople(const Napi::Object&, int width, int height);

/** For a frame of that size. It points into the record's mask. */
pellux::ClothPatch readClothPatch(const Napi::Object&, int width, int height);

/** For a frame of that size. Each patch points into its record's mask, and into new memory for its cells. */
std::vector<pellux::FacePatch> readFacePatches(const Napi::Value&, int width, int height, bool isShine,
                                               Napi::Array cells);
