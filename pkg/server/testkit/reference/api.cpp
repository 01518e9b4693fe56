#include "pkg/server/testkit/reference/api.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/os/file.h"
#include "base/text/strings.h"
#include "base/time/time.h"

namespace lumeris::reference {
namespace {

using json::Kind;
using json::Value;

/// A row of the table of routes.
struct Row {
  reference::Route Route;  ///< The method "ANY" is every one.
  std::string LeastCaller;
  std::string Setting;
};

std::vector<Row> ReadTable() {
  std::vector<Row> rows;
  for (const std::string& line : text::Split(MUST(os::ReadFile("pkg/server/wiring/testdata/routes.txt")), "\n")) {
    const std::vector<std::string> fields = text::Fields(line);
    if (fields.size() < 4 || !fields[1].starts_with("/api/") || fields[2] == "nobody") {
      continue;
    }
    Row& row = rows.emplace_back(Row{{fields[0], fields[1]}, fields[2], ""});
    for (std::string_view mark : fields) {
      if (text::ConsumePrefix(mark, "if=")) {
        row.Setting = mark;
      }
    }
  }
  return rows;
}

std::string CallersOf(const Row& row, std::string_view text = {}) {
  static const std::map<std::string_view, std::string_view> sentences = {
      {"server-admin", "For administrators of the server."},
      {"admin", "For Admins of the organisation."},
      {"editor", "For Editors."},
      {"member", "For members of the organisation."},
      {"viewer", "For Viewers."},
      {"user", "For whoever has signed in."},
      {"visitor", "For whoever has signed in, and anonymous visitors where they are let in."},
      {"stranger", "For everybody."},
      {"signed-out", "For whoever has not signed in."}};
  const std::string_view callers = text.starts_with(NamesCallers) ? "" : sentences.at(row.LeastCaller);
  return row.Setting.empty() ? std::string(callers)
                             : text::Concat(callers, " Only with the setting `", row.Setting, "`.");
}

bool IsNamed(std::string_view type) {
  return !type.empty() && text::IsAsciiUpper(type.front());
}

/// The schema for a type as pages name it: "integer", "list of text", "map of Team", "[Team]".
Schema SchemaOf(std::string_view type) {
  if (text::ConsumePrefix(type, "[")) {
    return {.Type = "list", .Element = {SchemaOf(text::TrimSuffix(type, "]"))}};
  }
  if (text::ConsumePrefix(type, "list of ")) {
    return {.Type = "list", .Element = {SchemaOf(type)}};
  }
  if (text::ConsumePrefix(type, "map of ")) {
    return {.Type = "map", .Element = {SchemaOf(type)}};
  }
  // An object whose fields nobody knows.
  return type == "object" ? SchemaOf("map of anything") : Schema{.Type = std::string(type)};
}

std::string_view TypeOf(const Value& value) {
  switch (value.GetKind()) {
    case Kind::Bool:
      return "boolean";
    case Kind::Number:
      return value.NumberText().find_first_of(".eE") == std::string::npos ? "integer" : "number";
    case Kind::String:
      return Time::Parse(layouts::RFC3339Nano, *value.AsString()) ? "time" : "text";
    default:
      return "";
  }
}

/// The type that has the values of both.
std::string Common(const std::string& left, std::string_view right) {
  const auto areOf = [&](std::string_view narrow, std::string_view wide) {
    return (left == narrow && right == wide) || (left == wide && right == narrow);
  };
  return left.empty() || left == right ? std::string(right)
         : areOf("integer", "number")  ? "number"
         : areOf("time", "text")       ? "text"
                                       : "anything";
}

Field& FieldOf(Schema& schema, std::string_view name) {
  const auto found = std::ranges::find(schema.Fields, name, &Field::Name);
  return found != schema.Fields.end() ? *found : schema.Fields.emplace_back(Field{.Name = std::string(name)});
}

/// Changes a schema so that it also fits the next value.
void Widen(Schema& schema, json::Reader& reader) {
  if (schema.Type == "anything" || IsNamed(schema.Type)) {
    reader.Skip();
    return;
  }
  switch (reader.Peek()) {
    case Kind::Null:
      schema.MayBeNull = reader.SkipNull();
      break;
    case Kind::Array:
      schema.Type = Common(schema.Type, "list");
      schema.Element.resize(1);
      reader.BeginArray();
      while (reader.NextItem()) {
        Widen(schema.Element[0], reader);
      }
      break;
    case Kind::Object:
      schema.Type = schema.Type == "map" ? "map" : Common(schema.Type, "object");
      reader.BeginObject();
      while (const auto key = reader.NextKey()) {
        Widen(schema.Type == "map" ? schema.Element.at(0) : FieldOf(schema, *key).Value, reader);
      }
      break;
    default:
      schema.Type = Common(schema.Type, TypeOf(reader.ReadValue()));
  }
}

void Widen(Schema& schema, std::string_view json) {
  json::Reader reader(json);
  Widen(schema, reader);
  reader.ExpectEnd();
  if (const Result<> read = reader.Status(); !read) {
    errors::Fail("docs/api: %s in %.200q", read.Err(), json);
  }
}

const Remark* FindRemark(const std::vector<Remark>& remarks, std::string_view name) {
  const auto found = std::ranges::find(remarks, name, &Remark::Name);
  return found != remarks.end() ? &*found : nullptr;
}

Parameter ParameterOf(std::string_view name, const Remark* remark, std::string_view example) {
  const std::string_view type = remark != nullptr && !remark->Type.empty() ? std::string_view(remark->Type)
                                : text::IsAsciiDigits(example)             ? "integer"
                                : example == "true" || example == "false"  ? "boolean"
                                                                           : "text";
  Parameter parameter{.Name = std::string(name), .Value = SchemaOf(type), .Example = std::string(example)};
  if (remark != nullptr) {
    parameter.Value.Text = remark->Text;
    parameter.IsNeeded = remark->IsNeeded;
  }
  return parameter;
}

/// Those of the pattern, with their texts in the first example, and those of the query that a remark explains.
std::vector<Parameter> ParametersOf(const Section& section, const Route& route) {
  std::map<std::string, std::string, std::less<>> shown;
  for (const Exchange& example : section.Examples) {
    const auto parameters = route.Match(example.Method, example.Target);
    if (parameters && shown.empty() && example.IsCarriedOut() && !example.Target.contains("...")) {
      shown.insert(parameters->begin(), parameters->end());
    }
  }
  std::vector<Parameter> parameters;
  for (const std::string_view segment : text::SplitViews(route.Pattern, "/")) {
    if (segment.starts_with(":") || segment == "*") {
      Parameter& parameter =
          parameters.emplace_back(ParameterOf(segment == "*" ? "path" : segment.substr(1),
                                              FindRemark(section.Takes, segment), shown[std::string(segment)]));
      parameter.IsInPath = parameter.IsNeeded = true;
    }
  }
  for (const Remark& remark : section.Takes) {
    if (remark.Name.starts_with("?")) {
      const auto [name, example, _] = text::Cut(std::string_view(remark.Name).substr(1), "=");
      parameters.push_back(ParameterOf(name, &remark, example));
    }
  }
  return parameters;
}

/// Whether an example shows what to send. The fields of a refused one may be wrong, but a text has none.
bool ShowsBody(const Exchange& example) {
  return !example.Body.empty() && (example.Status < 300 || example.BodyType == "text");
}

/// Of a body for which a page has this type. A text that is JSON has none.
std::string_view MediaTypeOf(std::string_view type) {
  return type == "text" ? "text/plain" : type == "image" ? "image/*" : type == "anything" ? "*/*" : "application/json";
}

/// What a refusal says to people: few have it in "error".
std::string ReasonIn(const Exchange& example) {
  if (example.AnswerType == "text") {
    return example.Answer;
  }
  const Value refusal = MUST(json::Parse(example.Answer));
  return std::string(refusal["message"].AsString().value_or(refusal["error"].AsString().value_or("")));
}

/// Makes an API of the pages.
class Builder {
 public:
  explicit Builder(API& api) : api(api) {}

