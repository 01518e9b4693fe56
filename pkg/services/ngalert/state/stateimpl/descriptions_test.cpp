#include "pkg/services/ngalert/state/stateimpl/descriptions.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "base/url/url.h"

namespace lumeris::ngalert::state {
namespace {

TEST(DescriptionsTest, ManySeriesDontAddUpToGigabytes) {
  models::AlertRule rule;
  rule.Annotations = {{"long", R"({{ $x := printf "%9999d" 1 }})" + text::Repeat("{{ $x }}", 100)}};
  const PreparedRule prepared(std::make_shared<const models::AlertRule>(rule), {});
  prom::Registry metrics;
  const TemplateEnvironment environment({}, metrics);
  const log::Logger logger = log::New("ngalert");
  const Context ctx;
  Descriptions descriptions(ctx, prepared, environment, logger);
  size_t expanded = 0;
  size_t count = 0;
  for (; count < 100; ++count) {
    expanded += descriptions.Describe({}).Annotations.at("long").size() > 500'000 ? 1 : 0;
  }
  EXPECT_EQ(expanded, 67);
  EXPECT_EQ(environment.Expansions.Value(), count);
  EXPECT_EQ(environment.Failures.Value(), count - expanded);
}

TEST(DescriptionsTest, LabelsLoseTheLineBreaksAroundTheirText) {
  const models::LabelMap texts{{"broken", "{{ $labels.x\n"},
                               {"lines", "{{ if true }}\na\nb\n{{ end }}"},
                               {"severity", "{{ if true }}\r\n  critical\r\n{{ end }}"},
                               {"team", "ops "}};
  models::AlertRule rule;
  rule.Labels = texts;
  rule.Annotations = texts;
  const PreparedRule prepared(std::make_shared<const models::AlertRule>(rule), {});
  prom::Registry metrics;
  const TemplateEnvironment environment({}, metrics);
  const log::Logger logger = log::New("ngalert");
  const Context ctx;
  const Description described = Descriptions(ctx, prepared, environment, logger).Describe({.Instance = {{"of", "\n"}}});
  EXPECT_EQ(
      described.Labels,
      data::Labels(
          {{"broken", "{{ $labels.x\n"}, {"lines", "a\nb"}, {"of", "\n"}, {"severity", "critical"}, {"team", "ops "}}));
  EXPECT_EQ(described.Annotations.at("severity"), "\r\n  critical\r\n");
}

TEST(DescriptionsTest, AnnotationsAreReadableWithoutNumbers) {
  const std::string condition = "{{ if gt $values.A.Value 90.0 }}full{{ end }}";
  const std::string otherwise = "{{ with gt $values.A.Value 90.0 }}full{{ else }}fine{{ end }}";
  const std::string unknown = "{{ humanize $values.Z.Value }}";
  models::AlertRule rule;
  rule.Condition = "C";
  rule.Data = {{.RefID = "A"}, {.RefID = "B"}, {.RefID = "C"}};
  rule.Labels = {{"level", "{{ humanize $values.A.Value }}"}};
  rule.Annotations = {{"classic", "{{ humanize $values.C0.Value }} % and {{ humanize $values.C1.Value }} % used"},
                      {"condition", condition},
                      {"otherwise", otherwise},
                      {"summary", "{{ $labels.host }}: {{ humanize $values.A.Value }} % of {{ $values.B }} GB used"},
                      {"unknown", unknown},
                      {"with", "used{{ with $values.A }}: {{ humanize .Value }}{{ end }}"}};
  const PreparedRule prepared(std::make_shared<const models::AlertRule>(rule), {});
  prom::Registry metrics;
  const TemplateEnvironment environment({}, metrics);
  const log::Logger logger = log::New("ngalert");
  const Context ctx;
  const Description described =
      Descriptions(ctx, prepared, environment, logger).Describe({.Values = {{"B", {.Value = 8}}}});
  EXPECT_EQ(described.Annotations, models::LabelMap({{"classic", "? % and ? % used"},
                                                     {"condition", condition},
                                                     {"otherwise", otherwise},
                                                     {"summary", "?: ? % of 8 GB used"},
                                                     {"unknown", unknown},
                                                     {"with", "used"}}));
  EXPECT_EQ(described.Labels.Get("level"), rule.Labels.at("level"));
  EXPECT_EQ(environment.Failures.Value(), 6);  // The log tells why there is no number.
}

TEST(DescriptionsTest, AllTextsAreUtf8AndHaveNames) {
  models::AlertRule rule;
  rule.Labels = {{"", "{{ $labels.id }}"}, {"city", "{{ slice `Köln` 0 2 }}"}};
  rule.Annotations = {{"", "all"}, {"summary", "{{ $labels.id }}"}};
  prom::Registry metrics;
  const TemplateEnvironment environment({}, metrics);
  const log::Logger logger = log::New("ngalert");
  const Context ctx;
  const auto describe = [&](const eval::Result& result) {
    const PreparedRule prepared(std::make_shared<const models::AlertRule>(rule), {});
    return Descriptions(ctx, prepared, environment, logger).Describe(result);
  };
  const Description described = describe({.Instance = {{"id", "M\xfc"}, {"\xff", "ü"}}});
  EXPECT_EQ(described.Labels,
            data::Labels({{"_", "M\uFFFD"}, {"city", "K\uFFFD"}, {"id", "M\uFFFD"}, {"\uFFFD", "ü"}}));
  EXPECT_EQ(described.Annotations, models::LabelMap({{"_", "all"}, {"summary", "M\uFFFD"}}));
  rule.Labels.clear();
  EXPECT_EQ(describe({.Instance = {{"", "1"}}}).Labels, data::Labels({{"_", "1"}}));
}

}  // namespace
}  // namespace lumeris::ngalert::state
