/*
 * Feeds arbitrary bytes to the store of silences in two ways: as the JSON that a user posts, and
 * as the binary stream that a peer sends. Refused input ends the attempt quietly. What is accepted
 * must pass the later steps, or the process aborts, which the fuzzer reports.
 */
#include <cstdlib>

#include "alertmanager/api/v2/conversions.h"
#include "alertmanager/api/v2/models/models.h"
#include "alertmanager/silence/silences.h"
#include "base/json/json.h"
#include "base/prom/registry.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/manual_clock.h"

namespace lumeris::alertmanager::silence {
namespace {

// `Store` comes last: it is built from the other fields and must go before them.
struct Instance {
  testkit::ManualClock Clock;
  testkit::CapturedLog Log;
  prom::Registry Registry;
  std::unique_ptr<Silences> Store = MUST(Silences::New({.Retention = 1h}, Log, Registry, Clock));
};

/// A silence that was accepted can be asked about, and reaches other instances as it is.
void ExercisePosted(std::string_view text) {
  const auto posted = json::Unmarshal<models::PostableSilence>(text);
  if (!posted || !posted->Validate()) {
    return;
  }
  Instance here;
  Instance there;
  // Runs inside `Set`, under the lock of `here`. It may merge, because `there` has a lock of its
  // own.
  here.Store->SetBroadcast([&](const std::string& change) { MUST(there.Store->Merge(change)); });
  if (!here.Store->Set(v2::PostableSilenceToProto(*posted)).Ok()) {
    return;
  }
  const types::LabelSet labels{{"alertname", "a"}};
  there.Store->Query({.Matches = &labels});
  // An error in this log means that a matcher passed validation and yet could not be built on the
  // other instance.
  for (const std::string& line : there.Log.Lines()) {
    if (line.starts_with("error")) {
      std::abort();
    }
  }
  if (MUST(here.Store->MarshalBinary()) != MUST(there.Store->MarshalBinary())) {
    std::abort();
  }
}

/// Whatever comes from a peer can be asked about, ended, and sent on.
void ExerciseStream(std::string_view bytes) {
  Instance instance;
  if (!instance.Store->Merge(bytes)) {
    return;
  }
  const types::LabelSet labels{{"alertname", "a"}};
  instance.Store->Query({.Matches = &labels});
  for (const Silences::SilencePtr& silence : instance.Store->Query({}).Silences) {
    instance.Store->Expire(silence->Id).Ignore();
  }
  MUST(instance.Store->MarshalBinary());
}

}  // namespace
}  // namespace lumeris::alertmanager::silence

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view input{reinterpret_cast<const char*>(data), size};
  lumeris::alertmanager::silence::ExercisePosted(input);
  lumeris::alertmanager::silence::ExerciseStream(input);
  return 0;
}
