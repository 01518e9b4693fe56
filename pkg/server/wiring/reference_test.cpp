// Runs the examples of docs/api, each page on a server of its own, and writes public/openapi3.json.

#include <set>

#include "base/json/json.h"
#include "base/ldapclient/testkit/slapd.h"
#include "base/os/file.h"
#include "base/regex/regex.h"
#include "base/text/strings.h"
#include "base/time/time.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/models/req_context.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/testkit/reference/api.h"
#include "pkg/server/wiring/search.h"
#include "pkg/services/accesscontrol/role_registry.h"
#include "pkg/services/ldap/testkit/config.h"
#include "pkg/services/live/pipeline/testkit/data_folder.h"
#include "pkg/services/searchV2/search.h"
#include "pkg/web/input_observer.h"

namespace lumeris::wiring {
namespace {

using json::Value;
using pipeline::testkit::DataFolder;
using reference::API;
using reference::Exchange;
using reference::Field;
using reference::Operation;
using reference::Page;
using reference::Schema;
using reference::Section;
using testing::IsEmpty;
using testkit::Answer;
using testkit::Caller;
using testkit::Console;

/// With all routes that a page tells of.
constexpr const char* Settings =
    "[quota]\nenabled = true\n[users]\nallow_sign_up = true\n[feature_toggles]\nenable = "
    "publicDashboards,live-pipeline,storage,panelTitleSearch,dashboardComments,annotationComments,"
    "dashboardPreviewsAdmin,export,showFeatureFlagsInUI\n";

/// The last three toggles count only with this, and then refusals say more.
constexpr std::string_view InDevelopment = "app_mode = development\n[feature_toggles]\ndashboardPreviews = true\n";

/// What pages ask for in their introductions, and the settings for it.
constexpr std::pair<std::string_view, std::string_view> Requests[] = {
    {"`app_mode = development`", InDevelopment},
    {"`[auth.ldap]`", ldap::testkit::Enabled},
    // Only one of the two kinds of alerting runs at a time.
    {"`enabled = false` under `[unified_alerting]`", "force_migration = true\n[unified_alerting]\nenabled = false\n"}};

std::string SettingsWith(const DataFolder& folder) {
  return text::Concat(Settings, "[paths]\ndata = ", folder.Path(), "\n");
}

std::string SettingsFor(const Page& page, const DataFolder& folder) {
  std::string settings;
  for (const auto& [request, answer] : Requests) {
    settings += page.Introduces(request) ? answer : "";
  }
  return settings + SettingsWith(folder);
}

bool AreTimes(const Value& left, const Value& right) {
  constexpr int64_t year2020 = 1'577'836'800;  // Or milliseconds of a later one.
  if (left.IsNumber() && right.IsNumber()) {
    return left.AsInt64().value_or(0) > year2020 && right.AsInt64().value_or(0) > year2020;
  }
  return left.IsString() && right.IsString() && Time::Parse(layouts::RFC3339Nano, *left.AsString()) &&
         Time::Parse(layouts::RFC3339Nano, *right.AsString());
}

/// Where an answer isn't what the page shows. "..." stands for any text, whose first one becomes `unforeseen`, and a
/// time for any other.
std::string Difference(const Value& shown, const Value& actual, std::string& unforeseen) {
  if (shown == "..." && actual.IsString()) {
    unforeseen = unforeseen.empty() ? *actual.AsString() : unforeseen;
    return "";
  }
  if (shown == actual || AreTimes(shown, actual)) {
    return "";
  }
  if (shown.IsArray() && actual.IsArray() && shown.Size() == actual.Size()) {
    for (size_t i = 0; i < shown.Size(); ++i) {
      if (const std::string difference = Difference(shown.At(i), actual.At(i), unforeseen); !difference.empty()) {
        return text::Format("[%d]%s", i, difference);
      }
    }
    return "";
  }
  if (shown.IsObject() && actual.IsObject()) {
    std::set<std::string_view> keys;
    for (const Value* object : {&shown, &actual}) {
      for (const json::Member& member : object->Members()) {
        keys.insert(member.Key());
      }
    }
    for (const std::string_view key : keys) {
      const std::string difference = shown.Find(key) == nullptr    ? " is missing on the page"
                                     : actual.Find(key) == nullptr ? " is not answered"
                                                                   : Difference(shown[key], actual[key], unforeseen);
      if (!difference.empty()) {
        return text::Concat(".", key, difference);
      }
    }
    return "";
  }
  return text::Format(" is %s", MUST(json::Marshal(actual)));
}

/// The page's word for a plain kind of fields; empty for any other, which a hook may read in several forms.
std::string_view PlainType(const records::Type& type) {
  using records::Kind;
  return type.hooks.ReadJSON != nullptr                                   ? ""
         : type.kind == Kind::Text                                        ? "text"
         : type.kind == Kind::Bool                                        ? "boolean"
         : records::IsFloat(type.kind)                                    ? "number"
         : records::IsSigned(type.kind) || records::IsUnsigned(type.kind) ? "integer"
                                                                          : "";
}

/// Finds the fields that a handler reads into a type and no page tells of, or not rightly.
class Comparison {
 public:
  void Compare(const records::Type& type, const Schema& named, const std::string& path) {
    const Schema& schema = API::Documented().Resolved(named);
    if (!compared.emplace(&type, &schema).second) {
      return;  // A type that holds itself.
    }
    const std::string_view plain = PlainType(type);
    const bool isText = plain == "text" && schema.Type == "time";
    if (!plain.empty() && !schema.Type.empty() && schema.Type != plain && !isText) {
      Misfits.push_back(text::Format("%s is %s, not %s", path, plain, schema.Type));
    }
    if (type.hooks.ReadJSON != nullptr) {
      return;
    }
    if (type.kind == records::Kind::Optional) {
      Compare(type.element(), schema, path);
    } else if (schema.Type == "list" && type.element != nullptr) {
      Compare(type.element(), schema.Element.at(0), path);
    } else if (schema.Type == "object") {
      CompareFields(type, schema, path);
    }
  }

