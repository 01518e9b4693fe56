#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/http/testkit/test_server.h"
#include "suite/testkit/sign_on_api.h"

namespace lumeris::suite::testkit {

/// Stands in for the sign-on server: its registry with the rest of its REST API below "/portal", and the token endpoint
/// for client credentials. It speaks TLS.
///
/// It takes only what the suite's clients may send. An access token that it does not know is 401, a wrong body, header
/// or query 400, and whatever is not in its API 404. What is created, changed and deleted stays so; of all else it
/// answers made-up values, in which every key has something.
///
///   SignOnServer server;
///   server.Put("/app/v1/datacenters/d1", R"({"name":"Oslo"})");
///   server.Put("/app/v1/datacenters/d1/application-services/a1");  // Ties a1 to it.
class SignOnServer {
 public:
  static constexpr std::string_view Username = "administrator";
  static constexpr std::string_view Password = "p%ss w&rd";
  static constexpr std::string_view ClientID = "lumeris-client";
  static constexpr std::string_view ClientSecret = "s3cret: 100% +&=";

  SignOnServer();

  /// "https://127.0.0.1:PORT/", as VTR_URI has it.
  std::string URL() const { return server.URL() + "/"; }
  std::string TokenURL() const { return URL() + "auth/token"; }
  /// The certificate to trust.
  const std::string& Root() const { return server.Root(); }

  /// A new access token.
  std::string IssueToken();
  /// Also accepts the tokens of another server that `accepts` approves of.
  void AcceptTokens(std::function<bool(std::string_view token)> accepts);

  /// Stores a document, whose "id" comes from its path if it has none. Without one the path ties two things together.
  void Put(std::string_view path, std::string_view document = "null");
  /// The document stored at this path; null when there is none.
  json::Value Document(std::string_view path) const;

  /// From now on `handler` answers requests for this method and path, unchecked.
  void Override(std::string_view method, std::string_view path, http::Handler handler);
  /// From now on requests for this method and path are answered with this JSON, unchecked.
  void Override(std::string_view method, std::string_view path, int status, std::string body);

  /// The requests since the last call: "PUT /app/v1/datacenters/d1 {...}".
  std::vector<std::string> TakeRequests();

 private:
  struct Entry {
    std::string Path;
    json::Value Document;
  };

  void Serve(http::ResponseWriter& writer, http::Request& request);
  void ServeToken(http::ResponseWriter& writer, const http::Request& request, std::string_view body);

  // With `mutex` held.
  bool IsAuthorized(const http::Request& request, std::string_view path) const;
  void Execute(http::ResponseWriter& writer, const SignOnAPI::Operation& operation, const std::string& path,
               const json::Value& body);
  void Create(http::ResponseWriter& writer, const std::string& collection, const json::Value& body);
  json::Value Read(const SignOnAPI::Operation& operation, const std::string& path) const;
  json::Value List(std::string_view type, const std::string& collection) const;
  const Entry* Find(std::string_view path) const;
  void Store(std::string_view path, json::Value document);
  std::string NewToken();

  const SignOnAPI api;
  mutable std::mutex mutex;
  std::vector<Entry> entries;  // In the order of their making, which is that of lists.
  std::map<std::string, http::Handler, std::less<>> overrides;
  std::vector<std::string> requests;
  std::set<std::string, std::less<>> tokens;
  std::function<bool(std::string_view)> acceptsToken;

  const http::testkit::TestServer server;
};

}  // namespace lumeris::suite::testkit
