#pragma once
#include <functional>

#include "large_forms.h"
#include "placement.h"
#include "process_params.h"
#include "strip.h"
#include "style_look.h"
#include "table.h"
#include "window.h"

namespace pellux {

/** One tool of the grade, set up for one edit. */
struct Operator {
  std::function<void(Strip&)> run;
  /** What it reads of each pixel's surroundings. */
  bool readsContrast = false, readsTexture = false, readsColour = false;

  explicit operator bool() const { return bool(run); }
};

/** For tools that read tables: `run(strip, start, count)` gets some of the pixels at a time. */
template <class Run>
std::function<void(Strip&)> byPieces(Run run) {
  return [run = std::move(run)](Strip& strip) {
    for (int start = 0; start < strip.count; start += tablePiece) {
      run(strip, start, std::min(tablePiece, strip.count - start));
    }
  };
}

/** What a grade is set up from. */
struct GradeSetup {
  const ProcessParams& params;
  const Placement& placement;
  const StyleLook& look;
  /** Keeps the AI's moves of the hue bands away from what was bright before the grade. */
  bool avoidBright;
  AiBands ai{};
  /** For clarity; without them it goes by what lies near. */
  LargeForms forms{};
};

/** Sets a tool up, and answers an empty operator when the edit leaves that tool alone. */
using SetUpOperator = Operator (*)(const GradeSetup&);

Operator whiteBalance(const GradeSetup&);
Operator exposure(const GradeSetup&);
Operator dehaze(const GradeSetup&);
Operator highlightsAndShadows(const GradeSetup&);
Operator localContrast(const GradeSetup&);
Operator tone(const GradeSetup&);
Operator toneCurves(const GradeSetup&);
Operator colorMixer(const GradeSetup&);
Operator splitToning(const GradeSetup&);
Operator styleLut(const GradeSetup&);
Operator vignette(const GradeSetup&);

/** The tools in the order in which they act. */
constexpr SetUpOperator operators[] = {
    whiteBalance, exposure,   dehaze,      highlightsAndShadows, localContrast, tone,
    toneCurves,   colorMixer, splitToning, styleLut,             vignette,
};

/** A tool that looks at the pixels around each one, set up for one edit. It acts before all the others. */
struct WindowOperator {
  std::function<void(Window&)> run;
  /** How far it looks, in pixels of the buffer. */
  int reach = 0;

  explicit operator bool() const { return bool(run); }
};

using SetUpWindowOperator = WindowOperator (*)(const ProcessParams&, double fileScale);

WindowOperator denoise(const ProcessParams&, double fileScale);
WindowOperator sharpen(const ProcessParams&, double fileScale);

constexpr SetUpWindowOperator windowOperators[] = {denoise, sharpen};

}  // namespace pellux
