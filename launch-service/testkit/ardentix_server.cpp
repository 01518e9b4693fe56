#include "launch-service/testkit/ardentix_server.h"

#include "base/json/json.h"
#include "base/regex/regex.h"
#include "base/text/strings.h"

namespace lumeris::launch_service::testkit {
namespace {

void Answer(http::ResponseWriter& writer, int status, std::string_view body) {
  writer.Header().Set("Content-Type", "application/json");
  writer.WriteHeader(status);
  writer.Write(body).Ignore();
}

/// "(?s)" since a text that is meant literally may hold line breaks.
bool Matches(std::string_view pattern, std::string_view value) {
  return regex::Regex::MustCompile(text::Concat("(?s)", pattern)).Matches(value);
}

}  // namespace

ArdentixServer::ArdentixServer(std::string token)
    : ArdentixServer(
          Options{.AcceptsToken = [token = std::move(token)](std::string_view sent) { return sent == token; }}) {}

ArdentixServer::ArdentixServer(Options options)
    : acceptsToken(std::move(options.AcceptsToken)), server(Listen(options.TLS)) {}

http::testkit::TestServer ArdentixServer::Listen(bool tls) {
  const http::Handler handler = std::bind_front(&ArdentixServer::Serve, this);
  if (tls) {
    return http::testkit::TestServer::WithTLS(handler);
  }
  return http::testkit::TestServer(handler);
}

void ArdentixServer::AddStorage(std::string_view instanceName, std::string_view serial) {
  const std::lock_guard lock(mutex);
  storages.emplace_back(instanceName, serial);
}

void ArdentixServer::AddObject(Object object) {
  object.Attributes["__sig__"] = object.Signature;
  const std::lock_guard lock(mutex);
  objects.push_back(std::move(object));
}

void ArdentixServer::Override(Handler handler) {
  const std::lock_guard lock(mutex);
  override = std::move(handler);
}

void ArdentixServer::Override(int status, std::string body) {
  Override([status, body = std::move(body)](http::ResponseWriter& writer, http::Request&, std::string_view) {
    Answer(writer, status, body);
  });
}

size_t ArdentixServer::TakeCount() {
  const std::lock_guard lock(mutex);
  return std::exchange(count, 0);
}

void ArdentixServer::Serve(http::ResponseWriter& writer, http::Request& request) {
  const std::string body = request.Body ? MUST(io::ReadAll(*request.Body)) : "";
  std::unique_lock lock(mutex);
  ++count;
  if (const Handler handler = override) {
    lock.unlock();
    return handler(writer, request, body);
  }
  std::string_view token = request.Header.Get("Authorization");
  if (!text::ConsumePrefix(token, "Bearer ") || !acceptsToken(token)) {
    return Answer(writer, http::StatusUnauthorized, "{}");
  }
  if (request.Method == "GET" && request.RequestURI == "/ardentix/Skerrow/v1/objects/Morvelt" && body.empty()) {
    return Answer(writer, http::StatusOK, ListStorages());
  }
  std::string result;
  if (request.Method == "POST" && request.Header.Get("Content-Type") == "application/json" &&
      request.RequestURI == "/ardentix/v1/DbQuery/actions/dbapi?action=query&dataset=defaultDs&processSync=true") {
    result = Execute(body);
  }
  Answer(writer, result.empty() ? http::StatusBadRequest : http::StatusOK, result);
}

std::string ArdentixServer::ListStorages() const {
  json::Value items = json::Value::Array();
  for (const auto& [name, serial] : storages) {
    items.Append(json::Value::Object({{"dataModelVersion", 1.5},
                                      {"hostName", "probe"},
                                      {"instanceName", name},
                                      {"storageModel", "M"},
                                      {"storageSerialNumber", serial}}));
  }
  return MUST(json::Marshal(json::Value::Object({{"items", items}})));
}

std::string ArdentixServer::Execute(std::string_view body) const {
  static const auto shape =
      regex::Regex::MustCompile(R"(\{"query":"(?:[^"\\]|\\.)*","startTime":"\d{8}_000000","endTime":"\d{8}_000000"\})");
  static const auto selectors = regex::Regex::MustCompile(
      R"((?s)^([\w.-]+)\[=(\w+) rx (\^.*?\$)\](?:/&raidStorage\[=serialNumber rx (\^.*\$)\])?$)");
  if (!shape.MatchesWhole(body)) {
    return "";
  }
  const auto document = MUST(json::Unmarshal<json::Value>(body));
  const std::string query(*document["query"].AsString());
  const auto match = selectors.Find(query);
  if (!match) {
    return "";
  }
  json::Value found = json::Value::Array();
  for (const Object& object : objects) {
    const auto attribute = object.Attributes.find(std::string((*match)[2]));
    if (text::Cut(object.Signature, "#").Before == (*match)[1] && attribute != object.Attributes.end() &&
        Matches((*match)[3], attribute->second) && (!match->Has(4) || Matches((*match)[4], object.StorageSerial))) {
      found.Append(json::Value::Object({{"signature", object.Signature}}));
    }
  }
  return MUST(json::Marshal(
      json::Value::Object({{"result", found}, {"status", json::Value::Object({{"matched", found.Size()}})}})));
}

}  // namespace lumeris::launch_service::testkit
