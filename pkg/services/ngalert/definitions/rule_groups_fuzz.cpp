#include <cstdlib>

#include "base/json/json.h"
#include "pkg/services/ngalert/definitions/rule_groups.h"

namespace lumeris::ngalert::definitions {
namespace {

/// What was read can be written, and reads back the same.
void Exercise(std::string_view text) {
  PostableRuleGroupConfig group;
  if (!json::Unmarshal(text, group)) {
    return;
  }
  const std::string written = MUST(json::Marshal(group));
  if (MUST(json::Marshal(MUST(json::Unmarshal<PostableRuleGroupConfig>(written)))) != written) {
    std::abort();
  }
}

}  // namespace
}  // namespace lumeris::ngalert::definitions

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::ngalert::definitions::Exercise({reinterpret_cast<const char*>(data), size});
  return 0;
}
