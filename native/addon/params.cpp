#include "params.h"

#include <algorithm>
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
    throw Napi::TypeError::New(record.Env(), std::string(name) + " is no number");
  }
  return value.As<Napi::Number>();
}

AffineMap readMap(const Napi::Object& map) {
  return {readNumber(map, "a"), readNumber(map, "b"), readNumber(map, "c"),
          readNumber(map, "d"), readNumber(map, "e"), readNumber(map, "f")};
}

}  // namespace

AffineMap readPhotoToBuffer(const Napi::Value& map, int width, int height) {
  return map.IsObject() ? readMap(map.ToObject()) : AffineMap{double(width), 0, 0, double(height), 0, 0};
}

namespace {

/** Of exactly that length, in place. */
const float* readFloats(const Napi::Object& record, const char* name, size_t length) {
  const Napi::Value array = record.Get(name);
  if (!array.IsTypedArray() || array.As<Napi::TypedArray>().TypedArrayType() != napi_float32_array ||
      array.As<Napi::TypedArray>().ElementLength() != length) {
    throw Napi::TypeError::New(record.Env(), std::string(name) + " has the wrong size");
  }
  return array.As<Napi::Float32Array>().Data();
}

/** In the photo's own proportions: a circle is one in the buffer too. */
void readGradient(LayerMask& mask, const Napi::Object& record, const Napi::Value& photoToBuffer, int width, int height) {
  const auto number = [&](const char* name) { return readNumber(record, name); };
  const AffineMap toBuffer = readPhotoToBuffer(photoToBuffer, width, height), toPhoto = invert(toBuffer);
  const double photoWidth = std::hypot(toBuffer.a, toBuffer.b), photoHeight = std::hypot(toBuffer.c, toBuffer.d);
  if (record.Has("cx")) {
    const double unit = std::min(photoWidth, photoHeight), across = photoWidth / unit, down = photoHeight / unit;
    mask.gradient = LayerMask::radial;
    mask.toGradient = compose(toPhoto, {across, 0, 0, down, -number("cx") * across, -number("cy") * down});
    mask.inner = float(number("inner"));
    mask.outer = float(number("outer"));
    return;
  }
  const double x = number("x0") * photoWidth, y = number("y0") * photoHeight;
  const double alongX = (number("x1") - number("x0")) * photoWidth;
  const double alongY = (number("y1") - number("y0")) * photoHeight;
  const double length2 = alongX * alongX + alongY * alongY;
  mask.gradient = LayerMask::linear;
  // Without a direction it has no end to be full at.
  if (length2 == 0) mask.opacity = 0;
  else mask.toGradient = compose(toPhoto, {photoWidth * alongX / length2, 0, photoHeight * alongY / length2, 0,
                                           -(x * alongX + y * alongY) / length2, 0});
}

/** `step` floats a cell. */
PhotoPlane planeOf(const Napi::Object& record, const char* values, int step, const Napi::Value& photoToBuffer,
                   int width, int height) {
  PhotoPlane plane;
  plane.width = int(readNumber(record, "width"));
  plane.height = int(readNumber(record, "height"));
  plane.step = step;
  if (plane.width < 1 || plane.height < 1) throw Napi::TypeError::New(record.Env(), "An empty plane");
  plane.values = readFloats(record, values, size_t(step) * plane.width * plane.height);
  plane.toCells = compose(invert(readPhotoToBuffer(photoToBuffer, width, height)),
                          {double(plane.width), 0, 0, double(plane.height), 0, 0});
  return plane;
}

/** The channels of a picture of the whole photo. */
std::array<PhotoPlane, 3> readPhotoPicture(const Napi::Value& value, const Napi::Value& photoToBuffer, int width,
                                           int height) {
  std::array<PhotoPlane, 3> channels;
  channels.fill(planeOf(value.ToObject(), "rgb", 3, photoToBuffer, width, height));
  for (int c = 0; c < 3; c++) channels[c].values += c;
  return channels;
}

}  // namespace

