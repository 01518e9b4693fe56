/*
 * Holds the table of operations and renders it in two forms, as JSON for tools and as HTML for
 * people. Both go through Operations() in its order and take the possible answers from AnswersOf,
 * so they agree with each other and with the parameter checks that read the same table.
 * WriteOperation calls the other Write... helpers; each closes the objects it has opened, because
 * they share one json::Writer.
 */
#include "launch-service/restapi/document.h"

#include <algorithm>

#include "base/json/writer.h"
#include "base/text/strings.h"

namespace lumeris::restapi {
namespace {

constexpr std::string_view Title = "ujrw-launcher server";

struct Failure {
  int Status;
  std::string_view Description;
  std::string_view Model;
  std::string_view Example;
};

// Every status in an operation's Failures needs an entry here, since AnswersOf dereferences the
// search result directly. Each Model becomes a name under "definitions", to which the answers
// refer.
constexpr Failure KnownFailures[] = {
    {http::StatusConflict, "conflict error", "ConflictError", "resource xxx is conflict"},
    {http::StatusInternalServerError, "internal server error", "InternalServerError", "internal server error"},
    {http::StatusBadRequest, "invalid request", "InvalidRequest", "resource xxx is invalid"},
    {http::StatusNotFound, "resource not found", "NotFound", "resource xxx not found"},
};

struct Answer {
  int Status;
  std::string_view Description;
  std::string_view Model{};
};

// The success comes first, then the failures in table order: "/elementmanagers" yields 307, 400,
// 404, 409 and 500, while "/status" with its empty Redirect and no failures yields just 200.
std::vector<Answer> AnswersOf(const Operation& operation) {
  std::vector<Answer> answers;
  if (operation.Redirect.empty()) {
    answers.push_back({http::StatusOK, "Status OK"});
  } else {
    answers.push_back({http::StatusTemporaryRedirect, operation.Redirect});
  }
  for (const int status : operation.Failures) {
    const Failure& failure = *std::ranges::find(KnownFailures, status, &Failure::Status);
    answers.push_back({status, failure.Description, failure.Model});
  }
  return answers;
}

void WriteParameter(json::Writer& json, const Parameter& parameter) {
  json.BeginObject().Key("type").String(parameter.IsInteger ? "integer" : "string");
  if (parameter.IsInteger) {
    json.Key("format").String("int64");
  }
  json.Key("name").String(parameter.Name).Key("in").String("query");
  // OpenAPI 2.0 takes a parameter without "required" as optional, so the key is needed only when
  // it is true.
  if (parameter.Required) {
    json.Key("required").Bool(true);
  }
  json.EndObject();
}

void WriteAnswer(json::Writer& json, const Answer& answer) {
  // The status is the key of the answer, so an operation must not list one twice.
  json.Key(text::ToString(answer.Status)).BeginObject().Key("description").String(answer.Description);
  if (answer.Status == http::StatusTemporaryRedirect) {
    json.Key("headers").BeginObject().Key("Location").BeginObject();
    json.Key("type").String("string").EndObject().EndObject();
  }
  // The success answers have no Model and so get no schema.
  if (!answer.Model.empty()) {
    json.Key("schema").BeginObject();
    json.Key("$ref").String(text::Concat("#/definitions/", answer.Model)).EndObject();
  }
  json.EndObject();
}

void WriteOperation(json::Writer& json, const Operation& operation) {
  json.Key(operation.Path).BeginObject().Key("get").BeginObject();
  if (operation.NeedsToken) {
    // Writes [{"ApiKeyAuth":[]}]. The name must equal the key under "securityDefinitions"; the
    // inner list is for OAuth scopes and stays empty for an API key.
    json.Key("security").BeginArray().BeginObject().Key("ApiKeyAuth").BeginArray().EndArray().EndObject().EndArray();
  }
  if (!operation.Parameters.empty()) {
    json.Key("parameters").BeginArray();
    for (const Parameter& parameter : operation.Parameters) {
      WriteParameter(json, parameter);
    }
    json.EndArray();
  }
  json.Key("responses").BeginObject();
  for (const Answer& answer : AnswersOf(operation)) {
    WriteAnswer(json, answer);
  }
  json.EndObject().EndObject().EndObject();
}

}  // namespace

// The table is built once, at the first call, and kept until the program ends, so spans and
// references to its entries stay valid; the handlers that ConfigureAPI installs rely on that. The
// order of an entry's parameters decides which fault is answered when several are wrong.
std::span<const Operation> Operations() {
  using API = UjrwLauncherAPI;
  static const std::vector<Parameter> signature = {{"var-data_centers", false}, {"var-signatures"}};
  static const std::vector<Parameter> storage = {{"var-data_centers"}, {"var-instances"}};
  // The lambda can read storage without a capture because storage is static.
  static const auto storageAnd = [](std::string_view name) {
    return std::vector<Parameter>{storage[0], storage[1], {name}};
  };
  // In "/raid-cache" the part precedes the shared parameters, so a request without any is told
  // that var-caches is missing, while the other "/raid-" operations name var-data_centers.
  static const Operation operations[] = {
      {"/datastore", &API::GetDatastoreHandler, signature},
      {"/detail-view", &API::GetDetailViewHandler, signature, "redirect url to launch detail view"},
      {"/elementmanagers",
       &API::GetElementmanagersHandler,
       storage,
       "redirect url to launch Element Manager",
       {http::StatusBadRequest, http::StatusNotFound, http::StatusConflict, http::StatusInternalServerError}},
      {"/host", &API::GetHostHandler, signature},
      {"/hypervisor", &API::GetHypervisorHandler, signature},
      {"/raid-cache", &API::GetRaidCacheHandler, {{"var-caches"}, storage[0], storage[1]}},
      {"/raid-paritygroup", &API::GetRaidParitygroupHandler, storageAnd("var-paritygroups")},
      {"/raid-pool", &API::GetRaidPoolHandler, storageAnd("var-pool_display_name")},
      {"/raid-port", &API::GetRaidPortHandler, storageAnd("var-port_names")},
      {"/raid-processor", &API::GetRaidProcessorHandler, storageAnd("var-processors")},
      {"/raid-storage", &API::GetRaidStorageHandler, storage},
      {"/search-panel/callback",
       &API::GetSearchPanelCallbackHandler,
       {{"dashboardPath"}, {"panelId", true, true}, {"resourceType"}, {"searchWord", false}},
       "redirect url to launch search",
       {http::StatusBadRequest}},
      {.Path = "/status", .Handler = &API::GetStatusHandler, .Redirect = "", .Failures = {}, .NeedsToken = false},
      {"/switch", &API::GetSwitchHandler, signature},
      {"/vm", &API::GetVMHandler, signature},
  };
  return operations;
}

std::string SwaggerJSON() {
  json::Writer json({.Indent = true});
  json.BeginObject().Key("swagger").String("2.0");
  json.Key("info").BeginObject().Key("title").String(Title).Key("version").String("1.0.0").EndObject();
  // The keys under "paths" are relative to this, as the paths in the table are.
  json.Key("basePath").String(BasePath);
  json.Key("paths").BeginObject();
  for (const Operation& operation : Operations()) {
    WriteOperation(json, operation);
  }
  json.EndObject().Key("definitions").BeginObject();
  for (const Failure& failure : KnownFailures) {
    // The models describe the body that Reply::Failure writes, an object with a message.
    json.Key(failure.Model).BeginObject().Key("type").String("object");
    json.Key("required").BeginArray().String("message").EndArray();
    json.Key("properties").BeginObject().Key("message").BeginObject();
    json.Key("type").String("string").Key("example").String(failure.Example).EndObject().EndObject().EndObject();
  }
  json.Key("principal").BeginObject().Key("type").String("string").EndObject().EndObject();
  json.Key("securityDefinitions").BeginObject().Key("ApiKeyAuth").BeginObject();
  json.Key("type").String("apiKey").Key("name").String(TokenHeader).Key("in").String("header");
  json.EndObject().EndObject().EndObject();
  return MUST(json.Finish());
}

std::string DocumentationPage() {
  // The table's texts go into the page as they are, so none may contain characters that HTML
  // treats as markup.
  std::string page = text::Concat(
      "<!DOCTYPE html>\n<html lang=\"en\">\n<head>\n<meta charset=\"utf-8\">\n<title>", Title,
      "</title>\n<style>body { font-family: sans-serif; margin: 2em; }</style>\n</head>\n<body>\n<h1>", Title,
      "</h1>\n<p>The requests that this server answers, as its <a href=\"../swagger.json\">API document</a> has "
      "them.</p>\n");
  for (const Operation& operation : Operations()) {
    page.append(text::Format("<h2>GET %s%s</h2>\n<ul>\n", BasePath, operation.Path));
    if (operation.NeedsToken) {
      page.append(text::Format("<li>header <code>%s</code></li>\n", TokenHeader));
    }
    // Binds by position, so the names must follow the order of Parameter's fields.
    for (const auto& [name, required, isInteger] : operation.Parameters) {
      page.append(text::Format("<li>parameter <code>%s</code>%s%s</li>\n", name, isInteger ? ", a number" : "",
                               required ? "" : ", optional"));
    }
    for (const Answer& answer : AnswersOf(operation)) {
      page.append(text::Format("<li>answer %d: %s</li>\n", answer.Status, answer.Description));
    }
    page.append("</ul>\n");
  }
  return page.append("</body>\n</html>\n");
}

}  // namespace lumeris::restapi
