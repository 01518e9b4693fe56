/*
 * Checks how requests are put together and answers are read, without sending anything. Most tests
 * hand `PrepareRequest` a set of parts and look at the request it returns: its address, header and
 * body. The rest call `Decode`, the parameter functions and `ServerUrl` directly. Tables of cases
 * hold the input beside the expected text, and where a call should fail, the text of its error.
 */
#include "suite/restclient/request.h"

#include "base/http/body/form.h"
#include "base/http/testkit/calls.h"
#include "base/json/json.h"
#include "base/oauth2/client.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "base/time/time.h"
#include "suite/restclient/client.h"

namespace lumeris::restclient {
namespace {

struct Note {
  std::string Text;
  int32_t Number = 0;
};

// Only JSON names are given, yet the XML case below expects the same ones as its elements.
DESCRIBE(Note, FIELD(Text, .json = "text,omitempty"), FIELD(Number, .json = "number,omitempty"));

// "(none)" tells a request without a body from one whose body is empty. Reading uses the body up,
// so call it once for a request, and only for one that was made successfully.
Result<std::string> BodyOf(const Result<http::Request>& request) {
  return request->Body ? io::ReadAll(*request->Body) : std::string("(none)");
}

TEST(PrepareRequest, EncodesTheBodyByItsType) {
  // A `BodyValue` only refers to what it is made from, so these are named variables that outlive
  // the table, not temporaries inside it.
  io::StringReader stream("from a stream");
  const Note note{"<a>", 7};
  const std::vector<int> numbers{1, 2};
  const std::string text = "plain";
  const std::optional<std::string> reference = text;
  const Bytes image = ToBytes("\x89PNG\r\n\x1a\n");
  const struct {
    BodyValue Body;
    std::string_view ContentType;
    std::string_view Want;
    std::string_view WantType;
  } cases[] = {
      {note, "", "{\"text\":\"\\u003ca\\u003e\",\"number\":7}\n", "application/json; charset=utf-8"},
      {note, "application/vnd.note+json", "{\"text\":\"\\u003ca\\u003e\",\"number\":7}\n", "application/vnd.note+json"},
      {note, "Text/XML", "<root><text>&lt;a&gt;</text><number>7</number></root>", "Text/XML"},
      {numbers, "", "[1,2]\n", "application/json; charset=utf-8"},
      {text, "", "plain", "text/plain; charset=utf-8"},
      {reference, "text/x", "plain", "text/x"},
      {image, "", "\x89PNG\r\n\x1a\n", "image/png"},
      {stream, "text/plain", "from a stream", "text/plain"},
  };
  for (const auto& [body, contentType, want, wantType] : cases) {
    RequestParts parts{.Method = "POST", .Url = "http://a/", .Body = body};
    // Setting an empty type counts as naming none, since `EncodeBody` asks only whether the value
    // is empty.
    parts.Header.Set("Content-Type", contentType);
    const Result<http::Request> request = PrepareRequest({}, NewConfiguration(), std::move(parts));
    // The length counts the line break that ends a JSON body: "[1,2]\n" is 6 bytes.
    EXPECT_EQ(request->ContentLength, want.size());
    EXPECT_EQ(MUST(BodyOf(request)), want);
    EXPECT_EQ(request->Header.Get("Content-Type"), wantType);
  }
}

TEST(PrepareRequest, RefusesWhatCanNotBeSent) {
  const Note note;
  const std::string none;
  const url::Values form{{"a", "1"}};
  const auto outcome = [](RequestParts parts, std::string_view contentType) {
    parts.Method = "POST";
    parts.Header.Set("Content-Type", contentType);
    // These settings are empty and so have no XML format, which is why "text/xml" is refused below
    // although the first test sends it.
    return PrepareRequest({}, {}, std::move(parts));
  };
  EXPECT_FAILS(outcome({.Url = "http://a/", .Body = note}, "image/png"), "Invalid body type image/png\n");
  EXPECT_FAILS(outcome({.Url = "http://a/", .Body = note}, "text/xml"), "Invalid body type text/xml\n");
  EXPECT_FAILS(outcome({.Url = "http://a/", .Body = none}, "text/plain"), "Invalid body type text/plain\n");
  // No form fields are given here. The file's name and content alone ask for a multipart form, and
  // that collides with the body.
  EXPECT_FAILS(outcome({.Url = "http://a/", .Body = note, .FileName = "a", .FileBytes = "b"}, "text/json"),
               "Cannot specify postBody and multipart form at the same time.");
  const std::string text = "a=1";
  EXPECT_FAILS(outcome({.Url = "http://a/", .Body = text, .Form = form}, "application/x-www-form-urlencoded"),
               "Cannot specify postBody and x-www-form-urlencoded form at the same time.");
  // A bad address is found when the request is created, after the body has been encoded.
  EXPECT_FAILS(outcome({.Url = "http://localhost:25083abc/"}, ""), testing::HasSubstr("invalid port"));
  EXPECT_FAILS(outcome({.Url = "http://a/", .Form = {{"@f", "/nowhere/x"}}}, "multipart/form-data"),
               testing::HasSubstr("/nowhere/x"));
}

TEST(PrepareRequest, SendsForms) {
  const testkit::TempFolder folder;
  // No content type is set: the named file at the end is enough to make this a multipart form. The
  // field "@upload" attaches a file from the disk by its path, and its "@" is not part of the name
  // that is sent.
  RequestParts parts{.Method = "POST",
                     .Url = "http://a/",
                     .Form = {{"b", "2 &"}, {"a", "1"}, {"@upload", folder.Write("x/y.txt", "attached")}},
                     .FormFileName = "file",
                     .FileName = "some/where.bin",
                     .FileBytes = "bytes"};
  http::Request request = MUST(PrepareRequest({}, {}, std::move(parts)));
  // Parsing needs the boundary from the header, so it also proves that the header and the body
  // name the same one.
  ASSERT_OK(http::ParseMultipartForm(request, 1 << 20));
  EXPECT_EQ(request.Form->Fields.Get("b"), "2 &");
  const std::string files = text::Join(request.Form->Files, "; ", [](const http::FormFile& file) {
    return text::Format("%s %s %s", file.Name, file.FileName, MUST(io::ReadAll(*file.Open())));
  });
  // The files of the fields come before the single one, and both have lost their folders.
  EXPECT_EQ(files, "upload y.txt attached; file where.bin bytes");

  RequestParts encoded{.Method = "POST", .Url = "http://a/", .Form = {{"b", "2 &"}, {"a", "1"}}};
  encoded.Header.Set("Content-Type", "application/x-www-form-urlencoded");
  // The fields come out sorted by name, not in the order given above, with the space as "+" and
  // "&" as %26.
  EXPECT_EQ(MUST(BodyOf(PrepareRequest({}, {}, std::move(encoded)))), "a=1&b=2+%26");
}

TEST(PrepareRequest, GoesWhereTheConfigurationSays) {
  const Configuration configuration{
      .Host = "b:81", .Scheme = "https", .DefaultHeader = {{"x-tenant", "1"}}, .UserAgent = "agent/1"};
  RequestParts parts{.Method = "GET", .Url = "http://a/p%2Fq?z=1&a=2", .Query = {{"a", "3 4"}, {"b", "&"}}};
  parts.Header.Set("accept", "text/plain");
  const http::Request request = MUST(PrepareRequest({}, configuration, std::move(parts)));
  // Host, port and scheme are replaced, while the escaped slash in the path survives. The value of
  // "a" from the address stands before the added one.
  EXPECT_EQ(request.URL.String(), "https://b:81/p%2Fq?a=2&a=3+4&b=%26&z=1");
  // Names are brought to their usual spelling, so "accept" and "x-tenant" are found as "Accept"
  // and "X-Tenant".
  EXPECT_EQ(request.Header, (http::Header{{"Accept", "text/plain"}, {"User-Agent", "agent/1"}, {"X-Tenant", "1"}}));
  EXPECT_EQ(request.Body, nullptr);
}

TEST(PrepareRequest, CarriesTheCredentialsOfItsContext) {
  const testkit::ManualClock clock;
  const oauth2::Client issuer({}, clock);
  // The token names no expiry and is used as it is. Its type "mac" is written "MAC" in the header.
  const auto source = std::make_shared<oauth2::TokenSource>(issuer, http::Client{},
                                                            oauth2::Token{.AccessToken = "t", .TokenType = "mac"});
  const auto authorization = [](const Context& ctx) {
    const http::Request request = MUST(PrepareRequest(ctx, {}, {.Method = "GET", .Url = "http://a/"}));
    return text::Join(request.Header.Values("Authorization"), "; ");
  };
  const Context none;
  const Context token = none.With(ContextOAuth2, source);
  EXPECT_EQ(authorization(none), "");
  // Each `With` gives a new context, so `none` still has no credentials after `token` was made
  // from it.
  EXPECT_EQ(authorization(token), "MAC t");
  // All three kinds are present: the basic credentials take the place of the source's token, and
  // the access token follows as a second value. The password holds a colon itself.
  EXPECT_EQ(authorization(token.With(ContextAccessToken, "a").With(ContextBasicAuth, {"u", "p:q"})),
            "Basic dTpwOnE=; Bearer a");
  // An empty token can't be used, and without a refresh token no other can be got. The error of
  // the source comes through as the failure of the request.
  const auto expired = std::make_shared<oauth2::TokenSource>(issuer, http::Client{}, oauth2::Token{});
  EXPECT_FAILS(PrepareRequest(none.With(ContextOAuth2, expired), {}, {.Method = "GET", .Url = "http://a/"}),
               oauth2::ErrNoRefreshToken);
}

TEST(Decode, GoesByTheContentType) {
  // Both settings read XML, but only the newer ones allow empty answers. That is the one
  // difference the table has to express.
  const Configuration older{.XML = &XML};
  const Configuration newer = NewConfiguration();
  // An empty `WantNewer` means that both settings give the same outcome. A successful case wants
  // the text of the note, and a failed one wants the error's text.
  const struct {
    std::string_view ContentType;
    std::string_view Body;
    std::string_view Want;
    std::string_view WantNewer = "";
  } cases[] = {
      {"application/json; charset=UTF-8", R"({"text":"a"})", "a"},
      {"x; APPLICATION/vnd.a+b+json", R"({"text":"a"})", "a"},
      {"text/xml; charset=utf-8", "<a><text>a</text></a>", "a"},
      {"application/problem+json", R"({"text":"a"})", "undefined response type"},
      {"application/vnd.+json", R"({"text":"a"})", "undefined response type"},
      {"application/vnd.a;b+json", R"({"text":"a"})", "undefined response type"},
      {"", R"({"text":"a"})", "undefined response type"},
      {"text/json", "", "unexpected end of JSON input", "before"},
  };
  for (const auto& [contentType, body, want, wantNewer] : cases) {
    for (const bool isNewer : {false, true}) {
      // The starting text shows whether decoding touched the note: with the newer settings an
      // empty answer leaves "before" in place.
      Note note{"before"};
      const Result<> decoded = Decode(isNewer ? newer : older, records::Ref::To(note), body, contentType);
      EXPECT_EQ(decoded ? note.Text : decoded.Err().Text(), isNewer && !wantNewer.empty() ? wantNewer : want)
          << contentType;
    }
  }
  std::string text;
  // A text as the target takes the body unread, so even a type that is neither JSON nor XML
  // succeeds.
  EXPECT_OK(Decode(older, records::Ref::To(text), "<a>", "image/png"));
  EXPECT_EQ(text, "<a>");
}

TEST(Parameters, AreSelectedAndWritten) {
  // The match ignores case and spaces, and what comes back is the plain lower-case name, not the
  // entry as written.
  EXPECT_EQ(SelectHeaderAccept("application/xml, APPLICATION/JSON"), "application/json");
  EXPECT_EQ(SelectHeaderAccept("text/plain,application/xml"), "text/plain,application/xml");
  EXPECT_EQ(SelectHeaderContentType("text/plain,application/json"), "application/json");
  EXPECT_EQ(SelectHeaderContentType("text/plain,application/xml"), "text/plain");

  const std::vector<int> numbers{1, 2, 3};
  EXPECT_EQ(ParameterToString(numbers, "csv"), "1,2,3");
  EXPECT_EQ(ParameterToString(numbers, "pipes"), "1|2|3");
  // Without a format there is no separator, so the items run together.
  EXPECT_EQ(ParameterToString(numbers), "123");
  // This is a text and not a list, so its brackets and its space stay even with "csv".
  EXPECT_EQ(ParameterToString("[a b]", "csv"), "[a b]");
  EXPECT_EQ(ParameterToString(Time::FromUnix(0).UTC(), "csv"), "1970-01-01T00:00:00Z");
}

TEST(ServerUrl, FillsTheTemplate) {
  const Configuration configuration = NewConfiguration();
  EXPECT_EQ(MUST(ServerUrl(configuration, 0, {})), "https://localhost:443//portal");
  // "port" is not given and keeps its default of 443.
  EXPECT_EQ(MUST(ServerUrl(configuration, 0, {{"scheme", "http"}, {"hostname", "a"}, {"contextPath", "b"}})),
            "http://a:443/b");
  EXPECT_FAILS(ServerUrl(configuration, 1, {}), "Index 1 out of range 0");
  // 8443 is not among the port's allowed values, and the error lists those in the order they were
  // configured.
  EXPECT_FAILS(ServerUrl(configuration, 0, {{"port", "8443"}}),
               "The variable port in the server URL has invalid value 8443. Must be [443 80]");
}

}  // namespace
}  // namespace lumeris::restclient
