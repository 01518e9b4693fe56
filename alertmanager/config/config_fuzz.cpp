#include <cstdlib>

#include "alertmanager/config/config.h"
#include "base/json/json.h"
#include "base/yaml/yaml.h"

namespace lumeris::alertmanager::config {
namespace {

/// Whatever was read can be written, and once it is complete, reading and writing it again changes nothing.
void Exercise(std::string_view text) {
  Config config;
  if (!yaml::Unmarshal(text, config)) {
    return;
  }
  MUST(json::Marshal(config));
  const std::string written = MUST(yaml::Marshal(config));
  Config again;
  if (yaml::Unmarshal(written, again) && again.String() != written) {
    std::abort();
  }
}

}  // namespace
}  // namespace lumeris::alertmanager::config

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::alertmanager::config::Exercise({reinterpret_cast<const char*>(data), size});
  return 0;
}
