#include "pkg/models/alert.h"

#include <cmath>

#include "base/testkit/expect.h"

namespace lumeris::models {
namespace {

Alert WithSettings(std::string_view settings) {
  return {.Name = "a", .Settings = MUST(simplejson::NewJson(settings))};
}

TEST(Alert, ContainsUpdatesComparesTextsAndSettings) {
  const Alert stored = WithSettings(R"({"a": 1, "b": 2})");
  EXPECT_TRUE(stored.ContainsUpdates(WithSettings(R"({"a": 1, "b": 3})")));
  EXPECT_FALSE(stored.ContainsUpdates(WithSettings(R"({"b":2,"a":1})")));
  EXPECT_FALSE(stored.ContainsUpdates({.Name = "a", .State = AlertStatePaused}));
  EXPECT_TRUE(stored.ContainsUpdates({.Name = "a", .Message = "new"}));

  Alert renamed = WithSettings(R"({"a": 1, "b": 2})");
  renamed.Name = "b";
  EXPECT_TRUE(stored.ContainsUpdates(renamed));
  renamed.Settings.Set("a", NAN);
  EXPECT_FALSE(stored.ContainsUpdates(renamed));
}

TEST(Alert, TagsComeFromTheSettings) {
  EXPECT_THAT(WithSettings(R"({"alertRuleTags": {"n": 1, "team": "ops"}})").GetTagsFromSettings(),
              testing::UnorderedElementsAre(tag::Tag{.Key = "n"}, tag::Tag{.Key = "team", .Value = "ops"}));
  EXPECT_THAT(WithSettings(R"({"alertRuleTags": ["ops"]})").GetTagsFromSettings(), testing::IsEmpty());
  EXPECT_THAT(Alert().GetTagsFromSettings(), testing::IsEmpty());
}

TEST(Alert, EachOptionHasItsOwnValues) {
  EXPECT_TRUE(NoDataOption("no_data").IsValid());
  EXPECT_FALSE(ExecutionErrorOption("no_data").IsValid());
  EXPECT_TRUE(ExecutionErrorOption("keep_state").IsValid());
  EXPECT_FALSE(ExecutionErrorKeepState.ToAlertState().IsValid());
  EXPECT_EQ(NoDataSetNoData.ToAlertState(), AlertStateNoData);
}

}  // namespace
}  // namespace lumeris::models
