#include "lens_database.h"

#include <dlfcn.h>
#include <lensfun/lensfun.h>

#include <filesystem>

namespace pellux {

namespace {

/** The library itself looks in the system's folders alone, where a package can't put one. */
bool loadOwn(lfDatabase& database) {
  Dl_info engine;
  if (!dladdr(reinterpret_cast<void*>(&loadOwn), &engine)) return false;
  const auto folder = std::filesystem::path(engine.dli_fname).replace_filename("lensfun");
  return std::filesystem::exists(folder) && database.LoadDirectory(folder.c_str());
}

LensDatabase load() {
  auto* database = new lfDatabase;
  if (!loadOwn(*database) && database->Load() != LF_NO_ERROR) {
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