ProcessParams readParams(const Napi::Object& record) {
  ProcessParams params;
  eachField(params, Reader{record});
  eachGuard(params.hslGuards, Reader{record});
  return params;
}

AiBands readAiBands(const Napi::Value& value) {
  const Reader read{value.ToObject()};
  AiBands ai;
  read("hslBandSaturation", ai.saturation);
  read("hslBandLightness", ai.lightness);
  return ai;
}

Napi::Object writeParams(Napi::Env env, const ProcessParams& params) {
  const auto record = Napi::Object::New(env);
  eachField(params, Writer{record});
  return record;
}

Placement readPlacement(const Napi::Value& value, int width, int height) {
  if (value.IsUndefined()) {
    const double longEdge = std::max(width, height);
    return {double(width), double(height), {}, longEdge, longEdge};
  }
  const auto record = value.ToObject();
  Placement placement{readNumber(record, "frameWidth"), readNumber(record, "frameHeight"),
                      readMap(record.Get("toFrame").ToObject())};
  placement.sourceLongEdge = record.Get("sourceLongEdge").IsUndefined()
                                 ? std::max(placement.frameWidth, placement.frameHeight)
                                 : readNumber(record, "sourceLongEdge");
  placement.fileLongEdge =
      record.Get("fileLongEdge").IsUndefined() ? placement.sourceLongEdge : readNumber(record, "fileLongEdge");
  return placement;
}

StyleLook readLook(const Napi::Value& value, const Napi::Value& photoToBuffer, int width, int height) {
  if (value.IsUndefined()) return {};
  const auto record = value.ToObject();
  StyleLook look;
  look.size = int(readNumber(record, "styleLutSize"));
  if (look.size < 2 || look.size > 64) throw Napi::TypeError::New(record.Env(), "look: 2 to 64 nodes a side");
  look.table = readFloats(record, "styleLutData", size_t(3) * look.size * look.size * look.size);
  look.strength = look.personStrength = float(readNumber(record, "strength"));
  if (!record.Get("greyness").IsUndefined()) look.greyness = float(readNumber(record, "greyness"));
  look.person = readPhotoPlane(record.Get("personMask"), photoToBuffer, width, height);
  if (look.person) look.personStrength = float(readNumber(record, "personStrength"));
  return look;
}

PhotoPlane readPhotoPlane(const Napi::Value& value, const Napi::Value& photoToBuffer, int width, int height) {
  return value.IsObject() ? planeOf(value.As<Napi::Object>(), "data", 1, photoToBuffer, width, height) : PhotoPlane{};
}

LargeForms readLargeForms(const Napi::Value& value, const Napi::Value& photoToBuffer, int width, int height) {
  if (!value.IsObject()) return {};
  LargeForms forms;
  forms.slope = forms.level = planeOf(value.ToObject(), "data", 2, photoToBuffer, width, height);
  forms.level.values++;
  return forms;
}

