#include <cstdlib>

#include "alertmanager/config/config.h"
#include "base/json/json.h"
#include "base/yaml/yaml.h"

namespace lumeris::alertmanager::config {
namespace {

std::optional<std::string> Rewritten(std::string_view text) {
  Config config;
  if (!yaml::Unmarshal(text, config)) {
    return std::nullopt;
  }
  MUST(json::Marshal(config));
  return MUST(yaml::Marshal(config));
}

/// Whatever was read can be written. What was empty is left out then, and has its default from the next reading on.
void Exercise(std::string_view text) {
  const std::optional<std::string> written = Rewritten(text);
  const std::optional<std::string> complete = written ? Rewritten(*written) : std::nullopt;
  if (complete && Rewritten(*complete) != complete) {
    std::abort();
  }
}

}  // namespace
}  // namespace lumeris::alertmanager::config

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::alertmanager::config::Exercise({reinterpret_cast<const char*>(data), size});
  return 0;
}
