/*
 * Runs whole calls of the client against a test server and checks both what went out and what came
 * back. The handler answers with whatever the fixture's `status`, `contentType` and `answer` hold
 * at that moment, and writes the incoming request into `request` as one line. A test therefore
 * sets these fields first, makes its call, and then compares the line, the result or the payload
 * of the failure.
 */
#include "suite/restclient/client.h"

#include "base/http/testkit/test_server.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/text/path.h"

namespace lumeris::restclient {
namespace {

struct Item {
  std::string Name;
};

DESCRIBE(Item, FIELD(Name, .json = "name"));

class APIClientTest : public testing::Test {
 protected:
  // `change` runs after the base path is set, so a test can override that too.
  APIClient Client(const std::function<void(Configuration&)>& change = [](Configuration&) {}) const {
    Configuration configuration = NewConfiguration();
    configuration.BasePath = server.URL() + "/portal";
    change(configuration);
    return APIClient(std::move(configuration));
  }

  /// The payload of a failed call.
  template <class T>
  static GenericOpenAPIError FailureOf(const Result<T>& result) {
    // A failure without a payload gives an empty one with status 0, so a comparison fails in the
    // test instead of a null pointer being read.
    const auto* payload = result.Err().template As<GenericOpenAPIError>();
    return payload != nullptr ? *payload : GenericOpenAPIError{};
  }

  int status = http::StatusOK;
  std::string contentType = "application/json";
  std::string answer = R"({"name":"a"})";
  std::string request;  // As the server saw the last one.

  // The server stands after the fields that its handler uses: members are built in order and
  // destroyed in reverse, so the fields exist as long as it does.
  const http::testkit::TestServer server{[this](http::ResponseWriter& writer, http::Request& incoming) {
    // With %q an absent header shows as "" and the line break after a JSON body as \n, so the
    // whole request can be compared as one text.
    request = text::Format("%s %s %q %q %q", incoming.Method, incoming.RequestURI, incoming.Header.Get("Accept"),
                           incoming.Header.Get("Content-Type"), incoming.Body ? MUST(io::ReadAll(*incoming.Body)) : "");
    writer.Header().Set("Content-Type", contentType);
    writer.Header().Set("Location", "/items/7");
    writer.WriteHeader(status);
    MUST(writer.Write(answer));
  }};
};

TEST_F(APIClientTest, SendsAnOperationAndReadsItsResult) {
  const APIClient client = Client();
  const Item item{"n"};
  // The path's values go in by position, whatever the names in braces. The slash in "a b/c" is
  // escaped to %2F, so it can't add a segment.
  EXPECT_EQ(MUST(client.Call<Item>({}, {"GET", "/items/{id}/of/{owner-id}"}, {.Path = {"a b/c", "x"}})).Value.Name,
            "a");
  EXPECT_EQ(request, R"(GET /portal/items/a+b%2Fc/of/x "application/json" "" "")");

  const http::Response created = MUST(client.Call({}, {"POST", "/items"}, {.Body = item, .Query = {{"q", ""}}}));
  EXPECT_EQ(created.Header.Get("Location"), "/items/7");
  EXPECT_EQ(request, R"(POST /portal/items?q= "application/json" "application/json" "{\"name\":\"n\"}\n")");

  // The same empty answer leaves a fresh `Item` with the default settings, and is an error of the
  // JSON reader once empty answers are not allowed.
  answer = "";
  EXPECT_EQ(MUST(client.Call<Item>({}, {"GET", "/items"})).Value.Name, "");
  const APIClient strict = Client([](Configuration& configuration) { configuration.AllowsEmptyAnswers = false; });
  EXPECT_EQ(FailureOf(strict.Call<Item>({}, {"GET", "/items"})).Message, "unexpected end of JSON input");
}

TEST_F(APIClientTest, KeepsWhatARefusalSays) {
  const struct {
    int Status;
    std::string ContentType;
    std::string Body;
    std::string Want;
    std::string Model;
  } cases[] = {
      {500, "text/json", R"({"errorMessage":"x"})", "500 Internal Server Error", "x"},
      {409, "text/xml", "<e><errorMessage>x</errorMessage></e>", "409 Conflict", "x"},
      {404, "text/json", R"({"errorMessage":"x"})", "404 Not Found", "(none)"},
      {500, "text/html", "<p>", "undefined response type", "(none)"},
      {200, "text/html", "<p>", "undefined response type", "(none)"},
  };
  // The operation lists 409 and 500, so the 404 keeps its body but gets no model. The last two
  // cases have a body of an unreadable type, which decides the message even when the status is
  // 200.
  for (const auto& [code, type, body, want, model] : cases) {
    status = code;
    contentType = type;
    answer = body;
    const Result<Answer<Item>> outcome = Client().Call<Item>({}, {"GET", "/", {409, 500}});
    EXPECT_FAILS(outcome, want);
    const GenericOpenAPIError failure = FailureOf(outcome);
    EXPECT_EQ(failure.StatusCode, code);
    EXPECT_EQ(failure.Body, body);
    EXPECT_EQ(failure.Model ? failure.Model->ErrorMessage : "(none)", model);
  }
}

TEST_F(APIClientTest, ReadsAnswersUpToALimit) {
  contentType = "text/plain";
  // 64 << 20 is 67108864 bytes, and the answer is one byte longer. The status had come by then, so
  // the payload still carries 200.
  answer.assign((size_t{64} << 20) + 1, 'x');
  const auto outcome = Client().Call<std::string>({}, {"GET", "/"});
  EXPECT_FAILS(outcome, io::ErrTooLarge);
  EXPECT_EQ(FailureOf(outcome).StatusCode, 200);
}

TEST_F(APIClientTest, WithoutAnAnswerThereIsNoPayload) {
  const APIClient nowhere = Client([](Configuration& configuration) { configuration.BasePath = "https:///portal"; });
  const auto outcome = nowhere.Call({}, {"GET", "/"});
  EXPECT_FAILS(outcome, testing::HasSubstr("no host"));
  EXPECT_EQ(outcome.Err().As<GenericOpenAPIError>(), nullptr);
}

TEST_F(APIClientTest, DownloadsIntoAFileOfTheCaller) {
  // The length is given because the text begins with a zero byte, at which a plain literal would
  // end.
  answer = std::string("\0icon", 5);
  const auto downloaded = MUST(Client().Download({}, {"GET", "/icon", {500}, "image/svg+xml,application/json"}));
  os::File& file = const_cast<os::File&>(*downloaded.Value);
  EXPECT_EQ(MUST(io::ReadAll(file)), answer);
  EXPECT_EQ(path::Dir(file.Path()), os::TemporaryDirectory());
  EXPECT_THAT(std::string(path::Base(file.Path())), testing::StartsWith("HttpClientFile"));
  EXPECT_EQ(MUST(file.Stat()).Permissions, 0600U);
  // The file belongs to the caller, so the test has to remove it.
  EXPECT_OK(os::Remove(file.Path()));
  answer = "";
  EXPECT_FALSE(MUST(Client().Download({}, {"GET", "/icon"})).Value.has_value());
}

}  // namespace
}  // namespace lumeris::restclient
