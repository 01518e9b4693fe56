/*
 * Drives the correlation routes through a test server, once with access control and once without.
 * The fixture creates three data sources, one of them read-only, and the tests follow a
 * correlation through its life, go through the refusals and their texts, check who may make
 * changes, and see what disappears with a data source. Some steps go straight to the database or
 * the service to reach states that the routes don't offer.
 */
#include "pkg/api/correlations/correlations.h"

#include "base/text/strings.h"
#include "pkg/bus/bus.h"
#include "pkg/events/events.h"
#include "pkg/server/testkit/both_accesses.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/correlations/correlations.h"
#include "pkg/services/sqlstore/testkit/rows.h"

namespace lumeris::api {
namespace {

using testkit::Answer;
using testkit::Answered;
using testkit::Caller;
using testkit::Says;

class CorrelationsAPITest : public testkit::BothAccessesTest {
 protected:
  CorrelationsAPITest() {
    for (const char* uid : {"logs", "traces", "fixed"}) {
      AddDataSource(admin, uid);
    }
    // The flag is set directly in the table after the source has been created through the API, and
    // the refusal tests rely on it.
    MUST(store.NewSession(ctx).Exec("UPDATE data_source SET read_only = ? WHERE uid = 'fixed'", true));
  }

  // ASSERT_THAT needs a function that returns void. When it fails it leaves this helper alone, and
  // the calling test goes on.
  static void AddDataSource(Caller& caller, std::string_view uid) {
    ASSERT_THAT(caller.Post("/api/datasources",
                            text::Format(R"({"name":"%s","uid":"%s","type":"x","access":"proxy"})", uid, uid)),
                Answered(200));
  }

  // Without a correlation this is the path of the source's whole list, with one it is the path of
  // that item: logs and abc give /api/datasources/uid/logs/correlations/abc.
  static std::string Path(std::string_view source, std::string_view correlation = "") {
    return text::Concat("/api/datasources/uid/", source, "/correlations", correlation.empty() ? "" : "/", correlation);
  }

  // Returns the new correlation's uid, or an empty string if the answer has none. Path would then
  // quietly fall back to the list, though the expectation above has already marked the test as
  // failed.
  static std::string Add(Caller& caller, std::string_view source, std::string_view target) {
    const Answer added =
        caller.Post(Path(source), text::Format(R"({"targetUID":"%s","label":"l","description":"d"})", target));
    EXPECT_THAT(added, Says(200, "Correlation created"));
    return std::string(added.Json()["result"]["uid"].AsString().value_or(""));
  }

