/*
 * Increments the counters on a fresh registry and checks all that it then gathers, names and
 * labels included.
 */
#include "alertmanager/api/metrics/alerts.h"

#include "base/testkit/expect.h"

namespace lumeris::alertmanager::metrics {
namespace {

TEST(Alerts, AreCountedByStatus) {
  prom::Registry registry;
  const Alerts alerts("v2", registry);
  alerts.Resolved.Inc();
  alerts.Invalid.Add(2);
  std::map<std::string, double> samples;
  for (const prom::Family& family : registry.Gather()) {
    for (const prom::Series& series : family.Series) {
      // Name and printed label map are joined without a separator, hence "totalmap[" in the
      // expected keys.
      samples[text::Format("%s%v", family.Name, series.Labels)] = series.Value;
    }
  }
  // The firing series was not incremented, yet must be present with 0.
  EXPECT_EQ(samples, (std::map<std::string, double>{
                         {"alertmanager_alerts_invalid_totalmap[version:v2]", 2},
                         {"alertmanager_alerts_received_totalmap[status:firing version:v2]", 0},
                         {"alertmanager_alerts_received_totalmap[status:resolved version:v2]", 1},
                     }));
}

}  // namespace
}  // namespace lumeris::alertmanager::metrics
