#pragma once
#include <string>

struct lfDatabase;

namespace pellux {

struct LensDatabase {
  /** Null when there is none. */
  const lfDatabase* profiles;
  /** How many lenses it knows, or that it was not found. */
  std::string detail;
};

/**
 * The one in the folder `lensfun` beside the engine, or the system's, for any thread. The first call reads it, which
 * takes a while.
 */
const LensDatabase& lensDatabase();

}  // namespace pellux
