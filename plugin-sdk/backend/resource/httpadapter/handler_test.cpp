/*
 * Runs handlers through the adapter and checks both of its sides: the request that a handler sees,
 * and the pieces that reach the sender. The fixture is itself the sender; it records each piece as
 * one line of text and answers with an outcome that a test may set to a failure.
 */
#include "plugin-sdk/backend/resource/httpadapter/handler.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "plugin-sdk/backend/log/testkit/scoped_logger.h"

namespace lumeris::backend::httpadapter {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class ResourceCalls : public testing::Test, private CallResourceResponseSender {
 protected:
  Result<> Call(const CallResourceRequest& call, http::Handler handler, const Context& ctx = {}) {
    // Cleared for each call, so that a row of a table is compared with its own pieces alone.
    sent.clear();
    return New(std::move(handler))->CallResource(ctx, call, *this);
  }

  std::vector<std::string> sent;
  // What Send returns. The piece is recorded before that, so a failed one shows up in `sent` too.
  Result<> outcome;

 private:
  Result<> Send(const CallResourceResponse& response) override {
    sent.push_back(text::Format("%d %v %s", response.Status, response.Headers, response.Body));
    return outcome;
  }
};

TEST_F(ResourceCalls, TheTargetIsThePathWithTheQueryOfTheURL) {
  const struct {
    std::string Path, URL, SeenPath, SeenQuery;
  } cases[] = {
      {"x", "http://host/other?a=1#f", "/x", "a=1"},
      {"", "", "/", ""},
      {"/api/x", "x?", "/api/x", ""},
      {"//host/x", "?a=%20", "//host/x", "a=%20"},
      {"a b/c%2Fd", "", "/a b/c/d", ""},
  };
  for (const auto& row : cases) {
    // Copied out of the handler, because the request is gone once the call returns.
    url::URL seen;
    ASSERT_OK(Call({.Path = row.Path, .Method = "GET", .URL = row.URL},
                   [&](http::ResponseWriter&, http::Request& request) { seen = request.URL; }));
    EXPECT_EQ(std::tie(seen.Host, seen.Path, seen.RawQuery), std::tuple("", row.SeenPath, row.SeenQuery));
  }
}

TEST_F(ResourceCalls, AnInvalidOneReachesNoHandler) {
  const std::pair<CallResourceRequest, std::string> cases[] = {
      {{.Method = "GET", .URL = "/%zz"}, "%zz"},
      {{.Path = "%yy", .Method = "GET"}, "%yy"},
      {{.Method = "G ET"}, "invalid method"},
  };
  // Each row fails at another step: "/%zz" when the call's URL is parsed for its query, "%yy" when
  // the target "/%yy" is parsed, and "G ET" when the request is made.
  for (const auto& [call, reason] : cases) {
    EXPECT_FAILS(Call(call, [](http::ResponseWriter&, http::Request&) { ADD_FAILURE(); }), HasSubstr(reason));
    EXPECT_THAT(sent, testing::IsEmpty());
  }
}

TEST_F(ResourceCalls, TheHandlerSeesTheWholeCall) {
  const CallResourceRequest call{.PluginContext = {.OrgID = 7, .User = User{.Login = "me"}},
                                 .Method = "PUT",
                                 .Headers = {{"x-lower", {"1", "2"}}},
                                 .Body = "content"};
  // Canceled before the call, to show that the request's context descends from the caller's: it
  // must be done as well, yet also carry the plug-in context.
  const CancelScope ended = Context().WithCancel();
  ended.Cancel();
  http::Request seen;
  ASSERT_OK(Call(call, [&](http::ResponseWriter&, http::Request& request) { seen = request; }, ended));
  EXPECT_EQ(seen.Method, "PUT");
  // Two values of one name become two fields in their order, and the name stays in lower case.
  EXPECT_THAT(std::vector(seen.Header.begin(), seen.Header.end()),
              ElementsAre(http::Header::Field{"x-lower", "1"}, http::Header::Field{"x-lower", "2"}));
  EXPECT_EQ(MUST(io::ReadAll(*seen.Body)), "content");
  EXPECT_TRUE(seen.Context.IsDone());
  EXPECT_EQ(PluginConfigFromContext(seen.Context).OrgID, 7);
  EXPECT_EQ(PluginConfigFromContext(seen.Context).User, call.PluginContext.User);
  // The caller's own context is left without the plug-in context, so the lookup falls back to the
  // empty one.
  EXPECT_EQ(PluginConfigFromContext(ended).OrgID, 0);
}

TEST_F(ResourceCalls, TheAnswerIsSentAtEachFlushAndAtTheEnd) {
  // A step is a status, "flush", "Name:value" to add to the header, or else bytes to write.
  const std::pair<std::vector<std::string>, std::vector<std::string>> cases[] = {
      {{}, {"200 map[] "}},
      {{"hello"}, {"200 map[Content-Type:[text/plain; charset=utf-8]] hello"}},
      {{"%PDF-", "404", "a"}, {"200 map[Content-Type:[application/pdf]] %PDF-a"}},
      {{"Content-Type:own", "a"}, {"200 map[Content-Type:[own]] a"}},
      {{"Transfer-Encoding:chunked", "a"}, {"200 map[Transfer-Encoding:[chunked]] a"}},
      {{"404", "500", "X-A:1", "X-A:2", "a"}, {"404 map[X-A:[1 2]] a"}},
      {{"201", "a", "flush", "flush", "X-Late:1", "b", "flush"}, {"201 map[] a", "0 map[] b"}},
      {{"flush", "404", "a"}, {"200 map[] ", "0 map[] a"}},
  };
  // In the row that starts with "201", the second flush has nothing new and sends nothing,
  // "X-Late" comes after the header has gone, and "b" travels with status 0. The flush at the end
  // of the call then finds no bytes left.
  for (const auto& row : cases) {
    ASSERT_OK(Call({.Method = "GET"}, [&](http::ResponseWriter& writer, http::Request&) {
      for (const std::string& step : row.first) {
        // The colon is tested first, then digits, then "flush"; bytes to write must therefore
        // match none of these.
        if (const auto [name, value, isField] = text::Cut(step, ":"); isField) {
          writer.Header().Add(name, value);
        } else if (text::IsAsciiDigits(step)) {
          writer.WriteHeader(std::stoi(step));
        } else if (step == "flush") {
          writer.Flush();
        } else {
          EXPECT_OK(writer.Write(step));
        }
      }
    }));
    EXPECT_EQ(sent, row.second);
  }
}

TEST_F(ResourceCalls, AFailureToSendIsOnlyLogged) {
  const testkit::ScopedSDKLog log;
  outcome = errors::New("gone");
  EXPECT_OK(Call({.Method = "GET"}, [](http::ResponseWriter& writer, http::Request&) {
    writer.Flush();
    EXPECT_OK(writer.Write("more"));
  }));
  // The handler's flush fails with the first piece. "more" is still sent by the flush that ends
  // the call, as a later piece with status 0, hence two lines in the log.
  EXPECT_THAT(sent, ElementsAre("200 map[] ", "0 map[] more"));
  EXPECT_EQ(log.Lines(), std::vector<std::string>(2, "error Failed to send resource response error=gone"));
}

}  // namespace
}  // namespace lumeris::backend::httpadapter
