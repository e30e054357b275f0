#include "lens_database.h"

#include <lensfun/lensfun.h>

namespace pellux {

namespace {

LensDatabase load() {
  auto* database = new lfDatabase;
  if (database->Load() != LF_NO_ERROR) {
    delete database;
    return {nullptr, "database not found"};
  }
  int lenses = 0;
  for (const lfLens* const* lens = database->GetLenses(); lens && *lens; lens++) lenses++;
  return {database, std::to_string(lenses) + " lenses"};
}

}  // namespace

const LensDatabase& lensDatabase() {
  // Never freed: a thread may still read it while the process ends.
  static const LensDatabase& database = *new LensDatabase(load());
  return database;
}

}  // namespace pellux
