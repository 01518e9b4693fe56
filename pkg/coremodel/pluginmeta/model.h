/*
 * Gives a plug-in's manifest a typed form, with Model at the top and the smaller records nested in
 * it by value. Optional members tell a missing key from false, zero or an empty list, so callers
 * choose the default themselves. Texts such as types, roles and states are plain strings, and
 * nothing here limits what they hold.
 */
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/value.h"
#include "base/records/records.h"

/// A plug-in's manifest as a record, after the current schema in coremodel.cue.
namespace lumeris::coremodel::pluginmeta {

// No member is optional, so a missing part can't be told from an empty text once it is in the
// record.
struct Dependency {
  std::string Id;
  std::string Name;
  std::string Type;
  std::string Version;
};
// Pairs with the DESCRIBE in model.cpp, where each member gets its JSON key; a new member needs a
// FIELD there.
RECORD(Dependency);

struct Dependencies {
  std::string ZephrinDependency;
  // Absent and present but empty are two states; test the optional before walking the list.
  std::optional<std::vector<Dependency>> Plugins;
  std::optional<std::string> ZephrinVersion;
};
RECORD(Dependencies);

struct EnterpriseFeatures {
  std::optional<bool> HealthDiagnosticsErrors;
};
RECORD(EnterpriseFeatures);

struct Include {
  // Has three states: unset, false and true. Testing the optional itself only tells whether it is
  // set, so a stored false would pass as true.
  std::optional<bool> AddToNav;
  std::optional<std::string> Component;
  std::optional<bool> DefaultNav;
  std::optional<std::string> Icon;
  std::optional<std::string> Name;
  std::optional<std::string> Path;
  std::optional<std::string> Role;
  std::string Type;
  std::optional<std::string> Uid;
};
RECORD(Include);

struct Author {
  std::optional<std::string> Email;
  std::optional<std::string> Name;
  std::optional<std::string> Url;
};
RECORD(Author);

struct BuildInfo {
  std::optional<std::string> Branch;
  std::optional<std::string> Hash;
  std::optional<int64_t> Number;
  // Narrower than Number above: values beyond 2147483647 don't fit.
  std::optional<int32_t> Pr;
  std::optional<std::string> Repo;
  std::optional<int64_t> Time;
};
RECORD(BuildInfo);

struct Link {
  std::optional<std::string> Name;
  std::optional<std::string> Url;
};
RECORD(Link);

struct Logos {
  std::string Large;
  std::string Small;
};
RECORD(Logos);

struct Screenshot {
  std::optional<std::string> Name;
  std::optional<std::string> Path;
};
RECORD(Screenshot);

// Everything but the keywords may be missing, including the whole author, build and logos records.
struct Info {
  // The qualifier keeps the type reachable although the member bears its name; the same goes for
  // similar members below.
  std::optional<pluginmeta::Author> Author;
  std::optional<BuildInfo> Build;
  std::optional<std::string> Description;
  std::vector<std::string> Keywords;
  std::optional<std::vector<Link>> Links;
  std::optional<pluginmeta::Logos> Logos;
  std::optional<std::vector<Screenshot>> Screenshots;
  std::optional<std::string> Updated;
  std::optional<std::string> Version;
};
RECORD(Info);

struct QueryOptions {
  // Says yes or no, as do the two below; none of them carries a duration or a count.
  std::optional<bool> CacheTimeout;
  std::optional<bool> MaxDataPoints;
  std::optional<bool> MinInterval;
};
RECORD(QueryOptions);

struct Header {
  std::string Content;
  std::string Name;
};
RECORD(Header);

struct URLParam {
  std::string Content;
  std::string Name;
};
RECORD(URLParam);

struct JWTTokenAuth {
  // The values are raw JSON, so a parameter need not be a text; check its kind before reading it.
  std::map<std::string, json::Value> Params;
  std::vector<std::string> Scopes;
  std::string Url;
};
RECORD(JWTTokenAuth);

// Differs from JWTTokenAuth in that scopes and URL may be absent; the parameters are a plain map
// in both and may be empty.
struct TokenAuth {
  std::map<std::string, json::Value> Params;
  std::optional<std::vector<std::string>> Scopes;
  std::optional<std::string> Url;
};
RECORD(TokenAuth);

// Nothing is required, so code that uses a route has to handle a missing path, method or URL.
struct Route {
  std::optional<std::map<std::string, json::Value>> Body;
  std::optional<std::vector<Header>> Headers;
  std::optional<JWTTokenAuth> JwtTokenAuth;
  std::optional<std::string> Method;
  std::optional<std::string> Path;
  std::optional<std::string> ReqRole;
  std::optional<bool> ReqSignedIn;
  // Independent of JwtTokenAuth: the record allows both, either or neither to be set.
  std::optional<pluginmeta::TokenAuth> TokenAuth;
  std::optional<std::string> Url;
  std::optional<std::vector<URLParam>> UrlParams;
};
RECORD(Route);

// The plain members are the ones a reader can use without a test, though an empty Id, Name or Type
// may just mean that nothing was set.
struct Model {
  std::optional<bool> Alerting;
  std::optional<bool> Annotations;
  std::optional<bool> AutoEnabled;
  std::optional<bool> Backend;
  bool BuiltIn = false;
  std::optional<std::string> Category;
  // Held by value, so it can be read directly; the lists and texts inside it may still be absent.
  pluginmeta::Dependencies Dependencies;
  std::optional<pluginmeta::EnterpriseFeatures> EnterpriseFeatures;
  std::optional<std::string> Executable;
  std::optional<bool> HiddenQueries;
  bool HideFromList = false;
  std::string Id;
  std::optional<std::vector<Include>> Includes;
  pluginmeta::Info Info;
  std::optional<bool> Logs;
  std::optional<bool> Metrics;
  std::string Name;
  std::optional<bool> Preload;
  std::optional<pluginmeta::QueryOptions> QueryOptions;
  // An absent list and an empty one both mean no routes to walk, but only the absent one must not
  // be dereferenced.
  std::optional<std::vector<Route>> Routes;
  std::optional<bool> SkipDataQuery;
  std::optional<std::string> State;
  std::optional<bool> Streaming;
  std::optional<bool> Tables;
  std::optional<bool> Tracing;
  std::string Type;
};
RECORD(Model);

}  // namespace lumeris::coremodel::pluginmeta