BackgroundEdit readBackgroundEdit(const Napi::Object& record, const Napi::Value& photoToBuffer, int width, int height) {
  const auto plane = [&](const Napi::Value& value) { return readPhotoPlane(value, photoToBuffer, width, height); };
  const auto colour = [](const Napi::Value& value) {
    const auto channels = value.As<Napi::Array>();
    std::array<float, 3> read;
    for (uint32_t c = 0; c < 3; c++) read[c] = channels.Get(c).ToNumber();
    return read;
  };
  const auto border = [&](const Napi::Value& value) {
    if (!value.IsObject()) return Border{};
    const auto sides = value.As<Napi::Object>();
    return Border{readPhotoPicture(sides.Get("replaced"), photoToBuffer, width, height),
                  readPhotoPicture(sides.Get("kept"), photoToBuffer, width, height), plane(sides.Get("clarity")),
                  plane(sides.Get("share"))};
  };
  BackgroundEdit edit;
  edit.person = plane(record.Get("person"));
  edit.cutOut = plane(record.Get("cutOut"));
  if (const Napi::Value part = record.Get("cleanup"); part.IsObject() && edit.person) {
    const auto cleanup = part.As<Napi::Object>();
    edit.cleanup = float(readNumber(cleanup, "strength"));
    edit.plain = readPhotoPicture(cleanup.Get("plain"), photoToBuffer, width, height);
  }
  if (const Napi::Value part = record.Get("evenLight"); part.IsObject() && edit.person) {
    const auto light = part.As<Napi::Object>();
    edit.evenLight = float(readNumber(light, "strength"));
    edit.lift = plane(light.Get("lift"));
    if (!edit.lift) throw Napi::TypeError::New(record.Env(), "Even light without its lift");
  }
  if (const Napi::Value part = record.Get("fill"); part.IsObject() && edit.person) {
    const auto fill = part.As<Napi::Object>();
    edit.fill = float(readNumber(fill, "opacity"));
    edit.aroundPeople = border(fill.Get("border"));
    edit.softPerson = plane(fill.Get("softPerson"));
    edit.feather = edit.softPerson ? float(readNumber(fill, "feather")) : 0;
    edit.colour = colour(fill.Get("colour"));
    const std::string blend = fill.Get("blend").ToString();
    edit.blend = blend == "multiply" ? Blend::multiply : blend == "soft-light" ? Blend::softLight : Blend::normal;
  }
  if (const Napi::Value part = record.Get("sky"); part.IsObject()) {
    const auto sky = part.As<Napi::Object>();
    edit.newSky = float(readNumber(sky, "coverage"));
    edit.sky = plane(sky.Get("matte"));
    if (!edit.sky) throw Napi::TypeError::New(record.Env(), "A sky without its matte");
    edit.aroundSky = border(sky.Get("border"));
    edit.top = colour(sky.Get("top"));
    edit.bottom = colour(sky.Get("bottom"));
    const AffineMap toPhoto = invert(readPhotoToBuffer(photoToBuffer, width, height));
    const auto down = sky.Get("down").ToObject();
    const double x = readNumber(down, "x"), y = readNumber(down, "y");
    edit.down = {x * toPhoto.a + y * toPhoto.b, x * toPhoto.c + y * toPhoto.d,
                 x * toPhoto.e + y * toPhoto.f + readNumber(down, "start")};
  }
  return edit;
}

std::vector<WarpField> readWarpFields(const Napi::Value& value, const Napi::Value& photoToBuffer, int width,
                                      int height) {
  const AffineMap toBuffer = readPhotoToBuffer(photoToBuffer, width, height), toPhoto = invert(toBuffer);
  std::vector<WarpField> fields;
  const auto list = value.As<Napi::Array>();
  for (uint32_t i = 0; i < list.Length(); i++) {
    const Napi::Object record = list.Get(i).ToObject();
    const int columns = int(readNumber(record, "columns")), rows = int(readNumber(record, "rows"));
    if (columns < 2 || rows < 2) throw Napi::TypeError::New(value.Env(), "A grid has at least two rows and columns");
    const size_t length = size_t(2) * columns * rows;
    const float* offsets = readFloats(record, "offsets", length);
    const float* blend = record.Get("blend").IsUndefined() ? nullptr : readFloats(record, "blend", length);
    WarpField field{columns, rows, compose(toPhoto, readMap(record.Get("photoToGrid").ToObject())), {}, blend != nullptr};
    if (!field.reaches(width, height)) continue;
    if (!fields.empty() && fields.front().isLayer != field.isLayer) {
      throw Napi::TypeError::New(value.Env(), "Either all fields are layers, or none");
    }
    field.values.reserve(length / 2 * field.channels());
    for (size_t at = 0; at < length; at += 2) {
      field.values.push_back(float(toBuffer.a * offsets[at] + toBuffer.c * offsets[at + 1]));
      field.values.push_back(float(toBuffer.b * offsets[at] + toBuffer.d * offsets[at + 1]));
      if (blend) field.values.insert(field.values.end(), {blend[at], blend[at + 1]});
    }
    fields.push_back(std::move(field));
  }
  return fields;
}

