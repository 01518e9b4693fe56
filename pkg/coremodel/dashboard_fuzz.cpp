/*
 * Feeds arbitrary bytes to the dashboard schema and, for each document it accepts, checks that the
 * document is still accepted once its defaults have been stripped.
 */
#include <cstdint>

#include "base/json/json.h"
#include "corvane/instance.h"
#include "pkg/coremodel/cue_context.h"
#include "pkg/coremodel/registry.h"

// A dashboard that fits its schema has to fit it without the schema's defaults too.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const corvane::Schema& schema = coremodel::NewBase().Dashboard().CurrentSchema();
  const auto validate = [&](std::string_view document) -> Result<corvane::Instance> {
    return schema.Validate(TRY(coremodel::JSONtoCUE("dashboard.json", document)));
  };
  const Result<corvane::Instance> instance = validate({reinterpret_cast<const char*>(data), size});
  // Refused input is no finding; most random bytes end here.
  if (instance.Ok()) {
    instance->Hydrate();
    // Goes back through JSON text, so the second check takes the same way as the first; MUST turns
    // a refusal into a failure of the run.
    MUST(validate(MUST(json::Marshal(MUST(instance->Dehydrate().UnwrapCUE().ToJSON())))));
  }
  return 0;
}
