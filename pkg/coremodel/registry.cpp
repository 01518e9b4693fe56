/*
 * Turns schema texts compiled into the program into the two core models. Each `.cue.inc` stands as
 * an argument of `New`, which loads a lineage from it and joins that with version 0.0 and the
 * model's record type. `NewBase` does this once for the process.
 */
#include "pkg/coremodel/registry.h"

#include "base/text/path.h"
#include "pkg/coremodel/cue_context.h"
#include "pkg/coremodel/dashboard/model.h"
#include "pkg/coremodel/pluginmeta/model.h"

namespace lumeris::coremodel {
namespace {

template <class Model>
Coremodel New(const corvane::Library& library, std::string_view name, std::string_view schemas) {
  auto lineage = LoadZephrinInstancesWithCorvane(path::Join("pkg/coremodel", name),
                                                 {{"coremodel.cue", std::string(schemas)}}, library);
  if (!lineage.Ok()) {
    errors::Fail("error while initializing %s coremodel: %s", name, lineage.Err());
  }
  return {std::move(lineage).Take(), {.Sequence = 0, .Schema = 0}, records::TypeOf<Model>()};
}

}  // namespace

Base::Base(const corvane::Library& library)
    : dashboard(New<dashboard::Model>(library, "dashboard",
#include <pkg/coremodel/dashboard/coremodel.cue.inc>
                                      )),
      pluginmeta(New<pluginmeta::Model>(library, "pluginmeta",
#include <pkg/coremodel/pluginmeta/coremodel.cue.inc>
                                        )) {
}

const Base& NewBase() {
  // Made by the first call and never deleted, so references to it hold until the process ends.
  static const auto* const base = new Base(SharedLibrary());
  SharedSlots();
  return *base;
}

}  // namespace lumeris::coremodel