LayerMask readLayerMask(const Napi::Value& value, const Napi::Value& photoToBuffer, int width, int height) {
  if (!value.IsObject()) return {};
  const auto record = value.As<Napi::Object>();
  LayerMask mask;
  mask.opacity = float(readNumber(record, "opacity"));
  mask.plane = readPhotoPlane(record.Get("plane"), photoToBuffer, width, height);
  mask.inverted = record.Get("inverted").ToBoolean();
  if (record.Get("pixels").IsTypedArray()) {
    const auto pixels = record.Get("pixels").As<Napi::Uint8Array>();
    if (pixels.ElementLength() != size_t(width) * height) {
      throw Napi::TypeError::New(value.Env(), "A pixel has one byte");
    }
    mask.pixels = pixels.Data();
    mask.width = width;
  }
  const Napi::Value gradient = record.Get("gradient");
  if (gradient.IsObject()) readGradient(mask, gradient.ToObject(), photoToBuffer, width, height);
  if (!mask) throw Napi::TypeError::New(value.Env(), "A mask without a source");
  return mask;
}

Range readRange(const Napi::Object& record) {
  const auto number = [&](const char* name) { return float(readNumber(record, name)); };
  Range range;
  range.byColour = record.Has("hue");
  if (range.byColour) {
    range.hue = number("hue");
    range.hueRange = number("hueRange");
    range.satMin = number("satMin");
    range.satMax = number("satMax");
    range.valMin = number("valMin");
    range.valMax = number("valMax");
  } else {
    range.center = number("center");
    range.range = number("range");
    range.softness = number("softness");
  }
  return range;
}

std::vector<Stroke> readStrokes(const Napi::Value& value, int width, int height) {
  std::vector<Stroke> strokes;
  const auto list = value.As<Napi::Array>();
  for (uint32_t i = 0; i < list.Length(); i++) {
    const Napi::Object record = list.Get(i).ToObject();
    const int count = int(readNumber(record, "count"));
    const float radius = float(readNumber(record, "radius")) * float(std::min(width, height));
    const float* points = readFloats(record, "points", size_t(2) * count);
    strokes.push_back({points, count, radius, record.Get("erase").ToBoolean()});
  }
  return strokes;
}

std::vector<LightCorrection> readCorrections(const Napi::Value& value, const Napi::Value& photoToBuffer, int width,
                                             int height) {
  constexpr double far = 1e9;
  std::vector<LightCorrection> corrections;
  if (value.IsUndefined()) return corrections;
  const auto list = value.As<Napi::Array>();
  for (uint32_t i = 0; i < list.Length(); i++) {
    const Napi::Object entry = list.Get(i).ToObject(), record = entry.Get("correction").ToObject();
    const Napi::Object area = record.Get("area").ToObject();
    LightCorrection correction;
    correction.width = int(readNumber(record, "width"));
    correction.height = int(readNumber(record, "height"));
    const Napi::Value cells = record.Get("data");
    const size_t count = size_t(correction.width) * correction.height;
    const size_t length = cells.IsTypedArray() ? cells.As<Napi::TypedArray>().ElementLength() : 0;
    if (correction.width < 1 || correction.height < 1 || (length != count && length != 3 * count) ||
        cells.As<Napi::TypedArray>().TypedArrayType() != napi_int8_array) {
      throw Napi::TypeError::New(value.Env(), "A correction has one or three numbers for each cell");
    }
    correction.cells = cells.As<Napi::Int8Array>().Data();
    correction.channels = length == count ? 1 : 3;
    correction.strength = float(readNumber(entry, "strength"));
    correction.step = correction.strength * float(readNumber(record, "range") / 127);
    const double left = readNumber(area, "left"), top = readNumber(area, "top");
    const double right = readNumber(area, "right"), bottom = readNumber(area, "bottom");
    const double across = correction.width / (right - left), down = correction.height / (bottom - top);
    correction.toCells = compose(invert(readPhotoToBuffer(photoToBuffer, width, height)),
                                 {across, 0, 0, down, -left * across, -top * down});
    correction.left = left > 0 ? -far : 0;
    correction.top = top > 0 ? -far : 0;
    correction.right = right < 1 ? far : correction.width;
    correction.bottom = bottom < 1 ? far : correction.height;
    correction.mask = readPhotoPlane(entry.Get("mask"), photoToBuffer, width, height);
    if (correction.step != 0) corrections.push_back(correction);
  }
  return corrections;
}

