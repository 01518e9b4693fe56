/*
 * Routes HTTP requests to the API's operations and to two documents, which Serve builds once and
 * keeps in the handler. ServeOperation checks path, method and token in that order and then calls
 * the operation's member function on the api object. Refusals go through ServeError, which answers
 * with a code and a message in JSON.
 */
#include "launch-service/restapi/api.h"

#include <algorithm>

#include "base/json/writer.h"
#include "base/text/strings.h"
#include "launch-service/restapi/document.h"

namespace lumeris::restapi {
namespace {

/// Codes from here on are no HTTP statuses.
constexpr int FirstOtherCode = 600;

void Respond(http::ResponseWriter& writer, int status, std::string_view contentType, std::string_view body) {
  // Headers have to be set before WriteHeader, which sends them with the status.
  writer.Header().Set("Content-Type", contentType);
  writer.WriteHeader(status);
  writer.Write(body).Ignore();  // Whoever has left needs no answer.
}

void ServeOperation(const UjrwLauncherAPI& api, http::ResponseWriter& writer, http::Request& request) {
  const std::string path = request.URL.EscapedPath();
  std::string_view below = path;
  const auto operations = Operations();
  // A path outside BasePath ends up like an unknown operation, with a 404.
  const auto operation =
      text::ConsumePrefix(below, BasePath) ? std::ranges::find(operations, below, &Operation::Path) : operations.end();
  if (operation == operations.end()) {
    return ServeError(writer, http::StatusNotFound, text::Format("path %s was not found", path));
  }
  if (request.Method != "GET") {
    writer.Header().Set("Allow", "GET");
    return ServeError(writer, http::StatusMethodNotAllowed,
                      text::Format("method %s is not allowed, but [GET] are", request.Method));
  }
  // Looks only at whether the header has a value, not at what the value is.
  if (operation->NeedsToken && request.Header.Get(TokenHeader).empty()) {
    return ServeError(writer, http::StatusUnauthorized, "unauthenticated for invalid credentials");
  }
  (api.*operation->Handler)(writer, request);
}

}  // namespace

void ServeError(http::ResponseWriter& writer, int code, std::string_view message) {
  json::Writer json;
  json.BeginObject().Key("code").Int(code).Key("message").String(message).EndObject();
  // The body keeps the code that the status can't carry: 601 is sent with status 422 and "code"
  // 601.
  Respond(writer, code < FirstOtherCode ? code : http::StatusUnprocessableEntity, "application/json",
          MUST(json.Finish()));
}

http::Handler NotImplemented(std::string_view operation) {
  const std::string text = text::Format("operation %s has not yet been implemented", operation);
  // The body, a JSON string and a line break, is made once and reused for each request.
  return [body = json::Quote(text) + "\n"](http::ResponseWriter& writer, http::Request&) {
    Respond(writer, http::StatusNotImplemented, "application/json", body);
  };
}

http::Handler Serve(UjrwLauncherAPI api) {
  return [api = std::move(api), document = SwaggerJSON(), page = DocumentationPage()](http::ResponseWriter& writer,
                                                                                      http::Request& request) {
    // Set before the paths are told apart, so every answer has it, errors included.
    writer.Header().Set("Connection", "close");
    // Both documents are matched before ServeOperation, so its checks of method and token don't
    // apply to them.
    if (request.URL.Path == "/swagger.json") {
      return Respond(writer, http::StatusOK, "application/json", document);
    }
    if (request.URL.Path == "/v1/docs") {
      return Respond(writer, http::StatusOK, "text/html; charset=utf-8", page);
    }
    ServeOperation(api, writer, request);
  };
}

}  // namespace lumeris::restapi
