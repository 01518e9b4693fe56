/*
 * Feeds both error mappers a table of errors and checks status, body and whether the answer keeps
 * the error. Some errors are wrapped first, to show that they are recognised all the same. The
 * mappers are called directly, with a small plug-in store in place of a real one.
 */
#include "pkg/api/apierrors/apierrors.h"

#include "base/testkit/expect.h"
#include "pkg/plugins/store.h"
#include "pkg/services/alerting/validation_error.h"
#include "pkg/services/dashboards/errors.h"

namespace lumeris::apierrors {
namespace {

using namespace dashboards;

// Knows the id `clock` and returns null for others, so that both the plug-in's name and the
// fallback to its id can be tested.
class OnePlugin final : public plugins::Store {
 public:
  plugins::PluginPtr Plugin(const Context&, std::string_view id) const override {
    plugins::PluginDTO clock;
    clock.Name = "Clock app";
    return id == "clock" ? std::make_shared<const plugins::PluginDTO>(clock) : nullptr;
  }
  std::vector<plugins::PluginPtr> Plugins(const Context&, const std::vector<plugins::Type>&) const override {
    return {};
  }
};

// The body is only the beginning of the expected one, so a case may stop before parts that vary.
// IsLogged tells whether the answer holds on to the error.
struct Case {
  // Qualified because the member takes the name of its type.
  lumeris::Error Error;
  int Status;
  std::string Body;
  bool IsLogged = false;
};

void ExpectAnswer(response::Response answer, const Case& expected) {
  SCOPED_TRACE(std::string(expected.Error.Text()));
  EXPECT_EQ(answer.Status(), expected.Status);
  // Outside production an error is also shown.
  EXPECT_THAT(std::string(answer.Body()), testing::StartsWith(expected.Body));
  // Reads the error from the normal form of the response, so each case has to produce one.
  EXPECT_EQ(answer.AsNormal()->Err().has_value(), expected.IsLogged);
}

// %w keeps the inner error reachable for Is and As, while the text gains a prefix that shows which
// message the mapper chose.
Error Wrapped(const Error& error) {
  return errors::Format("saving dashboard failed: %w", error);
}

TEST(DashboardErrors, HaveTheirAnswers) {
  // The prefix of Wrapped is gone from `Dashboard not found`, which has a body of its own, but
  // stays in front of `folder not found`, where the whole text is the message.
  const Case cases[] = {
      {Wrapped(ErrDashboardNotFound), 404, R"({"message":"Dashboard not found","status":"not-found"})"},
      {ErrDashboardNameExistsInFolder, 412,
       R"({"message":"A dashboard with the same name in the folder already exists","status":"name-exists"})"},
      {Wrapped(ErrDashboardUidExists), 400, R"({"message":"A dashboard with the same uid already exists"})"},
      {ErrAccessDeniedToSave, 403, R"({"error":"Access denied to save dashboard",)", true},
      {Wrapped(ErrFolderNotFound), 400, R"({"message":"saving dashboard failed: folder not found"})"},
      {ErrInvalidFolderUid, 400, R"({"message":"invalid uid for folder provided"})"},
      {Wrapped(errors::Of(alerting::ValidationError{"no query B"})), 422, R"({"error":)", true},
      {errors::Of(UpdatePluginDashboardError{"clock"}), 412,
       R"({"message":"The dashboard belongs to plugin Clock app.","status":"plugin-dashboard"})"},
      {errors::Of(UpdatePluginDashboardError{"gone"}), 412,
       R"({"message":"The dashboard belongs to plugin gone.","status":"plugin-dashboard"})"},
      {errors::New("disk full"), 500, R"({"error":"disk full","message":"Failed to save dashboard"})", true},
  };
  for (const Case& expected : cases) {
    ExpectAnswer(ToDashboardErrorResponse({}, OnePlugin(), expected.Error), expected);
  }
}

TEST(FolderErrors, HaveTheirAnswers) {
  // Some errors answer differently than above: a missing folder is 404 here and 400 there, and its
  // message loses the prefix.
  const Case cases[] = {
      {ErrDashboardNotFound, 404, R"({"error":"Dashboard not found","message":"Dashboard not found"})", true},
      {ErrEmptyFolderTitle, 400, R"({"message":"folder title cannot be empty"})"},
      {errors::Format("folder cannot be deleted: %w", ErrFolderHasAlertRules), 400,
       R"({"message":"folder cannot be deleted: folder contains alert rules"})"},
      {ErrAccessDeniedToFolder, 403, R"({"error":"access denied to folder","message":"Access denied"})", true},
      {Wrapped(ErrFolderNotFound), 404, R"({"message":"folder not found","status":"not-found"})"},
      {ErrNameExistsInGeneralFolder, 409, R"({"message":"a folder or dashboard in the general folder)"},
      {ErrFolderUidExists, 409, R"({"message":"a folder/dashboard with the same uid already exists"})"},
      {ErrFolderChangedElsewhere, 412,
       R"({"message":"the folder has been changed by someone else","status":"version-mismatch"})"},
      {ErrInvalidFolderUid, 400, R"({"message":"invalid uid for folder provided"})"},
      {errors::New("disk full"), 500, R"({"error":"disk full","message":"Folder API error"})", true},
  };
  for (const Case& expected : cases) {
    ExpectAnswer(ToFolderErrorResponse(expected.Error), expected);
  }
}

}  // namespace
}  // namespace lumeris::apierrors
