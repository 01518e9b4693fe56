/*
 * Imitates the sign-on server inside the test: it keeps JSON documents by path and answers the
 * operations that SignOnAPI describes. Serve records a request, looks for an override, then checks
 * operation, authorization, header, body and parent before Execute reads or changes the entries.
 * Tests prepare and inspect the same state through Put, Document, Override and TakeRequests. One
 * mutex guards that state: the methods for tests take it, while helpers such as Find, Store and
 * NewToken rely on their caller to hold it.
 */
#include "suite/testkit/sign_on_server.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/text/path.h"
#include "base/text/strings.h"

namespace lumeris::suite::testkit {
namespace {

using Operation = SignOnAPI::Operation;

constexpr std::string_view TokenPath = "/auth/token";

// The paths that take no access token. At the first, users get one for their password.
constexpr std::string_view PasswordPath = "/auth/v1/providers/builtin/token";
constexpr std::string_view ConfigurationPath = "/configuration";

void Answer(http::ResponseWriter& writer, int status, const json::Value& value) {
  writer.Header().Set("Content-Type", "application/json");
  writer.WriteHeader(status);
  MUST(writer.Write(MUST(json::Marshal(value))));
}

void Refuse(http::ResponseWriter& writer, int status, std::string_view reason) {
  Answer(writer, status, json::Value::Object({{"errorMessage", reason}}));
}

/// What is wrong with the header and the query; "" when nothing is.
std::string ObjectionTo(const http::Request& request, const Operation& operation) {
  if (request.Header.Get("Accept") != "application/json") {
    return "Accept is not application/json";
  }
  if (request.Header.Get("Content-Type") != (operation.Takes.empty() ? "" : "application/json")) {
    return "unexpected Content-Type";
  }
  // These two lists accept a search, but Execute isn't given the query, so they come back whole.
  const bool isSearchable = operation.Gives == "[User]" || operation.Gives == "[UserGroup]";
  const url::Values query = request.URL.Query();
  return query.empty() || (isSearchable && query.size() == 1 && query.Has("search")) ? "" : "unexpected query";
}

/// The part of the path up to its first parameter, when more follows.
std::string ParentOf(const Operation& operation, std::string_view path) {
  const auto first = std::ranges::find_if(operation.Path, [](std::string_view part) { return part.starts_with('{'); });
  // Fewer than two elements from the first parameter on means that nothing lies below it. In
  // "/a/{b}/c/{d}" the first parameter has index 2 of 5, so "/a/1/c/2" is cut to its first three
  // elements, which gives "/a/1".
  if (operation.Path.end() - first < 2) {
    return "";
  }
  std::vector<std::string> elements = text::Split(path, "/");
  elements.resize(static_cast<size_t>(first - operation.Path.begin()) + 1);
  return text::Join(elements, "/");
}

}  // namespace

SignOnServer::SignOnServer()
    : server(http::testkit::TestServer::WithTLS(
          [this](http::ResponseWriter& writer, http::Request& request) { Serve(writer, request); })) {
  const std::string provider = URL() + "auth";
  const json::Value scopes = json::Value::Array({"openid", "profile"});
  Put(ConfigurationPath,
      MUST(json::Marshal(json::Value::Object(
          {{"vtrId", "vtr-1"},
           {"vtrBaseUri", URL() + "portal/"},
           {"vtrPostLogoutRedirectUri", URL() + "portal/logout"},
           {"providers", json::Value::Array({json::Value::Object({{"id", "builtin"},
                                                                  {"primary", true},
                                                                  {"issuerUri", provider},
                                                                  {"authorizationUri", provider + "/authorize"},
                                                                  {"tokenUri", TokenURL()},
                                                                  {"userInfoUri", provider + "/userinfo"},
                                                                  {"scopesRequired", scopes}})})}}))));
}

std::string SignOnServer::IssueToken() {
  const std::lock_guard lock(mutex);
  return NewToken();
}

std::string SignOnServer::NewToken() {
  // Named by count, so the first is "token-1". Serve already holds the mutex when it gets here,
  // which is why the locking is left to IssueToken.
  return *tokens.insert("token-" + std::to_string(tokens.size() + 1)).first;
}

// The function runs while the mutex is held, so it must not call methods here that take it. It is
// asked only about tokens that this server didn't issue.
void SignOnServer::AcceptTokens(std::function<bool(std::string_view token)> accepts) {
  const std::lock_guard lock(mutex);
  acceptsToken = std::move(accepts);
}

// The path goes without "/portal". The document isn't checked against the API's types.
void SignOnServer::Put(std::string_view path, std::string_view document) {
  const std::lock_guard lock(mutex);
  Store(path, MUST(json::Parse(document)));
}

json::Value SignOnServer::Document(std::string_view path) const {
  const std::lock_guard lock(mutex);
  const Entry* entry = Find(path);
  // A deep copy keeps the result apart from the entry once the mutex is released.
  return entry != nullptr ? entry->Document.DeepCopy() : json::Value();
}

void SignOnServer::Override(std::string_view method, std::string_view path, http::Handler handler) {
  const std::lock_guard lock(mutex);
  // Serve looks this key up with "/portal" taken off, as in "GET /configuration". A second
  // override for the same key replaces the first.
  overrides[text::Concat(method, " ", path)] = std::move(handler);
}

void SignOnServer::Override(std::string_view method, std::string_view path, int status, std::string body) {
  Override(method, path, [status, body = std::move(body)](http::ResponseWriter& writer, http::Request&) {
    writer.Header().Set("Content-Type", "application/json");
    writer.WriteHeader(status);
    MUST(writer.Write(body));
  });
}

std::vector<std::string> SignOnServer::TakeRequests() {
  const std::lock_guard lock(mutex);
  // Leaves an empty list, so the next call returns only newer requests.
  return std::exchange(requests, {});
}

void SignOnServer::Serve(http::ResponseWriter& writer, http::Request& request) {
  const std::string body = request.Body ? MUST(io::ReadAll(*request.Body)) : "";
  // The escaped form keeps a "%2F" inside a name from splitting it into two elements.
  const std::string wholePath = request.URL.EscapedPath();
  std::string_view path = wholePath;
  const bool isForAPI = text::ConsumePrefix(path, "/portal");
  const std::string line = text::Concat(request.Method, " ", path);

  std::unique_lock lock(mutex);
  // Recorded before any check, so refused and overridden requests are included. TrimSpace removes
  // the space left by an empty body. The query isn't part of the line.
  requests.emplace_back(text::TrimSpace(text::Concat(line, " ", body)));
  if (const auto found = overrides.find(line); found != overrides.end()) {
    // Copied before the unlock, because another thread may replace the override after it. With the
    // mutex still held, a handler that calls Put or IssueToken would block. The handler gets a
    // request whose body has already been read.
    const http::Handler handler = found->second;
    lock.unlock();
    return handler(writer, request);
  }
  if (!isForAPI && path == TokenPath) {
    return ServeToken(writer, request, body);
  }
  const Operation* operation = isForAPI ? api.Find(request.Method, path) : nullptr;
  if (operation == nullptr) {
    return Refuse(writer, http::StatusNotFound, "no such operation");
  }
  if (!IsAuthorized(request, path)) {
    return Refuse(writer, http::StatusUnauthorized, "unexpected Authorization");
  }
  // A body that doesn't parse becomes the text "no JSON", which the type check refuses wherever a
  // record, list or object is wanted.
  const json::Value document = json::Parse(body.empty() ? "null" : body).Or("no JSON");
  std::string objection = ObjectionTo(request, *operation);
  if (objection.empty()) {
    objection =
        operation->Takes.empty() ? (body.empty() ? "" : "unexpected body") : api.Objection(operation->Takes, document);
  }
  if (!objection.empty()) {
    return Refuse(writer, http::StatusBadRequest, objection);
  }
  const std::string parent = ParentOf(*operation, path);
  if (!parent.empty() && Find(parent) == nullptr) {
    return Refuse(writer, http::StatusNotFound, "there is no " + parent);
  }
  Execute(writer, *operation, std::string(path), document);
}

void SignOnServer::ServeToken(http::ResponseWriter& writer, const http::Request& request, std::string_view body) {
  const url::Values wanted{{"client_id", ClientID},
                           {"client_secret", ClientSecret},
                           {"grant_type", "client_credentials"},
                           {"scope", "nexmoor"}};
  const bool isForm = request.Header.Get("Content-Type") == "application/x-www-form-urlencoded";
  // The form must match exactly: a missing, different or additional field is refused. A body that
  // can't be parsed counts as an empty form and is refused too.
  if (request.Method != "POST" || !isForm || url::ParseQuery(body).Or({}) != wanted) {
    return Answer(writer, http::StatusUnauthorized, json::Value::Object({{"error", "invalid_client"}}));
  }
  // The client is told 300 seconds, but IsAuthorized compares no time.
  Answer(writer, http::StatusOK,
         json::Value::Object({{"access_token", NewToken()}, {"token_type", "bearer"}, {"expires_in", 300}}));
}

bool SignOnServer::IsAuthorized(const http::Request& request, std::string_view path) const {
  const std::vector<std::string_view> values = request.Header.Values("Authorization");
  if (path == PasswordPath || path == ConfigurationPath) {
    return values.empty();
  }
  std::string_view token = values.size() == 1 ? values[0] : "";
  return text::ConsumePrefix(token, "Bearer ") && (tokens.contains(token) || (acceptsToken && acceptsToken(token)));
}

void SignOnServer::Execute(http::ResponseWriter& writer, const Operation& operation, const std::string& path,
                           const json::Value& body) {
  if (path == PasswordPath) {
    if (body["username"] != json::Value(Username) || body["password"] != json::Value(Password)) {
      return Refuse(writer, http::StatusBadRequest, "wrong user name or password");
    }
    return Answer(writer, http::StatusOK, json::Value::Object({{"access_token", NewToken()}}));
  }
  // A PUT or POST without a body ties one thing to another. It may create its entry, so a missing
  // one is no error. Other operations about one thing need it to exist, which means that a PUT
  // with a body changes a thing but can't create it.
  const bool ties = operation.Takes.empty() && operation.Method != "DELETE" && operation.Method != "GET";
  if (operation.IsAboutOne() && !ties && Find(path) == nullptr) {
    return Refuse(writer, http::StatusNotFound, "there is no " + path);
  }
  if (!operation.Gives.empty()) {
    return Answer(writer, http::StatusOK, Read(operation, path));
  }
  // "one" is a made-up name: if a GET below this path ends in a parameter, the path is a
  // collection and a POST creates a member. IsAboutOne rules out a fixed path that happens to end
  // this way.
  const Operation* one = api.Find("GET", path + "/one");
  if (operation.Method == "POST" && one != nullptr && one->IsAboutOne()) {
    return Create(writer, path, body);
  }
  if (operation.Method == "DELETE") {
    // Removes what lies below as well. The added "/" keeps "/a/10" when "/a/1" is deleted.
    std::erase_if(entries, [&](const Entry& entry) { return (entry.Path + "/").starts_with(path + "/"); });
  } else if (operation.IsAboutOne() || (operation.Method == "PUT" && api.Find("GET", path) != nullptr)) {
    // The body of a tie is null, and List looks for its document elsewhere for that reason.
    Store(path, body);
  }
  // An operation that fits none of the cases above changes nothing and still gets 204.
  writer.WriteHeader(http::StatusNoContent);
}

void SignOnServer::Create(http::ResponseWriter& writer, const std::string& collection, const json::Value& body) {
  // The alias is preferred to the id. With neither, the number of entries makes the name, so it is
  // "new-1" when only the configuration is stored.
  std::string id(body["alias"].AsString().value_or(body["id"].AsString().value_or("")));
  if (id.empty()) {
    id = "new-" + std::to_string(entries.size());
  }
  const std::string path = text::Concat(collection, "/", id);
  if (Find(path) != nullptr) {
    return Refuse(writer, http::StatusConflict, "there is already a " + path);
  }
  Store(path, body);
  writer.Header().Set("Location", text::Concat(URL(), "portal", path));
  writer.WriteHeader(http::StatusCreated);
}

json::Value SignOnServer::Read(const Operation& operation, const std::string& path) const {
  if (const Entry* entry = Find(path)) {
    return entry->Document;
  }
  // PUT and POST count too, since members that are only ties may have no GET of their own.
  const bool isCollection = std::ranges::any_of(std::array{"GET", "PUT", "POST"}, [&](std::string_view method) {
    const Operation* one = api.Find(method, path + "/one");
    return one != nullptr && one->IsAboutOne();
  });
  if (isCollection) {
    return List(operation.Gives.substr(1, operation.Gives.size() - 2), path);
  }
  // A sample would hold placeholder texts, while this gives the credentials that ServeToken
  // accepts.
  if (operation.Gives == "VestraneClientConfiguration") {
    const json::Value provider =
        json::Value::Object({{"id", "builtin"}, {"clientId", ClientID}, {"clientSecret", ClientSecret}});
    return json::Value::Object({{"vtrId", "vtr-1"}, {"providers", json::Value::Array({provider})}});
  }
  return api.Sample(operation.Gives);
}

json::Value SignOnServer::List(std::string_view type, const std::string& collection) const {
  json::Value list = json::Value::Array();
  for (const Entry& entry : entries) {
    // Only direct children count: "/a/1/b/2" belongs to "/a/1/b", not to "/a".
    if (path::Dir(entry.Path) != collection) {
      continue;
    }
    // A tie such as "/a/1/b/2" holds null, so the document is sought by the last element, "2", and
    // may come from "/b/2". If there is none, a sample takes its place.
    const auto isMeant = [&](const Entry& other) {
      return !other.Document.IsNull() && path::Base(other.Path) == path::Base(entry.Path);
    };
    const auto found = std::ranges::find_if(entries, isMeant);
    list.Append(found != entries.end() ? found->Document : api.Sample(type));
  }
  return list;
}

// Null when nothing is stored there. Use the result before the entries change, as that may
// invalidate it.
const SignOnServer::Entry* SignOnServer::Find(std::string_view path) const {
  const auto found = std::ranges::find(entries, path, &Entry::Path);
  return found != entries.end() ? &*found : nullptr;
}

void SignOnServer::Store(std::string_view path, json::Value document) {
  const SignOnAPI::Operation* read = api.Find("GET", path);
  // A sample has every key of its record, so it tells whether the type has an id at all.
  const bool hasID = read != nullptr && read->IsAboutOne() && api.Sample(read->Gives).Find("id") != nullptr;
  if (hasID && document["id"].IsNull()) {
    document.Set("id", path::Base(path));
  }
  const auto found = std::ranges::find(entries, path, &Entry::Path);
  if (found != entries.end()) {
    found->Document = std::move(document);
  } else {
    entries.push_back({std::string(path), std::move(document)});
  }
}

}  // namespace lumeris::suite::testkit
