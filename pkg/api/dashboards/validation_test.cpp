/*
 * Posts models to a console with the schema check switched on and then to one without it, showing
 * that the toggle and the model's schema version together decide whether a bad model is refused.
 */
#include "base/json/json.h"
#include "base/os/file.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/console.h"

namespace lumeris::api {
namespace {

using lumeris::testkit::Answered;
using testing::HasSubstr;

std::string Saving(const json::Value& model) {
  return MUST(json::Marshal(json::Value::Object({{"dashboard", model}})));
}

TEST(DashboardValidationTest, OnlyWhatFitsTheSchemaIsSaved) {
  lumeris::testkit::Console console("[feature_toggles]\nenable = validateDashboardsOnSave");
  lumeris::testkit::Caller admin = console.As(console.Admin());
  EXPECT_THAT(admin.Post("/api/library-elements", R"({"uid":"l","name":"Shared","kind":1,"model":{"type":"text"}})"),
              Answered(200));
  json::Value whole = MUST(json::Parse(MUST(os::ReadFile("pkg/coremodel/testdata/dashboard.json"))));
  // With a null id the save creates a dashboard instead of looking for an existing one to change.
  whole.Set("id", nullptr);
  EXPECT_THAT(admin.Post("/api/dashboards/db", Saving(whole)), Answered(200));

  // The model states no schemaVersion, so it isn't taken for an old one and its style is checked.
  const testkit::Answer refused = admin.Post("/api/dashboards/db", R"({"dashboard":{"title":"a","style":"blue"}})");
  EXPECT_THAT(refused, Answered(400, R"({"message":"invalid dashboard json"})"));
  EXPECT_THAT(refused.Json()["error"].String(), HasSubstr("<dashboard@v0.0>.style: validation failed"));
  EXPECT_THAT(admin.Post("/api/dashboards/db", R"({"dashboard":{"title":"a","style":"blue","schemaVersion":35}})"),
              Answered(200))
      << "It is older than the schema.";
}

TEST(DashboardValidationTest, NothingIsCheckedUnlessAskedFor) {
  lumeris::testkit::Console console;
  // This is the very model that the test above sees refused.
  EXPECT_THAT(console.As(console.Admin()).Post("/api/dashboards/db", R"({"dashboard":{"title":"a","style":"blue"}})"),
              Answered(200));
}

}  // namespace
}  // namespace lumeris::api