  // The cast gives access to sessions and raw SQL. It throws if the graph holds another kind of
  // store.
  sqlstore::SQLStore& store = dynamic_cast<sqlstore::SQLStore&>(*graph.SQLStore);
  Caller admin = console.As(console.Admin());
};
WITH_AND_WITHOUT_ACCESS_CONTROL(CorrelationsAPITest);

TEST_P(CorrelationsAPITest, AreCreatedReadUpdatedAndDeleted) {
  EXPECT_EQ(admin.Get(Path("logs")).Body, "[]");
  const std::string uid = Add(admin, "logs", "traces");
  // Bodies are compared as text, so the order of the fields matters here as well as their values.
  const auto shown = [&](std::string_view label, std::string_view description) {
    return text::Format(R"({"uid":"%s","sourceUID":"logs","targetUID":"traces","label":"%s","description":"%s"})", uid,
                        label, description);
  };
  EXPECT_EQ(admin.Get(Path("logs", uid)).Body, shown("l", "d"));
  EXPECT_EQ(admin.Get(Path("logs")).Body, "[" + shown("l", "d") + "]");
  EXPECT_EQ(admin.Get("/api/datasources/correlations").Body, "[" + shown("l", "d") + "]");
  EXPECT_EQ(admin.Get(Path("traces")).Body, "[]");

  // The updates build on each other. Repeating the first shows that a change without effect still
  // succeeds. In the third, a null label keeps the stored value, which is empty by then, while an
  // empty string, as in the fourth, really clears a field.
  const std::tuple<const char*, const char*, const char*> updates[] = {
      {R"({"label":""})", "", "d"},
      {R"({"label":""})", "", "d"},
      {R"({"description":"e","label":null})", "", "e"},
      {R"({"label":"m","description":""})", "m", ""},
  };
  for (const auto& [body, label, description] : updates) {
    EXPECT_EQ(admin.Patch(Path("logs", uid), body).Body,
              text::Format(R"({"result":%s,"message":"Correlation updated"})", shown(label, description)));
  }
  EXPECT_THAT(admin.Delete(Path("logs", uid)), Says(200, "Correlation deleted"));
  EXPECT_THAT(admin.Get(Path("logs", uid)), Says(404, "Correlation not found"));
}

TEST_P(CorrelationsAPITest, RefusesWithTheReason) {
  const std::string uid = Add(admin, "logs", "traces");
  Caller outsider = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
  AddDataSource(outsider, "theirs");
  // The rows also fix which reason wins. An empty update to a read-only source reports the
  // read-only source, and one to an unknown source reports 404, so the source is checked before
  // the parameters. A source in another organisation looks the same as a missing one, and reads
  // name it as the source while changes just say "Data source not found".
  const struct {
    const char* method;
    std::string path;
    const char* body;
    int status;
    const char* message;
  } cases[] = {
      {"POST", Path("logs"), R"({"targetUID":""})", 400, "bad request data"},
      {"POST", Path("logs"), R"({"targetUID":"theirs"})", 404, "Data source not found"},
      {"POST", Path("theirs"), R"({"targetUID":"logs"})", 404, "Data source not found"},
      {"POST", Path("fixed"), R"({"targetUID":"logs"})", 403, "Data source is read only"},
      {"PATCH", Path("logs", uid), "{", 400, "bad request data"},
      {"PATCH", Path("logs", uid), "{}", 400, "At least one of label, description is required"},
      {"PATCH", Path("fixed", uid), "{}", 403, "Data source is read only"},
      {"PATCH", Path("theirs", uid), "{}", 404, "Data source not found"},
      {"PATCH", Path("traces", uid), R"({"label":"x"})", 404, "Correlation not found"},
      {"GET", Path("theirs"), "", 404, "Source data source not found"},
      {"GET", Path("theirs", uid), "", 404, "Source data source not found"},
      {"GET", Path("traces", uid), "", 404, "Correlation not found"},
      {"DELETE", Path("theirs", uid), "", 404, "Data source not found"},
      {"DELETE", Path("fixed", uid), "", 403, "Data source is read only"},
      {"DELETE", Path("traces", uid), "", 404, "Correlation not found"},
  };
  for (const auto& [method, path, body, status, message] : cases) {
    EXPECT_THAT(admin.Do(method, path, body), Says(status, message)) << method << " " << path << " " << body;
  }
  // None of the refused requests may leave a trace: the other organisation still sees no
  // correlations, and the first one keeps its label.
  EXPECT_EQ(outsider.Get("/api/datasources/correlations").Body, "[]");
  EXPECT_THAT(admin.Get(Path("logs", uid)), Answered(200, R"({"label":"l"})"));
  // The service can be told to write to a read-only source, for callers inside the program. The
  // route above was refused for the same pair.
  EXPECT_OK(graph.Correlations->CreateCorrelation(
      ctx, {.TargetUID = "logs", .SourceUID = "fixed", .OrgId = 1, .SkipReadOnlyCheck = true}));

  // With the table renamed, each operation fails for a reason outside the error table and must
  // answer 500 with its own message. This has to come last, because nothing after it could reach
  // the correlations.
  MUST(store.NewSession(ctx).Exec("ALTER TABLE correlation RENAME TO out_of_reach"));
  EXPECT_THAT(admin.Get("/api/datasources/correlations"), Says(500, "Failed to get correlations"));
  EXPECT_THAT(admin.Post(Path("logs"), R"({"targetUID":"logs"})"), Says(500, "Failed to add correlation"));
  EXPECT_THAT(admin.Get(Path("logs", uid)), Says(500, "Failed to get correlation"));
  EXPECT_THAT(admin.Patch(Path("logs", uid), R"({"label":"x"})"), Says(500, "Failed to update correlation"));
  EXPECT_THAT(admin.Delete(Path("logs", uid)), Says(500, "Failed to delete correlation"));
}

TEST_P(CorrelationsAPITest, ChangesNeedTheRightToWriteTheirSource) {
  const std::string uid = Add(admin, "logs", "traces");
  const testkit::Account writer = console.NewUser("will");
  // The grant covers traces alone, so this user's changes to logs must fail in both modes.
  accesscontrol::testkit::Grant(store, {.UserID = writer.ID},
                                {{.Action = "datasources:write", .Scope = "datasources:uid:traces"}});
  const std::pair<const char*, const char*> changes[] = {
      {"POST", R"({"targetUID":"logs"})"}, {"PATCH", R"({"label":"x"})"}, {"DELETE", ""}};
  Caller will = console.As(writer);
  Caller stranger = console.Stranger();
  for (const auto& [method, body] : changes) {
    // A create goes to the list, as there is no uid yet. The other methods need the correlation's
    // own path.
    const std::string rest = std::string_view(method) == "POST" ? "" : uid;
    EXPECT_THAT(stranger.Do(method, Path("logs", rest), body), Answered(401));
    EXPECT_THAT(will.Do(method, Path("logs", rest), body), Answered(403));
  }
  // The grant counts only while access control is on. The target here is logs, which this user may
  // not write, so the right to the source is enough.
  EXPECT_THAT(will.Post(Path("traces"), R"({"targetUID":"logs"})"), Answered(hasAccessControl ? 200 : 403));
  for (const std::string& path : {Path("logs"), Path("logs", uid), std::string("/api/datasources/correlations")}) {
    EXPECT_THAT(stranger.Get(path), Answered(401));
  }
}

// Correlations are shared by uid across organisations, so a row may go only once no organisation
// can use it. Both organisations have logs and traces, but only the first has fixed.
TEST_P(CorrelationsAPITest, GoWithTheirDataSources) {
  Caller other = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
  AddDataSource(other, "logs");
  AddDataSource(other, "traces");
  const std::string shared = Add(admin, "logs", "traces");
  Add(admin, "logs", "fixed");
  Add(admin, "traces", "logs");
  Add(admin, "traces", "traces");

  ASSERT_THAT(admin.Delete("/api/datasources/uid/logs"), Answered(200));
  // Four rows were added. The other organisation still has both ends of three of them, while logs
  // to fixed has lost its source here and has no counterpart there.
  EXPECT_EQ(sqlstore::testkit::CountRows(store, "correlation"), 3);
  EXPECT_THAT(other.Get(Path("logs", shared)), Answered(200));

  // As when the caller hangs up once the data source is gone.
  const CancelScope ended = ctx.WithCancel();
  ended.Cancel();
  // Raw SQL removes logs from both organisations without raising an event, so the event is
  // published by hand below. The cancelled context must not stop the clean-up: two more rows go,
  // and traces to traces stays.
  MUST(store.NewSession(ctx).Exec("DELETE FROM data_source WHERE uid = 'logs'"));
  EXPECT_OK(graph.Bus->Publish(ended, events::DataSourceDeleted{.UID = "logs"}));
  EXPECT_EQ(sqlstore::testkit::CountRows(store, "correlation"), 1);

  // No row names logs any more, so these two calls change nothing, and finding nothing is not an
  // error. The last call matches traces as a target and empties the table.
  MUST(graph.Correlations->DeleteCorrelationsBySourceUID(ctx, {"logs"}));
  MUST(graph.Correlations->DeleteCorrelationsByTargetUID(ctx, {"logs"}));
  EXPECT_EQ(sqlstore::testkit::CountRows(store, "correlation"), 1);
  MUST(graph.Correlations->DeleteCorrelationsByTargetUID(ctx, {"traces"}));
  EXPECT_EQ(sqlstore::testkit::CountRows(store, "correlation"), 0);
}

}  // namespace
}  // namespace lumeris::api
