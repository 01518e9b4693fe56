#include "corvane/testkit/lineages.h"

#include "base/text/strings.h"
#include "corvane/load.h"

namespace lumeris::corvane::testkit {

Result<cue::Value> Lineages::Build(std::string_view source) const {
  const FileTree module{
      {"cue.mod/module.cue", R"(module: "harbour.test/ships")"},
      {"ships.cue", text::Concat("package ships\n", "import \"zephrin.internal/corvane\"\n", source)},
  };
  return context.Build(TRY(InstancesWithCorvane(module, ".")));
}

Result<std::unique_ptr<const Lineage>> Lineages::Bind(std::string_view fields, const BindOptions& options) const {
  return BindLineage(TRY(Build(text::Concat("corvane.#Lineage\n", fields))), Library, options);
}

}  // namespace lumeris::corvane::testkit
