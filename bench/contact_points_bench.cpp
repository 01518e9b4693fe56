// 20 provisioned contact points that have no secrets, on SQLite. To list them should take at most a fifth of the time
// in which one secret is decrypted, and to apply their files again at most 15 times that.

#include <cstdio>

#include "base/text/strings.h"
#include "bench/lib/timing.h"
#include "pkg/infra/log/output.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/alerting.h"
#include "pkg/services/ngalert/definitions/provisioning.h"
#include "pkg/services/ngalert/provisioning/contact_points.h"
#include "pkg/services/secrets/secrets.h"

namespace lumeris {
namespace {

// Stores the contact points once and then times three things in each round: decrypting one secret,
// listing the points and updating them all with unchanged values. The decryption is the unit for
// the other two, which makes the printed ratios less dependent on the machine. The best round of
// each counts.
constexpr int ContactPoints = 20;
constexpr int Rounds = 20;

void Run() {
  const testkit::Console console({.RealTime = true});
  log::SetOutputs({});
  const ngalert::provisioning::ContactPointService& service = *console.Services().Alerting->ContactPoints;
  std::vector<ngalert::definitions::EmbeddedContactPoint> contactPoints;
  for (int number = 0; number < ContactPoints; ++number) {
    const std::string name = text::Format("hook %d", number);
    // The fixed UID lets the later updates name the same contact point. The copy kept here is also
    // what gets applied again.
    contactPoints.push_back({.UID = name,
                             .Name = name,
                             .Type = "webhook",
                             .Settings = simplejson::Json(json::Value::Object({{"url", "http://example.org"}}))});
    MUST(service.CreateContactPoint({}, 1, contactPoints.back(), ngalert::models::ProvenanceFile));
  }
  secrets::Service& secrets = *console.Services().Secrets;
  // Encrypted once outside the rounds, which only measure the way back.
  const std::string secret = MUST(secrets.Encrypt({}, "sesame", secrets::RootScope));

  Timing list;
  Timing apply;
  Timing decrypt;
  for (int round = 0; round < Rounds; ++round) {
    decrypt.Run([&] { return MUST(secrets.Decrypt({}, secret)); });
    list.Run([&] { return MUST(service.GetContactPoints({}, 1)); });
    // One sample covers all 20 updates, with the provenance the points were created with.
    apply.Run([&] {
      for (const ngalert::definitions::EmbeddedContactPoint& contactPoint : contactPoints) {
        MUST(service.UpdateContactPoint({}, 1, contactPoint, ngalert::models::ProvenanceFile));
      }
    });
  }
  // With 2 ms for a decryption, a list of 0.3 ms gives 0.15 and an apply of 24 ms gives 12.0.
  std::printf("20 contact points: list %.2f ms, apply %.1f ms; decrypt a secret %.2f ms; ratios %.2f and %.1f\n",
              list.Best, apply.Best, decrypt.Best, list.Best / decrypt.Best, apply.Best / decrypt.Best);
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::Run();
}
