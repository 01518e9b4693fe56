/*
 * Ties each member of the plug-in manifest's records to its key in the JSON text. Members that are
 * optional in the header carry omitempty, so an unset one leaves no key; plain members are written
 * even when empty. Changing a member between plain and optional therefore means changing its FIELD
 * too, and changing a key's spelling cuts the link to existing manifests.
 */
#include "pkg/coremodel/pluginmeta/model.h"

namespace lumeris::coremodel::pluginmeta {

// All four keys are written for every dependency, with empty texts where nothing was set.
DESCRIBE(Dependency, FIELD(Id, .json = "id"), FIELD(Name, .json = "name"), FIELD(Type, .json = "type"),
         FIELD(Version, .json = "version"));

// Two keys look alike: zephrinDependency is a plain member and always written, zephrinVersion is
// optional and may be missing.
DESCRIBE(Dependencies, FIELD(ZephrinDependency, .json = "zephrinDependency"),
         FIELD(Plugins, .json = "plugins,omitempty"), FIELD(ZephrinVersion, .json = "zephrinVersion,omitempty"));

DESCRIBE(EnterpriseFeatures, FIELD(HealthDiagnosticsErrors, .json = "healthDiagnosticsErrors,omitempty"));

// Only type is certain to appear; an include with nothing else set is written with that single
// key.
DESCRIBE(Include, FIELD(AddToNav, .json = "addToNav,omitempty"), FIELD(Component, .json = "component,omitempty"),
         FIELD(DefaultNav, .json = "defaultNav,omitempty"), FIELD(Icon, .json = "icon,omitempty"),
         FIELD(Name, .json = "name,omitempty"), FIELD(Path, .json = "path,omitempty"),
         FIELD(Role, .json = "role,omitempty"), FIELD(Type, .json = "type"), FIELD(Uid, .json = "uid,omitempty"));

DESCRIBE(Author, FIELD(Email, .json = "email,omitempty"), FIELD(Name, .json = "name,omitempty"),
         FIELD(Url, .json = "url,omitempty"));

// With nothing set, this is an empty object, which still differs from an Info without any build
// key.
DESCRIBE(BuildInfo, FIELD(Branch, .json = "branch,omitempty"), FIELD(Hash, .json = "hash,omitempty"),
         FIELD(Number, .json = "number,omitempty"), FIELD(Pr, .json = "pr,omitempty"),
         FIELD(Repo, .json = "repo,omitempty"), FIELD(Time, .json = "time,omitempty"));

DESCRIBE(Link, FIELD(Name, .json = "name,omitempty"), FIELD(Url, .json = "url,omitempty"));

// Both sizes are written once there are logos at all: a default Logos gives empty texts for large
// and small, not an empty object.
DESCRIBE(Logos, FIELD(Large, .json = "large"), FIELD(Small, .json = "small"));

DESCRIBE(Screenshot, FIELD(Name, .json = "name,omitempty"), FIELD(Path, .json = "path,omitempty"));

// The build key holds a BuildInfo; the member's name, not the type's, matches the key. Keywords is
// the one key here that is written even when the list is empty.
DESCRIBE(Info, FIELD(Author, .json = "author,omitempty"), FIELD(Build, .json = "build,omitempty"),
         FIELD(Description, .json = "description,omitempty"), FIELD(Keywords, .json = "keywords"),
         FIELD(Links, .json = "links,omitempty"), FIELD(Logos, .json = "logos,omitempty"),
         FIELD(Screenshots, .json = "screenshots,omitempty"), FIELD(Updated, .json = "updated,omitempty"),
         FIELD(Version, .json = "version,omitempty"));

// The three values are booleans, so the JSON holds true or false under maxDataPoints, not a
// number.
DESCRIBE(QueryOptions, FIELD(CacheTimeout, .json = "cacheTimeout,omitempty"),
         FIELD(MaxDataPoints, .json = "maxDataPoints,omitempty"), FIELD(MinInterval, .json = "minInterval,omitempty"));

// Has the same two keys as URLParam below, but the types are separate, so a header can't be passed
// where a URL parameter is meant.
DESCRIBE(Header, FIELD(Content, .json = "content"), FIELD(Name, .json = "name"));

DESCRIBE(URLParam, FIELD(Content, .json = "content"), FIELD(Name, .json = "name"));

// Scopes and url are plain here, unlike in TokenAuth, so an empty scope list is still written.
DESCRIBE(JWTTokenAuth, FIELD(Params, .json = "params"), FIELD(Scopes, .json = "scopes"), FIELD(Url, .json = "url"));

// Only params is certain to be there; unset scopes or url leave no key.
DESCRIBE(TokenAuth, FIELD(Params, .json = "params"), FIELD(Scopes, .json = "scopes,omitempty"),
         FIELD(Url, .json = "url,omitempty"));

// Every key may be missing, so a default route is written as an empty object. The two kinds of
// token settings have keys of their own and can appear side by side.
DESCRIBE(Route, FIELD(Body, .json = "body,omitempty"), FIELD(Headers, .json = "headers,omitempty"),
         FIELD(JwtTokenAuth, .json = "jwtTokenAuth,omitempty"), FIELD(Method, .json = "method,omitempty"),
         FIELD(Path, .json = "path,omitempty"), FIELD(ReqRole, .json = "reqRole,omitempty"),
         FIELD(ReqSignedIn, .json = "reqSignedIn,omitempty"), FIELD(TokenAuth, .json = "tokenAuth,omitempty"),
         FIELD(Url, .json = "url,omitempty"), FIELD(UrlParams, .json = "urlParams,omitempty"));

// Seven keys are written unconditionally: builtIn, dependencies, hideFromList, id, info, name and
// type. Because dependencies and info are records, even a default model contains their plain keys,
// such as an empty zephrinDependency and the keywords list.
DESCRIBE(Model, FIELD(Alerting, .json = "alerting,omitempty"), FIELD(Annotations, .json = "annotations,omitempty"),
         FIELD(AutoEnabled, .json = "autoEnabled,omitempty"), FIELD(Backend, .json = "backend,omitempty"),
         FIELD(BuiltIn, .json = "builtIn"), FIELD(Category, .json = "category,omitempty"),
         FIELD(Dependencies, .json = "dependencies"), FIELD(EnterpriseFeatures, .json = "enterpriseFeatures,omitempty"),
         FIELD(Executable, .json = "executable,omitempty"), FIELD(HiddenQueries, .json = "hiddenQueries,omitempty"),
         FIELD(HideFromList, .json = "hideFromList"), FIELD(Id, .json = "id"),
         FIELD(Includes, .json = "includes,omitempty"), FIELD(Info, .json = "info"),
         FIELD(Logs, .json = "logs,omitempty"), FIELD(Metrics, .json = "metrics,omitempty"),
         FIELD(Name, .json = "name"), FIELD(Preload, .json = "preload,omitempty"),
         FIELD(QueryOptions, .json = "queryOptions,omitempty"), FIELD(Routes, .json = "routes,omitempty"),
         FIELD(SkipDataQuery, .json = "skipDataQuery,omitempty"), FIELD(State, .json = "state,omitempty"),
         FIELD(Streaming, .json = "streaming,omitempty"), FIELD(Tables, .json = "tables,omitempty"),
         FIELD(Tracing, .json = "tracing,omitempty"), FIELD(Type, .json = "type"));

}  // namespace lumeris::coremodel::pluginmeta
