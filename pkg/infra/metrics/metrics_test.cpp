/*
 * Checks the catalogue through the text that a scraper would read, and the metricutil helpers
 * directly. Each catalogue test fills a registry of its own and searches the exposed text for
 * expected lines. The helper tests cover how label names are sanitized and how many series a
 * counter starts with.
 */
#include "pkg/infra/metrics/metrics.h"

#include "base/prom/exposition.h"
#include "base/testkit/expect.h"
#include "pkg/infra/metrics/metricutil/metricutil.h"

namespace lumeris::metrics {
namespace {

using testing::HasSubstr;
using testing::Not;

TEST(Catalogue, TheFirstScrapeSeesZeros) {
  prom::Registry registry;
  Catalogue catalogue(registry);
  catalogue.SetEnvironmentInformation({});

  const std::string exposed = prom::Expose(registry.Gather());
  // The leading newline pins the start of each name, so the last two lines also prove that no
  // namespace comes before them.
  for (const char* line : {
           "\nardentix_lumeris_tessaly_proxy_response_status_total{code=\"unknown\"} 0\n",
           "\nardentix_lumeris_tessaly_api_login_post_total 0\n",
           "\nardentix_lumeris_tessaly_api_dashboard_get_milliseconds{quantile=\"0.99\"} NaN\n",
           "\naccess_evaluation_duration_bucket{le=\"2.62144\"} 0\n",
           "\ndeprecated_flags_inuse_total 0\n",
       }) {
    EXPECT_THAT(exposed, HasSubstr(line));
  }
  // No information metric shows: the build was not set, the environment had no labels, and the
  // plugin gauge has no series yet.
  EXPECT_THAT(exposed, Not(HasSubstr("_info")));
}

TEST(Catalogue, InformationAndFrontendTimings) {
  prom::Registry registry;
  Catalogue catalogue(registry);
  catalogue.SetBuildInformation("1.2.3", "abc", "main", 1700000000);
  catalogue.SetEnvironmentInformation({{"site", "north"}});
  catalogue.SetPluginBuildInformation("clock", "panel", "2.0", "valid");
  (*catalogue.FrontendRecorder("frontend_boot_css_time_seconds"))({.Value = 0.2});
  EXPECT_EQ(catalogue.FrontendRecorder("other"), nullptr);

  const std::string exposed = prom::Expose(registry.Gather());
  // Labels are exposed in alphabetical order, so starting at `revision` leaves out `goversion`,
  // whose value depends on the compiler.
  for (const char* line : {
           "revision=\"abc\",version=\"1.2.3\"} 1.7e+09\n",
           "_environment_info{site=\"north\"} 1\n",
           "_plugin_build_info{plugin_id=\"clock\",plugin_type=\"panel\",signature_status=\"valid\",version=\"2.0\"} "
           "1\n",
           "_frontend_boot_css_time_seconds_bucket{le=\"0.25\"} 1\n",
       }) {
    EXPECT_THAT(exposed, HasSubstr(line));
  }
}

TEST(MetricUtil, SanitizeLabelName) {
  // A digit is dropped only as the very first byte, so `9lives` loses its 9 while `-1x` keeps its
  // 1. Both bytes of `é` go.
  const std::pair<const char*, const char*> cases[] = {{"my data source", "my_data_source"},
                                                       {"9lives", "lives"},
                                                       {"-1x", "1x"},
                                                       {"data.source(1)", "datasource1"},
                                                       {"école", "cole"}};
  for (const auto& [name, sanitized] : cases) {
    EXPECT_EQ(MUST(metricutil::SanitizeLabelName(name)), sanitized);
  }
  EXPECT_FAILS(metricutil::SanitizeLabelName(""), "label name cannot be empty");
  EXPECT_FAILS(metricutil::SanitizeLabelName("***"), "label name only contains invalid chars: \"***\"");
}

TEST(MetricUtil, EveryCombinationStartsAtZero) {
  const auto seriesOf = [](const std::map<std::string, std::vector<std::string>>& values) {
    std::vector<prom::Family> families;
    metricutil::NewCounterVecStartingAtZero({.Name = "calls"}, {"a", "b"}, values)->Collect(families);
    return families.at(0).Series.size();
  };
  // Two values of `a` times three of `b` make six series; an empty or absent list for `b` leaves
  // no combination to create.
  EXPECT_EQ(seriesOf({{"a", {"1", "2"}}, {"b", {"x", "y", "z"}}}), 6);
  EXPECT_EQ(seriesOf({{"a", {"1", "2"}}, {"b", {}}}), 0);
  EXPECT_EQ(seriesOf({{"a", {"1", "2"}}}), 0);
}

}  // namespace
}  // namespace lumeris::metrics
