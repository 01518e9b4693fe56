/*
 * Treats input bytes that parse as JSON as a dashboard and extracts its alerts. The result is
 * ignored: what counts is that nothing crashes.
 */
#include "pkg/models/dashboard.h"
#include "pkg/services/alerting/testkit/extraction.h"
#include "pkg/services/user/signed_in_user.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;  // NOLINT(google-build-using-namespace): short.
  // Built once, then shared by all inputs.
  static alerting::testkit::Extraction extraction;
  if (const auto model = simplejson::NewJson({reinterpret_cast<const char*>(data), size})) {
    extraction.Extractor.GetAlerts({}, {user::SignedInUser(), {.Id = 1, .Data = *model}, 1}).Ignore();
  }
  return 0;
}