  std::vector<std::string> Misfits;

 private:
  void CompareFields(const records::Type& type, const Schema& schema, const std::string& path) {
    for (const records::Field& field : type.fields) {
      const auto [key, option, _] = text::Cut(field.tags.json, ",");
      const std::string name(key.empty() ? field.name : key);
      const auto found = std::ranges::find_if(
          schema.Fields, [&](const Field& known) { return text::AsciiEqualFold(known.Name, name); });
      if (field.IsEmbedded() || option == "inline") {
        CompareFields(field.type(), schema, path);
      } else if (name != "-" && found == schema.Fields.end()) {
        Misfits.push_back(text::Concat(path, ".", name));
      } else if (name != "-") {
        Compare(field.type(), found->Value, text::Concat(path, ".", name));
      }
    }
  }

  std::set<std::pair<const records::Type*, const Schema*>> compared;
};

/// Whether the handler refuses a request without a field that the page calls needed, and one with a value of another
/// kind, which shows that it reads the field.
void ExpectFieldsAreRead(Caller& caller, const Exchange& example, const Schema& schema) {
  const Value body = MUST(json::Parse(example.Body));
  const auto expectRefusal = [&](const Value& spoilt, std::string_view field, std::string_view means) {
    const Answer answer = caller.Do(example.Method, example.Target, MUST(json::Marshal(spoilt)));
    EXPECT_GE(answer.Status, 400) << field << " " << means << ": " << testing::PrintToString(answer);
  };
  for (const Field& field : schema.Fields) {
    const std::string& type = field.Value.Type;
    const bool takesAnything = type == "anything" || (type == "map" && field.Value.Element[0].Type == "anything");
    if (!takesAnything) {
      const bool isPlain =
          type == "text" || type == "time" || type == "integer" || type == "number" || type == "boolean";
      Value spoilt = body.DeepCopy();
      spoilt.Set(field.Name, isPlain ? Value::Object({{"a", 7}}) : Value(7));
      expectRefusal(spoilt, field.Name, "is not read");
    }
    if (field.IsNeeded) {
      Value spoilt = body.DeepCopy();
      spoilt.Erase(field.Name);
      expectRefusal(spoilt, field.Name, "is not needed");
    }
  }
}

/// An answer as pages show it: in lines, and with "..." for what differs from server to server.
std::string Written(const Answer& answer, std::string_view type) {
  if (type == "text" || type == "image" || answer.Body.empty()) {
    return type == "text" ? std::string(text::TrimSpace(answer.Body)) : "";
  }
  static const auto unforeseen = regex::Regex::MustCompile(
      R"re(("(?:code|accessToken|key|deleteKey)":)"[\w=]{20,}"|("(?:url|deleteUrl)":)"http://localhost[^"]*")re"
      R"re(|("uid":)"[\w-]{14}"|"[0-9a-f]{8}-[0-9a-f-]{27}")re");
  static const auto piece = regex::Regex::MustCompile(R"re((?:"(?:\\.|[^"\\])*"|[^",])+,?|,)re");
  std::string text = MUST(json::Writer().Raw(answer.Body).Finish());
  text = unforeseen.ReplaceAll(text, R"($1$2$3"...")");
  for (const auto& [escape, plain] : {std::pair("003c", "<"), std::pair("003e", ">"), std::pair("0026", "&")}) {
    text = regex::Regex::MustCompile(text::Concat(R"(([^\\])\\u)", escape)).ReplaceAll(text, text::Concat("$1", plain));
  }
  std::string lines;
  size_t width = 0;
  for (const regex::Match& match : piece.FindAll(text)) {
    const std::string_view part = match[0];
    if (width > 0 && width + part.size() > 116) {
      lines += "\n ";
      width = 1;
    }
    lines += part;
    width += part.size();
  }
  return lines;
}

TEST(Reference, TellsOfEveryRoute) {
  std::vector<std::string> untold;
  for (const Operation& operation : API::Documented().Operations) {
    if (operation.Page.empty()) {
      untold.push_back(text::Concat(operation.Route.Method, " ", operation.Route.Pattern));
    }
  }
  EXPECT_THAT(untold, IsEmpty()) << "have no section in docs/api";
}

/// Says which permission a route asks for, if any, as the server tells somebody who has none.
std::string PermissionFor(const Operation& operation, Caller& nobody) {
  static const auto parameter = regex::Regex::MustCompile(R"(:\w+|\*)");
  static const auto permissions = regex::Regex::MustCompile(R"re(Permissions needed: ([^"]+)")re");
  const std::string target = parameter.ReplaceAllLiteral(operation.Route.Pattern, "1");
  const std::string refusal = nobody.Do(operation.Route.Method, target).Body;
  const auto match = permissions.Find(refusal);
  if (!match) {
    return "";
  }
  std::string_view needed = (*match)[1];
  const bool isAny = text::ConsumePrefix(needed, "any of ");
  return text::Concat(" It takes ", isAny ? "one of the permissions" : "the permission", " `",
                      text::ReplaceAll(needed, ", ", "`, `"), "`.");
}

TEST(Reference, IsInTheDocumentForTools) {
  constexpr std::string_view path = "public/openapi3.json";
  const DataFolder folder;
  Console console(text::Concat(InDevelopment, SettingsWith(folder)));
  MUST(console.Services().RoleRegistry->RegisterFixedRoles({}));
  Caller nobody = console.As(console.NewUser("nobody", ""));
  nobody.Watch = {};
  API api = API::Documented();
  for (Operation& operation : api.Operations) {
    operation.Callers += PermissionFor(operation, nobody);
  }
  const std::string document = api.OpenAPI();
  if (document != os::ReadFile(path).Or("")) {
    MUST(os::WriteFile(path, document));
    ADD_FAILURE() << path << " was not what docs/api says. It has been written anew: look at the difference.";
  }
}

/// A new server, on which the examples of a page are carried out one after the other.
class Walk {
 public:
  explicit Walk(const Page& page) : page(page) {
    unwatched.Watch = {};
    if (page.Introduces("[auth.ldap]")) {
      directory.emplace();
      console.Folder.Write("ldap.toml",
                           text::Concat(ldap::testkit::TableFor(directory->Port), ldap::testkit::Mappings));
    }
    // Waits for the index, without which the search finds nothing.
    console.Services().Search->Service->DoDashboardQuery({}, backend::User{.Login = console.Admin().Login}, 1, {});
  }

  /// Holds the page against what the server answers, and against what its handlers take from their requests.
  void Check() {
    ForEachExample([this](const Exchange& example) {
      const Operation* operation = API::Documented().Find(example.Method, example.Target);
      const bool isInAPI = operation != nullptr;
      if (isInAPI && example.Status < 300 && !example.Body.empty() && example.BodyType != "text" &&
          seen.insert(operation).second) {
        ExpectFieldsAreRead(unwatched, example, API::Documented().Resolved(operation->Body));
      }
      bodyType = nullptr;
      parameters.clear();
      const Answer answer = admin.Do(example.Method, example.Target, example.Body);
      EXPECT_EQ(answer.Status, example.Status) << answer.Body;
      if (isInAPI) {
        ExpectInputIsExplained(*operation);
      }
      EXPECT_EQ(Compare(example, answer), "") << answer.Body;
    });
    for (const Section& section : page.Sections) {
      for (const reference::Remark& remark : section.Takes) {
        const std::string name(text::Trim(text::Cut(remark.Name, "=").Before, "?"));
        EXPECT_TRUE(!remark.Name.starts_with("?") || !read.contains(section.Title) ||
                    read[section.Title].contains(name))
            << section.Title << ": ?" << name << " is not read";
      }
    }
  }

  /// The text of the page with an answer in place of each "?".
  std::string FillIn(std::string text) {
    ForEachExample([&](const Exchange& example) {
      const Answer answer = unwatched.Do(example.Method, example.Target, example.Body);
      if (example.Status != 0) {
        Compare(example, answer);
        return;
      }
      const std::string& type = example.AnswerType;
      const std::string written = Written(answer, type);
      Compare({.AnswerType = type, .Answer = written}, answer);
      const size_t question = text.find("\n?") + 1;
      text.replace(question, text.find('\n', question) - question,
                   text::Concat(std::to_string(answer.Status), type.empty() ? "" : " ", type,
                                written.empty() ? "" : "\n", written));
    });
    return text;
  }

 private:
  void ForEachExample(const std::function<void(const Exchange& example)>& visit) {
    for (const Section& section : page.Sections) {
      for (Exchange example : section.Examples) {
        if (!example.IsCarriedOut()) {
          continue;
        }
        // In a request, "..." is the text that it stood for in an answer.
        example.Target = text::ReplaceAll(example.Target, "...", unforeseen);
        example.Body = text::ReplaceAll(example.Body, "...", unforeseen);
        SCOPED_TRACE(text::Concat(section.Title, ": ", example.Method, " ", example.Target, " ", example.Body));
        visit(example);
      }
    }
  }

  std::string Compare(const Exchange& example, const Answer& answer) {
    if (example.Answer.empty()) {
      return "";
    }
    std::string text;
    const bool isText = example.AnswerType == "text";
    const Value shown = isText ? Value(example.Answer) : MUST(json::Parse(example.Answer));
    const Value actual = isText ? Value(std::string(text::TrimSpace(answer.Body))) : answer.Json();
    const std::string difference = Difference(shown, actual, text);
    unforeseen = text.empty() ? unforeseen : text;
    return difference;
  }

  void ExpectInputIsExplained(const Operation& operation) {
    Comparison comparison;
    if (bodyType != nullptr) {
      comparison.Compare(*bodyType, operation.Body, "body");
    }
    for (const std::string& name : parameters) {
      if (std::ranges::find(operation.Parameters, name, &reference::Parameter::Name) == operation.Parameters.end()) {
        comparison.Misfits.push_back("?" + name);
      }
    }
    EXPECT_THAT(comparison.Misfits, IsEmpty()) << "is read";
    read[operation.Title].merge(parameters);
  }

  /// The administrator, on a server that notes what its handlers take from their requests.
  Caller SignedIn() {
    console.Services().RouteRegister->ForEach([this](std::string_view, std::string_view, web::Handlers& chain) {
      chain.insert(chain.end() - 1, [this](models::ReqContext& c) {
        c.Req().Context = c.Ctx().With(web::InputObserverKey,
                                       {.Parameter = [this](std::string_view name) { parameters.emplace(name); },
                                        .Body = [this](const records::Type& type) { bodyType = &type; }});
      });
    });
    return console.As(console.Admin());
  }

  const Page& page;
  std::string unforeseen;  ///< What the last "..." of an answer stood for.
  std::set<const Operation*> seen;
  std::map<std::string, std::set<std::string>> read;  ///< The parameters, by the title of the section.

  // What the last handler has taken.
  const records::Type* bodyType = nullptr;
  std::set<std::string> parameters;

  const DataFolder folder;
  std::optional<ldapclient::testkit::Slapd> directory;
  Console console{SettingsFor(page, folder)};
  Caller admin = SignedIn();
  Caller unwatched = admin;  ///< Whose answers nobody holds against docs/api.
};

TEST(Reference, ShowsWhatTheServerAnswers) {
  const std::vector<Page> pages = reference::ReadPages();
  for (const Page& page : pages) {
    if (const std::string text = MUST(os::ReadFile(page.Path)); text.contains("\n?")) {
      MUST(os::WriteFile(page.Path, Walk(page).FillIn(text)));
      ADD_FAILURE() << page.Path << " had questions. The answers stand there now: read them, and run this again.";
    }
  }
  for (const Page& page : HasFailure() ? std::vector<Page>() : pages) {
    SCOPED_TRACE(page.Path);
    Walk(page).Check();
  }
}

}  // namespace
}  // namespace lumeris::wiring
