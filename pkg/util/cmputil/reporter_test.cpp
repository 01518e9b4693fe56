/*
 * Compares small records through the reporter and checks the paths, texts and directions of the
 * differences. `Differences` leaves out `Version`, and each test changes copies of `Stored`.
 */
#include "pkg/util/cmputil/reporter.h"

#include <gmock/gmock.h>

#include <map>
#include <optional>

namespace lumeris::cmputil {
namespace {

using testing::ElementsAre;

struct Query {
  std::string Model;
};
DESCRIBE(Query, FIELD(Model));

struct Rule {
  std::string Title;
  std::vector<Query> Data;
  std::map<std::string, std::string> Labels;
  // Its name begins with that of `Labels`, to show that a search by field does not match on a mere
  // prefix.
  std::map<std::string, std::string> LabelsExtra;
  std::shared_ptr<std::vector<int64_t>> Hours;
  int64_t Version = 0;
};
// The expected report lists its differences in the order of these fields.
DESCRIBE(Rule, FIELD(Title), FIELD(Data), FIELD(Labels), FIELD(LabelsExtra), FIELD(Hours), FIELD(Version));

DiffReport Differences(const Rule& left, const Rule& right) {
  DiffReporter reporter;
  records::Equal(left, right, {&records::FieldOf<Rule>("Version")}, &reporter);
  return reporter.Diffs;
}

const Rule Stored{.Title = "cpu", .Data = {{"a"}, {"b"}}, .Labels = {{"severity", "low"}}, .Version = 1};

TEST(DiffReporterTest, SaysWhatChangedAndWhere) {
  Rule posted = Stored;
  posted.Version = 2;
  // Only the version differs, and that field is excluded from the comparison.
  EXPECT_EQ(Differences(Stored, posted).String(), "");

  posted.Title = "memory";
  posted.Data[0].Model = "c";
  posted.Labels["team"] = "x";
  posted.LabelsExtra["team"] = "y";
  const DiffReport report = Differences(Stored, posted);
  EXPECT_EQ(report.String(),
            "Title:\n\t-: cpu\n\t+: memory\n\n"
            "Data[0].Model:\n\t-: a\n\t+: c\n\n"
            "Labels[team]:\n\t-: <none>\n\t+: x\n\n"
            "LabelsExtra[team]:\n\t-: <none>\n\t+: y\n\n");
  EXPECT_THAT(report.GetDiffsForField("Labels").Paths(), ElementsAre("Labels[team]"));
  EXPECT_THAT(report.GetDiffsForField("Labels[team]").Paths(), ElementsAre("Labels[team]"));
}

TEST(DiffReporterTest, TellsAdditionsFromDeletions) {
  Rule label = Stored;
  label.Labels["team"] = "x";
  Rule query = Stored;
  query.Data.push_back({"c"});
  Rule hours = Stored;
  // Three entries with the value 1. In `Stored` the pointer is null, so this is a list that goes
  // from absent to filled.
  hours.Hours = std::make_shared<std::vector<int64_t>>(3, 1);
  // Each of these has one thing more than `Stored`, so swapping the sides must turn the one
  // addition into one deletion.
  for (const Rule& larger : {label, query, hours}) {
    const DiffReport added = Differences(Stored, larger);
    ASSERT_EQ(added.size(), 1);
    EXPECT_TRUE(added[0].IsAddOperation() && !added[0].IsDeleteOperation()) << added[0].String();
    const DiffReport removed = Differences(larger, Stored);
    ASSERT_EQ(removed.size(), 1);
    EXPECT_TRUE(removed[0].IsDeleteOperation() && !removed[0].IsAddOperation()) << removed[0].String();
  }

  // A replaced text is on both sides and has no size, so it is neither.
  Rule changed = Stored;
  changed.Title = "memory";
  const DiffReport report = Differences(Stored, changed);
  ASSERT_EQ(report.size(), 1);
  EXPECT_FALSE(report[0].IsAddOperation() || report[0].IsDeleteOperation());
}

}  // namespace
}  // namespace lumeris::cmputil