  void Build() {
    for (const Page& page : api.Pages) {
      for (const Section& section : page.Sections) {
        Add(page.Sections.front().Title, section);
      }
    }
    for (const Row& row : table) {
      const bool isKnown = std::ranges::any_of(api.Operations, [&](const Operation& operation) {
        return operation.Route.Pattern == row.Route.Pattern &&
               (row.Route.Method == "ANY" || operation.Route.Method == row.Route.Method);
      });
      if (!isKnown) {
        const std::string method = row.Route.Method == "ANY" ? "POST" : row.Route.Method;
        api.Operations.push_back({.Route = {method, row.Route.Pattern},
                                  .Callers = CallersOf(row),
                                  .Parameters = ParametersOf({}, row.Route)});
      }
    }
  }

 private:
  void Add(const std::string& page, const Section& section) {
    Schema body;
    std::map<int, Response> responses;
    for (const Exchange& example : section.Examples) {
      const bool isOfSection = std::ranges::any_of(
          section.Routes, [&](const Route& route) { return route.Match(example.Method, example.Target).has_value(); });
      if (isOfSection && example.Status != 0) {
        if (ShowsBody(example)) {
          AddShown(body, example.BodyType, example.Body);
        }
        AddAnswer(responses[example.Status], example);
      }
    }
    for (const Remark& remark : section.Takes) {
      if (!remark.Name.starts_with("?") && !remark.Name.starts_with(":")) {
        Explain(body, remark);
      }
    }
    const bool isForm = std::ranges::any_of(body.Fields, [](const Field& field) { return field.Value.Type == "file"; });
    for (const Remark& remark : section.Answers) {
      if (text::IsAsciiDigits(remark.Name)) {
        AddStatus(responses, remark);
        continue;
      }
      for (auto& [status, response] : responses) {
        if (status < 300) {
          Explain(response.Body, remark);
        }
      }
    }
    for (const Route& route : section.Routes) {
      const auto row = std::ranges::find_if(table, [&](const Row& known) {
        return (known.Route.Method == route.Method || known.Route.Method == "ANY") &&
               text::TrimSuffix(known.Route.Pattern, "/") == text::TrimSuffix(route.Pattern, "/");
      });
      if (row == table.end()) {
        errors::Fail("docs/api: there is no route %s %s", route.Method, route.Pattern);
      }
      const auto shown = std::ranges::find_if(section.Examples, [&](const Exchange& example) {
        return ShowsBody(example) && route.Match(example.Method, example.Target);
      });
      api.Operations.push_back({.Route = {route.Method, row->Route.Pattern},
                                .Page = page,
                                .Title = section.Title,
                                .Callers = CallersOf(*row, section.Text),
                                .Text = std::string(text::TrimSpace(section.Text)),
                                .Parameters = ParametersOf(section, route),
                                .Body = body,
                                .MediaType = isForm
                                                 ? "multipart/form-data"
                                                 : MediaTypeOf(shown != section.Examples.end() ? shown->BodyType : ""),
                                .Example = shown != section.Examples.end() ? shown->Body : "",
                                .Responses = responses});
    }
  }

