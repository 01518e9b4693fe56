#include <algorithm>
#include <set>

#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/reference/api.h"

namespace lumeris::reference {
namespace {

/// "/teams/{teamId}" behind the address of the server, which ends with "/api".
std::string PathOf(std::string_view pattern) {
  std::string path;
  for (const std::string_view segment : text::SplitViews(text::Trim(pattern, "/"), "/")) {
    path += segment.starts_with(":") ? text::Concat("/{", segment.substr(1), "}")
            : segment == "*"         ? "/{path}"
                                     : text::Concat("/", segment);
  }
  return path.substr(std::string_view("/api").size());
}

/// "getTeamsByTeamId": it must not depend on the wording of a page, for client generators name functions after it.
std::string OperationID(const Route& route) {
  std::string id = text::AsciiLower(route.Method);
  for (std::string_view segment : text::SplitViews(text::TrimPrefix(route.Pattern, "/api"), "/")) {
    id += text::ConsumePrefix(segment, ":") ? "By" : segment == "*" ? "Anything" : "";
    for (const std::string& word : text::FieldsBy(segment, "-_.*")) {
      id += text::AsciiUpper(word.substr(0, 1)) + word.substr(1);
    }
  }
  return id;
}

class Document {
 public:
  explicit Document(const API& api) : api(api) {}

  std::string Write() {
    out.BeginObject().Key("openapi").String("3.0.3");
    out.Key("info").BeginObject().Key("title").String("HTTP API").Key("version").String("1").EndObject();
    // As seen from public/openapi3.json.
    out.Key("servers").BeginArray().BeginObject().Key("url").String("../api").EndObject().EndArray();
    out.Key("security").BeginArray();
    for (const std::string_view scheme : {"password", "token"}) {
      out.BeginObject().Key(scheme).BeginArray().EndArray().EndObject();
    }
    out.EndArray().Key("tags").BeginArray();
    for (const Page& page : api.Pages) {
      WriteTag(page.Sections.front().Title, text::TrimSpace(page.Sections.front().Text));
    }
    out.EndArray().Key("paths").BeginObject();
    std::set<std::string> written;
    for (const Operation& first : api.Operations) {
      const std::string path = PathOf(first.Route.Pattern);
      if (!written.insert(path).second) {
        continue;
      }
      out.Key(path).BeginObject();
      for (const Operation& operation : api.Operations) {
        if (PathOf(operation.Route.Pattern) == path) {
          out.Key(text::AsciiLower(operation.Route.Method));
          WriteOperation(operation);
        }
      }
      out.EndObject();
    }
    out.EndObject().Key("components").BeginObject().Key("schemas").BeginObject();
    for (const auto& [name, type] : api.Types) {
      out.Key(name);
      WriteSchema(type);
    }
    out.EndObject().Key("securitySchemes").BeginObject();
    for (const auto& [name, scheme] : {std::pair("password", "basic"), std::pair("token", "bearer")}) {
      out.Key(name).BeginObject().Key("type").String("http").Key("scheme").String(scheme).EndObject();
    }
    out.EndObject().EndObject().EndObject();
    return MUST(out.Finish()) + "\n";
  }

 private:
  void WriteTag(std::string_view name, std::string_view text) {
    out.BeginObject().Key("name").String(name).Key("description").String(text).EndObject();
  }

  void WriteOperation(const Operation& operation) {
    const std::string id = OperationID(operation.Route);
    out.BeginObject().Key("operationId").String(id);
    out.Key("tags").BeginArray().String(operation.Page).EndArray();
    out.Key("summary").String(operation.Title);
    const std::string_view callers = text::TrimSpace(operation.Callers);
    out.Key("description")
        .String(text::TrimSpace(operation.Text.starts_with(NamesCallers)
                                    ? text::Concat(operation.Text, "\n\n", callers)
                                    : text::Concat(callers, "\n\n", operation.Text)));
    if (operation.Callers.starts_with("For everybody")) {
      out.Key("security").BeginArray().EndArray();
    }
    if (!operation.Parameters.empty()) {
      out.Key("parameters").BeginArray();
      for (const Parameter& parameter : operation.Parameters) {
        WriteParameter(parameter);
      }
      out.EndArray();
    }
    if (!operation.Body.Type.empty()) {
      out.Key("requestBody").BeginObject().Key("required").Bool(true);
      // Client generators name the type after it.
      const std::string title = text::Concat(text::AsciiUpper(id.substr(0, 1)), id.substr(1), "Request");
      WriteContent(operation.MediaType, operation.Body, operation.Example, title);
      out.EndObject();
    }
    out.Key("responses").BeginObject();
    for (const auto& [status, response] : operation.Responses) {
      WriteResponse(std::to_string(status), response);
    }
    WriteResponse("default", {.Text = "Refused", .Body = {.Type = "Refusal"}});
    out.EndObject().EndObject();
  }

