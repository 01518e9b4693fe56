#pragma once

#include <functional>
#include <map>
#include <ostream>
#include <string>
#include <string_view>

#include "base/http/client.h"
#include "base/http/cookie.h"
#include "base/json/value.h"
#include "base/testkit/expect.h"

namespace lumeris::testkit {

struct Answer {
  int Status = 0;
  http::Header Header;
  std::string Body;

  /// Throws when the body is no JSON.
  json::Value Json() const;

  /// What a page tells the front end: {"user": ..., "settings": ..., "navTree": ...}. Throws when it is no JSON.
  json::Value BootData() const;

  /// The last cookie of that name that the answer sets or deletes.
  std::optional<http::Cookie> Cookie(std::string_view name) const;
};

void PrintTo(const Answer& answer, std::ostream* out);

/// The answer has this status and, unless `members` is empty, a JSON body that holds that document. Objects may have
/// more members than it names, at any depth; lists have exactly its elements.
///
///   EXPECT_THAT(admin.Get("/api/teams/7"), Answered(404, R"({"message":"Team not found"})"));
testing::Matcher<Answer> Answered(int status, std::string_view members = {});

/// The answer has this status and, in its JSON body, this "message".
testing::Matcher<Answer> Says(int status, std::string_view message);

/// The answer is a 302 to exactly this location.
testing::Matcher<Answer> RedirectedTo(std::string_view location);

/// One browser or program that talks to a server. It keeps the cookies that it is given and follows no redirect. A
/// request that gets no answer throws. For one task; a copy has the same cookies and goes on by itself.
class Caller {
 public:
  /// `origin` is what stands before each path: "http://127.0.0.1:3000".
  explicit Caller(std::string origin);

  /// A body goes as "application/json", unless `Header` names a content type. A target may also be a whole URL.
  Answer Do(std::string_view method, std::string_view target, std::string body = {});

  /// `Do` for a server that may end meanwhile: fails when no whole answer comes.
  Result<Answer> Try(std::string_view method, std::string_view target, std::string body = {});

  Answer Get(std::string_view target) { return Do("GET", target); }
  Answer Delete(std::string_view target) { return Do("DELETE", target); }
  Answer Post(std::string_view target, std::string body = {}) { return Do("POST", target, std::move(body)); }
  Answer Put(std::string_view target, std::string body = {}) { return Do("PUT", target, std::move(body)); }
  Answer Patch(std::string_view target, std::string body = {}) { return Do("PATCH", target, std::move(body)); }

  /// Fills in the login form.
  Answer LogIn(std::string_view login, std::string_view password);

  /// A copy that sends one more field with each request.
  Caller With(std::string_view name, std::string_view value) const;
  Caller WithBasicAuth(std::string_view login, std::string_view password) const;
  Caller WithBearer(std::string_view token) const;

  /// Is shown each answer, if there is one.
  std::function<void(std::string_view method, std::string_view target, const Answer& answer)> Watch;

  http::Header Header;
  /// By name alone: paths, domains and ages are not looked at.
  std::map<std::string, std::string> Cookies;

 private:
  std::string origin;
  http::Client client;
};

}  // namespace lumeris::testkit