  /// What an example shows belongs to the named type, if there is a name.
  void AddShown(Schema& schema, std::string_view type, std::string_view json) {
    if (type.empty()) {
      Widen(schema, json);
      return;
    }
    schema = SchemaOf(type);
    const bool isList = schema.Type == "list";
    const std::string& name = isList ? schema.Element[0].Type : schema.Type;
    if (!IsNamed(name) || json.empty()) {
      return;
    }
    Schema shown = isList ? Schema{.Type = "list", .Element = {api.Types[name]}} : api.Types[name];
    Widen(shown, json);
    api.Types[name] = isList ? shown.Element[0] : shown;
  }

  void AddAnswer(Response& response, const Exchange& example) {
    if (!example.AnswerType.empty()) {
      response.MediaType = MediaTypeOf(example.AnswerType);
    }
    if (example.Status < 300) {
      response.Text = "Done";
    } else if (!example.Answer.empty()) {
      const std::string reason = ReasonIn(example);
      response.Text += response.Text.empty() ? reason : text::Concat(" / ", reason);
    }
    if (example.Status >= 400 && example.AnswerType.empty()) {
      response.Body = SchemaOf("Refusal");
    } else if (!example.Answer.empty() || !example.AnswerType.empty()) {
      AddShown(response.Body, example.AnswerType, example.Answer);
      std::string& shown = IsNamed(example.AnswerType) ? api.Types[example.AnswerType].Example : response.Example;
      shown = shown.empty() ? example.Answer : shown;
    }
  }