  void WriteParameter(const Parameter& parameter) {
    out.BeginObject().Key("name").String(parameter.Name).Key("in").String(parameter.IsInPath ? "path" : "query");
    if (parameter.IsNeeded) {
      out.Key("required").Bool(true);
    }
    if (!parameter.Value.Text.empty()) {
      out.Key("description").String(parameter.Value.Text);
    }
    Schema bare = parameter.Value;
    bare.Text.clear();
    out.Key("schema");
    WriteSchema(bare);
    if (!parameter.Example.empty()) {
      out.Key("example");
      const bool isList = parameter.Value.Type == "list";
      const std::string& type = isList ? parameter.Value.Element[0].Type : parameter.Value.Type;
      const std::string example =
          type == "integer" || type == "boolean" ? parameter.Example : MUST(json::Marshal(parameter.Example));
      out.Raw(isList ? text::Concat("[", example, "]") : example);
    }
    out.EndObject();
  }

  void WriteResponse(std::string_view status, const Response& response) {
    out.Key(status).BeginObject().Key("description").String(response.Text.empty() ? "Refused" : response.Text);
    if (!response.Body.Type.empty()) {
      WriteContent(response.MediaType, response.Body, response.Example);
    }
    out.EndObject();
  }

  void WriteContent(std::string_view type, const Schema& schema, std::string_view example,
                    std::string_view title = {}) {
    out.Key("content").BeginObject().Key(type).BeginObject().Key("schema");
    WriteSchema(schema, title);
    if (type == "text/plain" && !example.empty()) {
      out.Key("example").String(example);
    } else {
      WriteExample(example);
    }
    out.EndObject().EndObject();
  }

  /// In the lines of the page, which are fewer than the document's would be.
  void WriteExample(std::string_view json) {
    if (!json.empty() && !out.Key("example").Verbatim(json)) {
      errors::Fail("docs/api: no JSON: %.200q", json);
    }
  }

  /// Only a type without a name gets the title.
  void WriteSchema(const Schema& schema, std::string_view title = {}) {
    static const std::map<std::string_view, std::pair<std::string_view, std::string_view>> plain = {
        {"text", {"string", ""}},      {"time", {"string", "date-time"}}, {"integer", {"integer", "int64"}},
        {"number", {"number", ""}},    {"boolean", {"boolean", ""}},      {"list", {"array", ""}},
        {"object", {"object", ""}},    {"map", {"object", ""}},           {"image", {"string", "binary"}},
        {"file", {"string", "binary"}}};
    out.BeginObject();
    const auto found = plain.find(schema.Type);
    if (found != plain.end()) {
      const auto& [type, format] = found->second;
      if (!title.empty()) {
        out.Key("title").String(title);
      }
      out.Key("type").String(type);
      if (!format.empty()) {
        out.Key("format").String(format);
      }
      if (schema.MayBeNull) {
        out.Key("nullable").Bool(true);
      }
    } else if (api.Types.contains(schema.Type)) {
      // Nothing may stand beside a reference.
      const bool isAlone = schema.Text.empty();
      if (!isAlone) {
        out.Key("allOf").BeginArray().BeginObject();
      }
      out.Key("$ref").String(text::Concat("#/components/schemas/", schema.Type));
      if (!isAlone) {
        out.EndObject().EndArray();
      }
    }
    if (!schema.Text.empty()) {
      out.Key("description").String(schema.Text);
    }
    if (schema.Type == "list" || schema.Type == "map") {
      out.Key(schema.Type == "list" ? "items" : "additionalProperties");
      WriteSchema(schema.Element.at(0));
    } else if (schema.Type == "object") {
      WriteFields(schema.Fields);
    }
    WriteExample(schema.Example);
    out.EndObject();
  }

  void WriteFields(const std::vector<Field>& fields) {
    if (std::ranges::any_of(fields, &Field::IsNeeded)) {
      out.Key("required").BeginArray();
      for (const Field& field : fields) {
        if (field.IsNeeded) {
          out.String(field.Name);
        }
      }
      out.EndArray();
    }
    out.Key("properties").BeginObject();
    for (const Field& field : fields) {
      out.Key(field.Name);
      WriteSchema(field.Value);
    }
    out.EndObject();
  }

  const API& api;
  json::Writer out{{.Escape = json::Escaping::Plain, .Indent = true}};
};

}  // namespace

std::string API::OpenAPI() const {
  return Document(*this).Write();
}

}  // namespace lumeris::reference