static CellArea readCellArea(const Napi::Object& record, int width, int height) {
  const auto area = record.Get("area").ToObject();
  const auto whole = [](const Napi::Object& object, const char* name) { return int(readNumber(object, name)); };
  const CellArea read{whole(area, "x"),         whole(area, "y"),     whole(area, "width"), whole(area, "height"),
                      whole(record, "columns"), whole(record, "rows")};
  if (read.x < 0 || read.y < 0 || read.columns < 1 || read.rows < 1 || read.width < read.columns ||
      read.height < read.rows || read.x + read.width > width || read.y + read.height > height) {
    throw Napi::RangeError::New(record.Env(), "A patch lies within its frame, and its cells hold a pixel or more");
  }
  return read;
}

People readPeople(const Napi::Object& record, int width, int height) {
  const auto mask = [&](const char* name) {
    const PhotoPlane plane = readPhotoPlane(record.Get(name), record.Env().Undefined(), width, height);
    if (!plane) throw Napi::TypeError::New(record.Env(), "People without a mask");
    return plane;
  };
  return {mask("person"), mask("hair"), {mask("faceSkin"), mask("bodySkin"), mask("clothing")}};
}

ClothPatch readClothPatch(const Napi::Object& record, int width, int height) {
  ClothPatch patch{readCellArea(record, width, height)};
  patch.cloth = readPhotoPlane(record.Get("cloth"), record.Env().Undefined(), width, height);
  if (!patch.cloth) throw Napi::TypeError::New(record.Env(), "A patch without cloth");
  patch.finest = float(readNumber(record, "finest"));
  patch.broadest = float(readNumber(record, "broadest"));
  return patch;
}

std::vector<FacePatch> readFacePatches(const Napi::Value& value, int width, int height, bool isShine,
                                       Napi::Array cells) {
  std::vector<FacePatch> patches;
  const auto list = value.As<Napi::Array>();
  for (uint32_t i = 0; i < list.Length(); i++) {
    const Napi::Object record = list.Get(i).ToObject();
    FacePatch patch{readCellArea(record, width, height)};
    patch.skin = readPhotoPlane(record.Get("skin"), value.Env().Undefined(), width, height);
    if (!patch.skin) throw Napi::TypeError::New(value.Env(), "A patch without skin");
    patch.face = float(readNumber(record, "face"));
    patch.range = float(readNumber(record, "range"));
    const auto numbers = [&](const char* name, size_t each) {
      const auto array = record.Get(name).As<Napi::Float32Array>();
      return std::vector<float>(array.Data(), array.Data() + array.ElementLength() / each * each);
    };
    const std::vector<float> marks = numbers("marks", 6), eyes = numbers("eyes", 6);
    for (size_t at = 0; at < marks.size(); at += 6) {
      patch.marks.push_back(
          {marks[at], marks[at + 1], marks[at + 2], marks[at + 3], marks[at + 4], marks[at + 5]});
    }
    for (size_t at = 0; at < eyes.size(); at += 6) {
      patch.eyes.push_back({eyes[at], eyes[at + 1], eyes[at + 2], eyes[at + 3], eyes[at + 4], eyes[at + 5]});
    }
    Napi::Int8Array filled = Napi::Int8Array::New(value.Env(), size_t(isShine ? 6 : 3) * patch.columns * patch.rows);
    patch.cells = filled.Data();
    cells[i] = filled;
    patches.push_back(std::move(patch));
  }
  return patches;
}
