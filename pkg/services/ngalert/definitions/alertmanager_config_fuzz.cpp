#include <cstdlib>

#include "base/json/json.h"
#include "base/yaml/yaml.h"
#include "pkg/services/ngalert/definitions/alertmanager_config.h"

namespace lumeris::ngalert::definitions {
namespace {

/// What was read can be written, and reads back the same, as a stored document must. Its YAML form is a document too.
void Exercise(std::string_view text) {
  PostableUserConfig config;
  if (!json::Unmarshal(text, config)) {
    return;
  }
  const std::string written = MUST(json::Marshal(config));
  PostableUserConfig again;
  MUST(json::Unmarshal(written, again));
  if (MUST(json::Marshal(again)) != written) {
    std::abort();
  }
  GettableUserConfig external;
  if (yaml::Unmarshal(MUST(yaml::Marshal(config)), external)) {
    MUST(json::Marshal(external));
  }
}

}  // namespace
}  // namespace lumeris::ngalert::definitions

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::ngalert::definitions::Exercise({reinterpret_cast<const char*>(data), size});
  return 0;
}
