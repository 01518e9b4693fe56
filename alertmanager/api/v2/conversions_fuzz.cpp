#include <cstdlib>

#include "alertmanager/api/v2/conversions.h"
#include "alertmanager/silence/silencepb/silence.h"
#include "base/json/json.h"

namespace lumeris::alertmanager::v2 {
namespace {

/// A posted silence that passes its checks can be stored, and is shown with what was posted.
void Exercise(std::string_view text) {
  models::PostableSilence posted;
  if (!json::Unmarshal(text, posted) || !posted.Validate()) {
    return;
  }
  const silencepb::Silence stored = PostableSilenceToProto(posted);
  models::GettableSilence shown = MUST(GettableSilenceFromProto(stored, *posted.Silence.StartsAt));
  for (models::Matcher& matcher : *posted.Silence.Matchers) {
    matcher.IsEqual = matcher.IsEqual.value_or(true);
  }
  if (MUST(json::Marshal(shown.Silence)) != MUST(json::Marshal(posted.Silence))) {
    std::abort();
  }
}

}  // namespace
}  // namespace lumeris::alertmanager::v2

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::alertmanager::v2::Exercise({reinterpret_cast<const char*>(data), size});
  return 0;
}
