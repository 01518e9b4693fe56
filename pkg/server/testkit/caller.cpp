#include "pkg/server/testkit/caller.h"

#include <algorithm>

#include "base/http/transport.h"
#include "base/json/json.h"
#include "base/text/strings.h"

namespace lumeris::testkit {
namespace {

constexpr size_t MaxBody = size_t{1} << 30;

bool Holds(const json::Value& actual, const json::Value& wanted) {
  if (wanted.IsObject()) {
    return actual.IsObject() && std::ranges::all_of(wanted.Members(), [&](const json::Member& member) {
             const json::Value* found = actual.Find(member.Key());
             return found != nullptr && Holds(*found, member.GetValue());
           });
  }
  if (wanted.IsArray()) {
    return actual.IsArray() && std::ranges::equal(actual.Items(), wanted.Items(), Holds);
  }
  return actual == wanted;
}

MATCHER_P2(HasStatusAndMembers, status, members, text::Format("has status %v %v", status, members)) {
  if (arg.Status != status || members.empty()) {
    return arg.Status == status;
  }
  const Result<json::Value> body = json::Parse(arg.Body);
  return body && Holds(*body, MUST(json::Parse(members)));
}

MATCHER_P(LeadsTo, location, "redirects to " + location) {
  return arg.Status == http::StatusFound && arg.Header.Get("Location") == location;
}

}  // namespace

json::Value Answer::Json() const {
  Result<json::Value> document = json::Parse(Body);
  if (!document) {
    errors::Fail("the answer with status %d is no JSON: %.500q", Status, Body);
  }
  return *std::move(document);
}

json::Value Answer::BootData() const {
  return MUST(json::Parse(text::Cut(text::Cut(Body, "zephrinBootData = ").After, ";\n").Before));
}

std::optional<http::Cookie> Answer::Cookie(std::string_view name) const {
  std::optional<http::Cookie> last;
  for (const http::Cookie& cookie : http::ReadSetCookies(Header)) {
    if (cookie.Name == name) {
      last = cookie;
    }
  }
  return last;
}

void PrintTo(const Answer& answer, std::ostream* out) {
  *out << text::Format("%d %s %.2000s", answer.Status, answer.Header.Get("Location"), answer.Body);
}

testing::Matcher<Answer> Answered(int status, std::string_view members) {
  return HasStatusAndMembers(status, std::string(members));
}

testing::Matcher<Answer> Says(int status, std::string_view message) {
  return Answered(status, MUST(json::Marshal(json::Value::Object({{"message", message}}))));
}

testing::Matcher<Answer> RedirectedTo(std::string_view location) {
  return LeadsTo(std::string(location));
}

Caller::Caller(std::string origin)
    : origin(std::move(origin)),
      client{.Transport = http::NewTransport({}), .Timeout = 2min, .FollowRedirects = false} {}

Answer Caller::Do(std::string_view method, std::string_view target, std::string body) {
  return MUST(Try(method, target, std::move(body)));
}

Result<Answer> Caller::Try(std::string_view method, std::string_view target, std::string body) {
  const std::string url = text::Concat(target.starts_with("/") ? origin : "", target);
  http::Request request = MUST(http::NewRequest(Context::Background(), method, url, std::move(body)));
  if (method != "GET" && method != "HEAD") {
    request.Header.Set("Content-Type", "application/json");
  }
  request.Header.SetAll(Header);
  for (const auto& [name, value] : Cookies) {
    http::AddCookie(request.Header, name, value);
  }

  const http::Response response = TRY(client.Do(std::move(request)));
  for (const http::Cookie& cookie : http::ReadSetCookies(response.Header)) {
    if (cookie.MaxAge < 0) {
      Cookies.erase(cookie.Name);
    } else {
      Cookies[cookie.Name] = cookie.Value;
    }
  }
  std::string content = TRY(io::ReadAll(*response.Body, MaxBody));
  const Answer answer{response.StatusCode, response.Header, std::move(content)};
  if (Watch) {
    Watch(method, target, answer);
  }
  return answer;
}

Answer Caller::LogIn(std::string_view login, std::string_view password) {
  return Post("/login", MUST(json::Marshal(json::Value::Object({{"user", login}, {"password", password}}))));
}

Caller Caller::With(std::string_view name, std::string_view value) const {
  Caller copy = *this;
  copy.Header.Set(name, value);
  return copy;
}

Caller Caller::WithBasicAuth(std::string_view login, std::string_view password) const {
  return With("Authorization", http::BasicAuthorization(login, password));
}

Caller Caller::WithBearer(std::string_view token) const {
  return With("Authorization", text::Concat("Bearer ", token));
}

}  // namespace lumeris::testkit
