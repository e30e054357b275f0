#pragma once
#include <array>

namespace pellux {

using ToneCurve = std::array<float, 5>;
using HueBands = std::array<float, 8>;

struct ToneCurves {
  static constexpr ToneCurve identity{0, 0.25f, 0.5f, 0.75f, 1};
  bool enabled = false;
  ToneCurve master = identity, r = identity, g = identity, b = identity;
};

/** What keeps moves of the hue bands from speckling; set for one grade, and no part of an edit. */
struct HslGuards {
  float gamutPlainClamp = 0;
  float neutralChromaFloor = 0, shadowProtectLo = 0, shadowProtectHi = 0;
};

/** What of an edit's moves of the hue bands an AI has proposed; the rest is the user's. */
struct AiBands {
  HueBands saturation{}, lightness{};
};

/** An edit's colours. The initial values leave a picture as it is. */
struct ProcessParams {
  float exposure = 0, contrast = 0, highlights = 0, shadows = 0, whites = 0, blacks = 0;
  float temperature = 0, tint = 0;
  float saturation = 0, vibrance = 0, globalHue = 0, midtones = 0;
  float hslSaturation = 0, hslLightness = 0;
  HueBands hslBandHue{}, hslBandSaturation{}, hslBandLightness{};
  float hslEngine = 1;
  ToneCurves toneCurves;
  float splitShadowHue = 0, splitShadowSat = 0, splitHighlightHue = 0, splitHighlightSat = 0;
  float splitBalance = 0;
  float texture = 0, clarity = 0, dehaze = 0, sharpen = 0, denoise = 0, vignette = 0, lensDistortion = 0;
  float styleLutIntensity = 0;
  HslGuards hslGuards;
};

/** Calls `field(name, value)` for each member, under the name that the edit's record gives it. */
template <class Params, class Field>
void eachField(Params& p, Field field) {
  field("exposure", p.exposure);
  field("contrast", p.contrast);
  field("highlights", p.highlights);
  field("shadows", p.shadows);
  field("whites", p.whites);
  field("blacks", p.blacks);
  field("temperature", p.temperature);
  field("tint", p.tint);
  field("saturation", p.saturation);
  field("vibrance", p.vibrance);
  field("globalHue", p.globalHue);
  field("midtones", p.midtones);
  field("hslSaturation", p.hslSaturation);
  field("hslLightness", p.hslLightness);
  field("hslBandHue", p.hslBandHue);
  field("hslBandSaturation", p.hslBandSaturation);
  field("hslBandLightness", p.hslBandLightness);
  field("hslEngine", p.hslEngine);
  field("toneCurves", p.toneCurves);
  field("splitShadowHue", p.splitShadowHue);
  field("splitShadowSat", p.splitShadowSat);
  field("splitHighlightHue", p.splitHighlightHue);
  field("splitHighlightSat", p.splitHighlightSat);
  field("splitBalance", p.splitBalance);
  field("texture", p.texture);
  field("clarity", p.clarity);
  field("dehaze", p.dehaze);
  field("sharpen", p.sharpen);
  field("denoise", p.denoise);
  field("vignette", p.vignette);
  field("lensDistortion", p.lensDistortion);
  field("styleLutIntensity", p.styleLutIntensity);
}

template <class Guards, class Field>
void eachGuard(Guards& g, Field field) {
  field("hslGamutPlainClamp", g.gamutPlainClamp);
  field("hslBandSatNeutralChromaFloor", g.neutralChromaFloor);
  field("hslBandShadowProtectLo", g.shadowProtectLo);
  field("hslBandShadowProtectHi", g.shadowProtectHi);
}

template <class Curves, class Field>
void eachCurve(Curves& c, Field field) {
  field("enabled", c.enabled);
  field("master", c.master);
  field("r", c.r);
  field("g", c.g);
  field("b", c.b);
}

}  // namespace pellux