  /// A success that no example shows answers what the others do.
  static void AddStatus(std::map<int, Response>& responses, const Remark& remark) {
    const int status = std::stoi(remark.Name);
    Response usual;
    if (!remark.Type.empty()) {
      usual.Body = SchemaOf(remark.Type);
      usual.MediaType = MediaTypeOf(remark.Type);
    } else if (status >= 400) {
      usual.Body = SchemaOf("Refusal");
    } else if (status < 300 && !responses.empty() && responses.begin()->first < 300) {
      usual.Body = responses.begin()->second.Body;
    }
    std::string& text = responses.try_emplace(status, usual).first->second.Text;
    text += text.empty() ? remark.Text : text::Concat(" / ", remark.Text);
  }

  /// The type itself where a schema names one, so that all who name it see the change.
  Schema& Owned(Schema& schema) { return IsNamed(schema.Type) ? api.Types[schema.Type] : schema; }

  /// The remark's name is a path through objects and lists: "items.permission".
  void Explain(Schema& schema, const Remark& remark) {
    Schema* holder = &Owned(schema);
    Field* field = nullptr;
    for (const std::string_view name : text::SplitViews(remark.Name, ".")) {
      while (holder->Type == "list") {
        holder = &Owned(holder->Element.at(0));
      }
      holder->Type = "object";
      field = &FieldOf(*holder, name);
      holder = &Owned(field->Value);
    }
    if (remark.Type == "map") {
      // The example's keys are only samples.
      const Schema sample = field->Value.Fields.at(0).Value;
      field->Value = {.Type = "map", .Element = {sample}};
    } else if (!remark.Type.empty()) {
      Schema told = SchemaOf(remark.Type);
      NameShown(told, field->Value);
      field->Value = std::move(told);
    } else if (field->Value.Type.empty()) {
      errors::Fail("docs/api: neither an example nor a remark tells the type of %q", remark.Name);
    }
    field->Value.Text = remark.Text;
    field->Value.MayBeNull |= remark.MayBeNull;
    field->IsNeeded |= remark.IsNeeded;
  }

  /// A type gets its first fields from the example that shows it under this name.
  void NameShown(const Schema& told, const Schema& shown) {
    if (told.Type == "list" && shown.Type == "list") {
      NameShown(told.Element[0], shown.Element[0]);
    } else if (IsNamed(told.Type) && shown.Type == "object") {
      api.Types.try_emplace(told.Type, shown);
    }
  }

