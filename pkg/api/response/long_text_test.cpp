/*
 * Posts a text that is one character too long for its column to several endpoints, on each
 * database that the suite runs with. Where the database refuses the text, the caller must get a
 * 400 that gives the reason, and the server must still log the failure. SQLite stores the text, so
 * there the requests succeed and nothing is logged.
 */
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/console.h"

namespace lumeris::response {
namespace {

using lumeris::testkit::Answered;
using lumeris::testkit::Says;

class LongTextTest : public lumeris::testkit::ConsoleTest {};
ON_ALL_DATABASES(LongTextTest);

TEST_P(LongTextTest, IsTheFaultOfWhoeverSendsIt) {
  const struct {
    std::string_view Path;
    std::string_view Body;  ///< "%s" is the text.
    std::string_view Column;
    int Length;
  } cases[] = {
      {"/api/teams", R"({"name":"%s"})", "name", 190},
      {"/api/orgs", R"({"name":"%s"})", "name", 190},
      {"/api/playlists", R"({"name":"%s","interval":"5m","items":[]})", "name", 255},
      {"/api/auth/keys", R"({"name":"%s","role":"Viewer"})", "name", 190},
      {"/api/admin/users", R"({"login":"%s","email":"a","password":"secret"})", "login", 190},
      {"/api/snapshots/", R"({"name":"%s","dashboard":{}})", "name", 255},
      {"/api/datasources", R"({"name":"a","type":"testdata","access":"proxy","user":"%s"})", "user", 255},
  };
  lumeris::testkit::Caller admin = console.As(console.Admin());
  const lumeris::testkit::LogCapture log;
  for (const auto& [path, body, column, length] : cases) {
    SCOPED_TRACE(path);
    // For "/api/teams" this is 191 letters against a limit of 190, the shortest text that doesn't
    // fit.
    const auto answer = admin.Post(path, text::ReplaceAll(body, "%s", std::string(length + 1, 'x')));
    // SQLite doesn't enforce the declared length of a column.
    if (GetParam() == "sqlite3") {
      EXPECT_THAT(answer, Answered(200));
    } else if (GetParam() == "mysql") {
      EXPECT_THAT(answer, Says(400, text::Concat(column, " too long")));
    } else {
      // This database's error names the type and not the column, so the answer can tell the limit
      // but not the field.
      EXPECT_THAT(answer, Says(400, text::Format("text too long, max %d characters", length)));
    }
  }
  // The failure is logged all the same, since the long text may be the server's own.
  const std::string_view failure = GetParam() == "mysql" ? "Data too long for column " : "value too long for type ";
  // One line is expected for each case, so a failure logged twice would show up here as well.
  EXPECT_EQ(log.CountLinesWith(failure), GetParam() == "sqlite3" ? 0 : std::ssize(cases));
}

}  // namespace
}  // namespace lumeris::response
