/*
 * Sends PUT requests through a routed test app to a small rename handler and checks the status,
 * body and number of log lines of each answer. The handler reads the body, then the id, then calls
 * the service; the first step that fails returns its answer, and the later steps don't run.
 */
#include "pkg/api/request/request.h"

#include "base/testkit/expect.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/web/testkit/app.h"

namespace lumeris::request {
namespace {

constexpr errors::Named ErrCrewNotFound{"crew not found"};
constexpr errors::Named ErrNameTaken{"name is taken"};

struct RenameCommand {
  std::string Name;
};
DESCRIBE(RenameCommand, FIELD(Name, .json = "name", .binding = "Required"));

Result<> RenameCrew(int64_t id, std::string_view name) {
  if (id != 1) {
    // `%w` keeps ErrCrewNotFound in the chain, so `For` finds it although the text is now "crew 2:
    // crew not found".
    return errors::Format("crew %d: %w", id, ErrCrewNotFound);
  }
  if (name == "taken") {
    return ErrNameTaken;
  }
  // No case of the handler names this error, so it ends in the 500 with the handler's own message.
  return name == "crash" ? errors::New("disk full") : Result<>();
}

response::Response Rename(models::ReqContext& c) {
  const auto command = TRY(Bound<RenameCommand>(c));
  const int64_t id = TRY(IDParam(c, ":crewId"));
  // The empty message of the 409 stands for the error's own text. Being dropped, the error brings
  // neither a log line nor a "traceID".
  TRY_OR(RenameCrew(id, command.Name),
         response::For(error, "Failed to rename crew",
                       {{ErrCrewNotFound, 404, "Crew not found"}, {ErrNameTaken, 409, {}, response::Cause::Dropped}}));
  return response::Success("Crew renamed");
}

TEST(Handlers, AnswerEachFailureAsTheySay) {
  web::testkit::App app;
  app.Use(web::testkit::WithReqContext());
  routing::RouteRegister routes;
  routes.Put("/crews/:crewId", Rename);
  routes.Register(app);

  // 9223372036854775808 is one more than an int64_t can hold, and must be refused like "x" instead
  // of wrapping round.
  const struct {
    const char* id;
    const char* body;
    int status;
    const char* answer;
  } cases[] = {
      {"1", R"({"name":"a"})", 200, R"({"message":"Crew renamed"})"},
      {"1", "{}", 400, R"({"message":"bad request data","traceID":""})"},
      {"x", R"({"name":"a"})", 400, R"({"message":"crewId is invalid","traceID":""})"},
      {"9223372036854775808", R"({"name":"a"})", 400, R"({"message":"crewId is invalid","traceID":""})"},
      {"2", R"({"name":"a"})", 404, R"({"message":"Crew not found","traceID":""})"},
      {"1", R"({"name":"taken"})", 409, R"({"message":"name is taken"})"},
      {"1", R"({"name":"crash"})", 500, R"({"message":"Failed to rename crew","traceID":""})"},
  };
  for (const auto& [id, body, status, answer] : cases) {
    const testkit::LogCapture log;
    const auto got = app.Serve("PUT", std::string("/crews/") + id, {{"Content-Type", "application/json"}}, body);
    EXPECT_EQ(got.Status, status) << id << body;
    EXPECT_EQ(got.Body, answer);
    // "traceID" is added when an answer carries an error, which is also when a line is logged, so
    // the two must agree.
    EXPECT_EQ(log.Lines().size(), got.Body.contains("traceID") ? 1U : 0U) << answer;
  }
}

}  // namespace
}  // namespace lumeris::request
