/*
 * Routes resource calls by path. ServeResource first brings the path into canonical form and
 * redirects if that changes it, so the comparisons after it meet one spelling of each path. It
 * then hands over to the simulations, throws a hard failure, or picks a handler from a table, with
 * the greeting for whatever is left. The echo builds its whole reply in memory before anything is
 * sent, so an error on the way ends in the log and an empty body, while the stream sends piece by
 * piece until its count or its context ends.
 */
#include <map>

#include "base/http/reply.h"
#include "base/json/json.h"
#include "base/tasks/wait.h"
#include "base/text/numbers.h"
#include "base/text/path.h"
#include "base/time/duration_text.h"
#include "pkg/tsdb/testdatasource/reply_json.h"
#include "pkg/tsdb/testdatasource/testdata.h"
#include "plugin-sdk/backend/resource/httpadapter/handler.h"

namespace lumeris::testdatasource {
namespace {

constexpr std::string_view Greeting = "Hello world from test datasource!";

/// The path without empty, "." and ".." segments. The simulations have theirs below "/sim/".
std::string CanonicalPath(std::string_view path) {
  std::string clean = path::Clean(path);
  // Clean drops a trailing slash, so it is put back: "/sim//flight/10hz/" becomes
  // "/sim/flight/10hz/". The root is left out, or it would turn into "//". A bare "/sim" gains a
  // slash so that it redirects to where the simulations are.
  if ((path.ends_with('/') && clean != "/") || clean == "/sim") {
    clean += '/';
  }
  return clean;
}

// What a caller is told about himself and the data source leaves out the decrypted settings.

void WriteUser(json::Writer& writer, const std::optional<backend::User>& user) {
  if (!user) {
    writer.Null();
    return;
  }
  writer.BeginObject().Key("Login").String(user->Login).Key("Name").String(user->Name);
  writer.Key("Email").String(user->Email).Key("Role").String(user->Role).EndObject();
}

/// The members that apps and data sources have in common.
Result<> WriteSettings(json::Writer& writer, const std::string& jsonData, const Time& updated) {
  // Raw embeds the stored text as JSON, not as a quoted string, so {"b": 1.0} comes out as
  // {"b":1.0}.
  TRY(json::Write(writer.Key("JSONData"), json::Raw{jsonData}));
  return json::Write(writer.Key("Updated"), updated);
}

// Members are written by hand, so a new one stays hidden until it is added here. An early return
// leaves objects open in the writer; Echo then drops it and passes on the error.
Result<> WritePluginContext(json::Writer& writer, const backend::PluginContext& context) {
  writer.BeginObject().Key("OrgID").Int(context.OrgID).Key("PluginID").String(context.PluginID);
  WriteUser(writer.Key("User"), context.User);
  writer.Key("AppInstanceSettings");
  if (const auto& app = context.AppInstanceSettings) {
    writer.BeginObject();
    TRY(WriteSettings(writer, app->JSONData, app->Updated));
    writer.EndObject();
  } else {
    writer.Null();
  }
  writer.Key("DataSourceInstanceSettings");
  if (const auto& source = context.DataSourceInstanceSettings) {
    writer.BeginObject().Key("ID").Int(source->ID).Key("UID").String(source->UID).Key("Type").String(source->Type);
    writer.Key("Name").String(source->Name).Key("URL").String(source->URL).Key("User").String(source->User);
    writer.Key("Database").String(source->Database).Key("BasicAuthEnabled").Bool(source->BasicAuthEnabled);
    writer.Key("BasicAuthUser").String(source->BasicAuthUser);
    TRY(WriteSettings(writer, source->JSONData, source->Updated));
    writer.EndObject();
  } else {
    writer.Null();
  }
  writer.EndObject();
  return {};
}

// User is null whatever the URL holds, so credentials in it are not echoed.
void WriteURL(json::Writer& writer, const url::URL& url) {
  writer.BeginObject().Key("Scheme").String(url.Scheme).Key("Opaque").String(url.Opaque).Key("User").Null();
  writer.Key("Host").String(url.Host).Key("Path").String(url.Path).Key("RawPath").String(url.RawPath);
  writer.Key("OmitHost").Bool(url.OmitHost).Key("ForceQuery").Bool(url.ForceQuery);
  writer.Key("RawQuery").String(url.RawQuery).Key("Fragment").String(url.Fragment);
  writer.Key("RawFragment").String(url.RawFragment).EndObject();
}

using JSONObject = std::optional<std::map<std::string, json::Value>>;

Result<std::string> Echo(const http::Request& request, const JSONObject& body) {
  std::map<std::string, std::vector<std::string>> headers;
  // The request yields one pair per value; grouping them gives each name a list, in the order of
  // arrival, with the names sorted by bytes ("A" before "x-lower").
  for (const auto& [name, value] : request.Header) {
    headers[std::string(name)].emplace_back(value);
  }
  json::Writer writer;
  writer.BeginObject().Key("message").String(Greeting).Key("request").BeginObject();
  TRY(json::Write(writer.Key("body"), body));
  TRY(WritePluginContext(writer.Key("config"), backend::httpadapter::PluginConfigFromContext(request.Context)));
  TRY(json::Write(writer.Key("headers"), headers));
  writer.Key("method").String(request.Method);
  WriteURL(writer.Key("url"), request.URL);
  return writer.EndObject().EndObject().Finish();
}

}  // namespace

void Service::ServeResource(http::ResponseWriter& writer, http::Request& request) {
  static const std::map<std::string_view, void (Service::*)(http::ResponseWriter&, http::Request&)> routes = {
      {"/scenarios", &Service::GetScenariosHandler},
      {"/stream", &Service::TestStreamHandler},
      {"/test", &Service::TestJSONHandler},
      {"/test/json", &Service::TestJSONHandler},
  };
  const std::string path = CanonicalPath(request.URL.Path);
  if (path != request.URL.Path) {
    // The raw query is carried over as it came, so "?a=b%20c" keeps its escape.
    const url::URL target{.Path = path, .RawQuery = request.URL.RawQuery};
    http::Redirect(writer, request, target.String(), http::StatusMovedPermanently);
  } else if (path == "/sims" || path.starts_with("/sim/")) {
    sims.GetSimulationHandler(writer, request);
  } else if (path == "/boom") {
    // Throws errors::HardFailure through this method, so there is no reply to write here.
    errors::Fail("BOOM");
  } else {
    // Only exact paths match: "/scenarios/" keeps its slash, isn't in the table and gets the
    // greeting.
    const auto route = routes.find(path);
    (this->*(route != routes.end() ? route->second : &Service::TestGetHandler))(writer, request);
  }
}

void Service::TestGetHandler(http::ResponseWriter& writer, http::Request& request) {
  logger.Debug("Received resource call", "url", request.URL.String(), "method", request.Method);
  // Other methods get nothing written, which reaches the caller as a bare 200 without a content
  // type.
  if (request.Method != "GET") {
    return;
  }
  if (const Result<> written = writer.Write(Greeting); !written) {
    logger.Error("Failed to write response", "error", written.Err());
  }
}

void Service::GetScenariosHandler(http::ResponseWriter& writer, http::Request& /*request*/) {
  // Sorts the list by ID, and of two scenarios with the same ID would show the later. The map only
  // points into the service's scenarios, so it mustn't outlive them.
  std::map<std::string_view, const Scenario*> byID;
  for (const Scenario& scenario : scenarios) {
    byID[scenario.ID] = &scenario;
  }
  json::Writer list;
  list.BeginArray();
  for (const auto& [id, scenario] : byID) {
    list.BeginObject().Key("description").String(scenario->Description).Key("id").String(id);
    list.Key("name").String(scenario->Name).Key("stringInput").String(scenario->StringInput).EndObject();
  }
  ReplyJSON(writer, list.EndArray().Finish(), logger);
}

void Service::TestStreamHandler(http::ResponseWriter& writer, http::Request& request) {
  logger.Debug("Received resource call", "url", request.URL.String(), "method", request.Method);
  if (request.Method != "GET") {
    return;
  }
  const url::Values parameters = request.URL.Query();
  // A missing or unreadable number falls back to 10; zero or less is taken as it is and sends no
  // message.
  const int64_t count = text::ParseInt(parameters.Get("count")).Or(10);
  const Duration pause = ParsePlainDuration(parameters.Get("sleep")).Or(1ms);

  // Sent before the loop, so that a stream without messages still has its status and type.
  writer.Header().Set("Content-Type", "text/plain");
  writer.WriteHeader(http::StatusOK);
  for (int64_t i = 1; i <= count; ++i) {
    if (const Result<> written = writer.Write(text::Format("Message #%d", i)); !written) {
      logger.Error("Failed to write response", "error", written.Err());
      return;
    }
    // Pushes each message out as a piece of its own instead of letting them gather in a buffer.
    writer.Flush();
    // Without a pause there is no sleep to notice a cancelled context, so it is checked directly;
    // otherwise "sleep=0s" would run on to the end of the count.
    if (!(pause > 0s ? tasks::Sleep(request.Context, clock, pause) : request.Context.Check())) {
      return;
    }
  }
}

void Service::TestJSONHandler(http::ResponseWriter& writer, http::Request& request) {
  logger.Debug("Received resource call", "url", request.URL.String(), "method", request.Method);
  JSONObject body;
  if (request.Body) {
    // Neither a body that can't be read nor one that isn't a JSON object fails the call: the error
    // is logged and the echo shows null.
    if (const Result<std::string> text = io::ReadAll(*request.Body); !text) {
      logger.Error("Failed to read request body to bytes", "error", text.Err());
    } else {
      Result<JSONObject> object = json::Unmarshal<JSONObject>(*text);
      if (!object) {
        logger.Error("Failed to unmarshal request body to JSON", "error", object.Err());
      }
      body = std::move(object).Or({});
      logger.Debug("Received resource call body", "body", body);
    }
  }
  ReplyJSON(writer, Echo(request, body), logger);
}

}  // namespace lumeris::testdatasource
