/*
 * Ties the fields of a plugin.json to their JSON keys, and answers the questions that the model
 * types offer about themselves. The descriptions carry no checks of their own: whether a type or a
 * signature is a known one is asked separately, through the IsValid methods. Those compare whole
 * texts against short lists, while the dashboard methods pick out entries by their type text.
 */
#include "pkg/plugins/models.h"

#include <algorithm>
#include <iterator>

namespace lumeris::plugins {

// These are described as plain strings, with no list of allowed values. Code that needs a known
// value has to ask IsValid, which Type, SignatureStatus and SignatureType have.
DESCRIBE_AS(Type, std::string);
DESCRIBE_AS(Class, std::string);
DESCRIBE_AS(ReleaseState, std::string);
DESCRIBE_AS(SignatureStatus, std::string);
DESCRIBE_AS(SignatureType, std::string);

DESCRIBE(InfoLink, FIELD(Name, .json = "name"), FIELD(URL, .json = "url"));

DESCRIBE(Logos, FIELD(Small, .json = "small"), FIELD(Large, .json = "large"));

// What follows the comma is an option and not part of the key, as in Go's struct tags: Time
// belongs to "time".
DESCRIBE(BuildInfo, FIELD(Time, .json = "time,omitempty"), FIELD(Repo, .json = "repo,omitempty"),
         FIELD(Branch, .json = "branch,omitempty"), FIELD(Hash, .json = "hash,omitempty"));

DESCRIBE(Screenshots, FIELD(Name, .json = "name"), FIELD(Path, .json = "path"));

DESCRIBE(Info, FIELD(Author, .json = "author"), FIELD(Description, .json = "description"),
         FIELD(Links, .json = "links"), FIELD(Logos, .json = "logos"), FIELD(Build, .json = "build"),
         FIELD(Screenshots, .json = "screenshots"), FIELD(Version, .json = "version"),
         FIELD(Updated, .json = "updated"));

DESCRIBE(Dependency, FIELD(ID, .json = "id"), FIELD(Type, .json = "type"), FIELD(Name, .json = "name"),
         FIELD(Version, .json = "version"));

DESCRIBE(Dependencies, FIELD(ZephrinDependency, .json = "zephrinDependency"),
         FIELD(ZephrinVersion, .json = "zephrinVersion"), FIELD(Plugins, .json = "plugins"));

DESCRIBE(Includes, FIELD(Name, .json = "name"), FIELD(Path, .json = "path"), FIELD(Type, .json = "type"),
         FIELD(Component, .json = "component"), FIELD(Role, .json = "role"), FIELD(AddToNav, .json = "addToNav"),
         FIELD(DefaultNav, .json = "defaultNav"), FIELD(Slug, .json = "slug"), FIELD(Icon, .json = "icon"),
         FIELD(UID, .json = "uid"), FIELD(ID, .json = "-"));

DESCRIBE(URLParam, FIELD(Name, .json = "name"), FIELD(Content, .json = "content"));

DESCRIBE(JWTTokenAuth, FIELD(Url, .json = "url"), FIELD(Scopes, .json = "scopes"), FIELD(Params, .json = "params"));

// TokenAuth and JwtTokenAuth share one C++ type but have separate keys. Both are optional, so a
// route without either stays distinct from one with empty settings.
DESCRIBE(Route, FIELD(Path, .json = "path"), FIELD(Method, .json = "method"), FIELD(ReqRole, .json = "reqRole"),
         FIELD(URL, .json = "url"), FIELD(URLParams, .json = "urlParams"), FIELD(Headers, .json = "headers"),
         FIELD(AuthType, .json = "authType"), FIELD(TokenAuth, .json = "tokenAuth"),
         FIELD(JwtTokenAuth, .json = "jwtTokenAuth"), FIELD(Body, .json = "body"));

// Table belongs to the key "tables", so the key can't be derived from the field's name here.
DESCRIBE(JSONData, FIELD(ID, .json = "id"), FIELD(Type, .json = "type"), FIELD(Name, .json = "name"),
         FIELD(Info, .json = "info"), FIELD(Dependencies, .json = "dependencies"), FIELD(Includes, .json = "includes"),
         FIELD(State, .json = "state,omitempty"), FIELD(Category, .json = "category"),
         FIELD(HideFromList, .json = "hideFromList,omitempty"), FIELD(Preload, .json = "preload"),
         FIELD(Backend, .json = "backend"), FIELD(Routes, .json = "routes"),
         FIELD(SkipDataQuery, .json = "skipDataQuery"), FIELD(AutoEnabled, .json = "autoEnabled"),
         FIELD(Annotations, .json = "annotations"), FIELD(Metrics, .json = "metrics"),
         FIELD(Alerting, .json = "alerting"), FIELD(Explore, .json = "explore"), FIELD(Table, .json = "tables"),
         FIELD(Logs, .json = "logs"), FIELD(Tracing, .json = "tracing"),
         FIELD(QueryOptions, .json = "queryOptions,omitempty"), FIELD(BuiltIn, .json = "builtIn,omitempty"),
         FIELD(Mixed, .json = "mixed,omitempty"), FIELD(Streaming, .json = "streaming"),
         FIELD(SDK, .json = "sdk,omitempty"), FIELD(Executable, .json = "executable,omitempty"));

bool Type::IsValid() const {
  // A new plug-in type needs an entry here besides its constant, or IsValid turns it down.
  const Type known[] = {TypeDataSource, TypePanel, TypeApp, TypeRenderer, TypeSecretsManager};
  return std::ranges::count(known, *this) != 0;
}

bool SignatureType::IsValid() const {
  // Whole texts are compared, so "private" doesn't cover "private-glob" and both are listed. These
  // names have no constants in the header.
  constexpr std::string_view known[] = {"zephrin", "commercial", "community", "private", "private-glob"};
  return std::ranges::count(known, String()) != 0;
}

std::string Includes::DashboardURLPath() const {
  // A dashboard with the UID "abc" gives "/d/abc". A page with the same UID gives "", and so does
  // a dashboard without one, so callers have to expect an empty path.
  return Type == "dashboard" && !UID.empty() ? "/d/" + UID : "";
}

std::vector<Includes> JSONData::DashboardIncludes() const {
  // Inside JSONData the name Includes means the field, which is why the type is written with its
  // namespace.
  std::vector<plugins::Includes> dashboards;
  // The entries are copied, so the result doesn't depend on the manifest afterwards. Dashboards
  // without a UID are among them.
  std::ranges::copy_if(Includes, std::back_inserter(dashboards),
                       [](const plugins::Includes& include) { return include.Type == "dashboard"; });
  return dashboards;
}

bool SignatureStatus::IsValid() const {
  // "internal" isn't "valid": a caller that also accepts built-in plug-ins has to ask IsInternal
  // as well.
  return *this == SignatureValid;
}

bool SignatureStatus::IsInternal() const {
  return *this == SignatureInternal;
}

}  // namespace lumeris::plugins
