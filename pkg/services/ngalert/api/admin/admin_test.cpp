/*
 * Drives the admin routes as an administrator, in one story whose steps build on each other:
 * nothing stored, a first save, refused bodies, a data source that makes "external" possible, and
 * deletion. The status is read again in between, because it shows the stored choice or the
 * fallback without one.
 */
#include "pkg/services/ngalert/api/admin/admin.h"

#include "base/text/strings.h"
#include "pkg/server/testkit/console.h"

namespace lumeris::ngalert::api {
namespace {

using lumeris::testkit::Answered;
using lumeris::testkit::Caller;
using lumeris::testkit::ConsoleTest;
using lumeris::testkit::Says;

const std::string Status = "/api/v1/ngalert";
const std::string Config = "/api/v1/ngalert/admin_config";

class AdminConfigurationAPITest : public ConsoleTest {
 protected:
  AdminConfigurationAPITest() : ConsoleTest("[rbac]\nenabled = false\n") {}

  Caller admin = console.As(console.Admin());
};
ON_ALL_DATABASES(AdminConfigurationAPITest);

TEST_P(AdminConfigurationAPITest, KeepsTheChoiceOfAlertManagers) {
  // With nothing stored the status falls back to "internal", while the configuration itself is a
  // 404.
  EXPECT_EQ(admin.Get(Status).Body, R"({"alertmanagersChoice":"internal"})");
  EXPECT_THAT(admin.Get(Config), Says(404, "no admin configuration available"));
  // The body names no choice, and the two reads below give "all", the default of a stored
  // configuration.
  EXPECT_THAT(admin.Post(Config, R"({"alertmanagers":["http://a.example"]})"),
              Says(201, "admin configuration updated"));
  EXPECT_EQ(admin.Get(Config).Body, R"({"alertmanagers":["http://a.example"],"alertmanagersChoice":"all"})");
  EXPECT_EQ(admin.Get(Status).Body, R"({"alertmanagersChoice":"all"})");
  EXPECT_EQ(admin.Get(Status + "/alertmanagers").Body,
            R"({"data":{"activeAlertManagers":[],"droppedAlertManagers":[]},"status":"success"})");

  // The bodies stop at different checks of PostConfiguration: binding, the name of the choice,
  // validation, and the need for a receiver.
  const std::pair<std::string_view, std::string_view> refused[] = {
      {R"([])", "bad request data"},
      {R"({"alertmanagersChoice":"Internal"})", "Invalid alertmanager choice specified"},
      {R"({"alertmanagers":["http://u:p@%zz"]})",
       R"(failed to validate admin configuration: parse "http://xxxxx@%zz": invalid URL)"},
      {R"({"alertmanagersChoice":"external"})",
       "At least one Alertmanager must be provided or configured as a datasource that handles alerts to choose this "
       "option"},
  };
  for (const auto& [body, message] : refused) {
    EXPECT_THAT(admin.Post(Config, std::string(body)), Says(400, message));
  }
  EXPECT_EQ(admin.Get(Status).Body, R"({"alertmanagersChoice":"all"})");

  EXPECT_THAT(
      admin.Post("/api/datasources", R"({"name":"am","type":"alertmanager","access":"proxy",)"
                                     R"("url":"http://localhost","jsonData":{"handleZephrinManagedAlerts":true}})"),
      Answered(200));
  // The same body was refused above; now the data source makes up for the empty list.
  EXPECT_THAT(admin.Post(Config, R"({"alertmanagersChoice":"external"})"), Answered(201));
  EXPECT_EQ(admin.Get(Config).Body, R"({"alertmanagers":[],"alertmanagersChoice":"external"})");
  EXPECT_THAT(admin.Delete(Config), Says(200, "admin configuration deleted"));
  // Deleting what is already gone is no error.
  EXPECT_THAT(admin.Delete(Config), Answered(200));
  EXPECT_EQ(admin.Get(Status).Body, R"({"alertmanagersChoice":"internal"})");
}

}  // namespace
}  // namespace lumeris::ngalert::api
