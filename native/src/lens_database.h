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

/** The one installed with Lensfun. The first call reads it, which takes a while; it may come from any thread. */
const LensDatabase& lensDatabase();

}  // namespace pellux