  API& api;
  const std::vector<Row> table = ReadTable();
};

/// Fails where a schema names a type that no example shows.
void RequireTypes(const API& api, const Schema& schema) {
  if (IsNamed(schema.Type) && !api.Types.contains(schema.Type)) {
    errors::Fail("docs/api: no example shows the type %s", schema.Type);
  }
  for (const Schema& element : schema.Element) {
    RequireTypes(api, element);
  }
  for (const Field& field : schema.Fields) {
    RequireTypes(api, field.Value);
  }
}

/// Any route may answer with these: what was sent is wrong, or names something that isn't there; the caller is unknown
/// or has no permission; the server has failed.
bool IsCommonRefusal(int status) {
  return (status >= 400 && status <= 404) || status >= 500;
}

}  // namespace

API::API(std::vector<Page> pages) : Pages(std::move(pages)) {
  Types["Refusal"] = {.Type = "object",
                      .Text = "Why a call was refused. Some refusals have more members.",
                      .Fields = {{"message", {.Type = "text", .Text = "For people."}},
                                 {"status", {.Type = "anything", .Text = "For programs, such as \"name-exists\"."}},
                                 {"error", {.Type = "text", .Text = "More, for developers. Not in production."}},
                                 {"traceID", {.Type = "text", .Text = "Finds the request in traces."}}}};
  Builder(*this).Build();
  for (const auto& [name, type] : Types) {
    RequireTypes(*this, type);
  }
  for (const Operation& operation : Operations) {
    RequireTypes(*this, operation.Body);
    for (const auto& [status, response] : operation.Responses) {
      RequireTypes(*this, response.Body);
    }
  }
}

const API& API::Documented() {
  static const API api(ReadPages());
  return api;
}

const Operation* API::Find(std::string_view method, std::string_view target) const {
  const Operation* found = nullptr;
  size_t fewest = SIZE_MAX;
  for (const Operation& operation : Operations) {
    const auto parameters = operation.Route.Match(method, target);
    if (parameters && parameters->size() < fewest) {
      fewest = parameters->size();
      found = &operation;
    }
  }
  return found;
}

const Schema& API::Resolved(const Schema& schema) const {
  return IsNamed(schema.Type) ? Types.at(schema.Type) : schema;
}

std::string API::Misfit(const Schema& named, const Value& value) const {
  const Schema& schema = Resolved(named);
  if (schema.Type == "anything" || schema.Type.empty() || (value.IsNull() && (schema.MayBeNull || named.MayBeNull))) {
    return "";
  }
  const std::string_view type = value.IsArray()        ? "list"
                                : !value.IsObject()    ? TypeOf(value)
                                : schema.Type == "map" ? "map"
                                                       : "object";
  if (Common(schema.Type, type) != schema.Type) {
    return text::Format(" is %s in place of %s", MUST(json::Marshal(value)), schema.Type);
  }
  for (size_t i = 0; i < value.Items().size(); ++i) {
    if (const std::string misfit = Misfit(schema.Element.at(0), value.At(i)); !misfit.empty()) {
      return text::Format("[%d]%s", i, misfit);
    }
  }
  for (const json::Member& member : value.Members()) {
    const auto field = std::ranges::find(schema.Fields, member.Key(), &Field::Name);
    const std::string misfit = schema.Type == "map"           ? Misfit(schema.Element.at(0), member.GetValue())
                               : field != schema.Fields.end() ? Misfit(field->Value, member.GetValue())
                                                              : " is not told of";
    if (!misfit.empty()) {
      return text::Concat(".", member.Key(), misfit);
    }
  }
  return "";
}

std::string API::Contradiction(std::string_view method, std::string_view target, int status,
                               std::string_view body) const {
  const Operation* operation = Find(method, target);
  if (operation == nullptr || operation->Responses.empty() || IsCommonRefusal(status)) {
    return "";
  }
  if (operation->Responses.begin()->second.Body.Type == "anything") {
    return "";  // A plug-in answers, and also chooses the status.
  }
  const auto response = operation->Responses.find(status);
  if (response == operation->Responses.end()) {
    return text::Format("the status %d", status);
  }
  const Result<Value> answer = json::Parse(body);
  const bool isJSON = response->second.MediaType == "application/json";
  return answer && status < 400 && isJSON ? Misfit(response->second.Body, *answer) : "";
}

}  // namespace lumeris::reference
