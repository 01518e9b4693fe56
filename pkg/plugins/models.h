#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/value.h"
#include "base/records/records.h"
#include "base/text/text_type.h"
#include "pkg/models/roletype/roletype.h"

/// What a plug-in says about itself in its plugin.json, and what its signature says.
namespace lumeris::plugins {

struct Type : text::TextType<Type> {
  using TextType::TextType;

  /// Whether it is one of the types below.
  bool IsValid() const;
};
RECORD(Type);

inline const Type TypeDataSource{"datasource"};
inline const Type TypePanel{"panel"};
inline const Type TypeApp{"app"};
inline const Type TypeRenderer{"renderer"};
inline const Type TypeSecretsManager{"secretsmanager"};

/// Where a plug-in came from.
struct Class : text::TextType<Class> {
  using TextType::TextType;
};
RECORD(Class);

inline const Class ClassCore{"core"};          ///< Part of the server.
inline const Class ClassBundled{"bundled"};    ///< Delivered with the server.
inline const Class ClassExternal{"external"};  ///< Installed by an administrator.

/// Any text, such as "alpha".
struct ReleaseState : text::TextType<ReleaseState> {
  using TextType::TextType;
};
RECORD(ReleaseState);

struct SignatureStatus : text::TextType<SignatureStatus> {
  using TextType::TextType;

  bool IsValid() const;
  bool IsInternal() const;
};
RECORD(SignatureStatus);

inline const SignatureStatus SignatureInternal{"internal"};  ///< Built in, and so in no need of a signature.
inline const SignatureStatus SignatureValid{"valid"};
inline const SignatureStatus SignatureInvalid{"invalid"};
inline const SignatureStatus SignatureModified{"modified"};
inline const SignatureStatus SignatureUnsigned{"unsigned"};

/// Who may use a signed plug-in, such as "community" or "private".
struct SignatureType : text::TextType<SignatureType> {
  using TextType::TextType;

  bool IsValid() const;
};
RECORD(SignatureType);

struct InfoLink {
  std::string Name;
  std::string URL;
};
RECORD(InfoLink);

struct Logos {
  std::string Small;
  std::string Large;
};
RECORD(Logos);

struct BuildInfo {
  int64_t Time = 0;
  std::string Repo;
  std::string Branch;
  std::string Hash;
};
RECORD(BuildInfo);

struct Screenshots {
  std::string Name;
  std::string Path;
};
RECORD(Screenshots);

struct Info {
  InfoLink Author;
  std::string Description;
  std::vector<InfoLink> Links;
  plugins::Logos Logos;
  BuildInfo Build;
  std::vector<plugins::Screenshots> Screenshots;
  std::string Version;
  std::string Updated;
};
RECORD(Info);

/// Another plug-in that this one needs.
struct Dependency {
  std::string ID;
  std::string Type;
  std::string Name;
  std::string Version;
};
RECORD(Dependency);

struct Dependencies {
  std::string ZephrinDependency;
  std::string ZephrinVersion;  ///< A range of the server's versions.
  std::vector<Dependency> Plugins;
};
RECORD(Dependencies);

/// Something that a plug-in brings along, such as a page of an app or a dashboard.
struct Includes {
  std::string Name;
  std::string Path;
  std::string Type;  ///< "page", "dashboard", "datasource", "panel"...
  std::string Component;
  roletype::RoleType Role;
  bool AddToNav = false;
  bool DefaultNav = false;
  std::string Slug;
  std::string Icon;
  std::string UID;
  std::string ID;  ///< Not read from the manifest.

  /// The page of a dashboard that has a uid, else "".
  std::string DashboardURLPath() const;
};
RECORD(Includes);

struct URLParam {
  std::string Name;
  std::string Content;
};
RECORD(URLParam);

using Header = URLParam;

struct JWTTokenAuth {
  std::string Url;
  std::optional<std::vector<std::string>> Scopes;  ///< Azure takes an empty list, but not an absent one.
  std::map<std::string, std::string> Params;
};
RECORD(JWTTokenAuth);

/// An address that the server's proxy offers for a plug-in. Its texts are templates.
struct Route {
  std::string Path;
  std::string Method;
  roletype::RoleType ReqRole;
  std::string URL;
  std::vector<URLParam> URLParams;
  std::vector<Header> Headers;
  std::string AuthType;
  std::optional<JWTTokenAuth> TokenAuth;
  std::optional<JWTTokenAuth> JwtTokenAuth;
  json::Raw Body;  ///< As written.
};
RECORD(Route);

/// A plugin.json.
struct JSONData {
  std::string ID;
  plugins::Type Type;
  std::string Name;
  plugins::Info Info;
  plugins::Dependencies Dependencies;
  std::vector<plugins::Includes> Includes;
  ReleaseState State;
  std::string Category;
  bool HideFromList = false;
  bool Preload = false;
  bool Backend = false;
  std::vector<Route> Routes;
  bool SkipDataQuery = false;
  bool AutoEnabled = false;
  bool Annotations = false;
  bool Metrics = false;
  bool Alerting = false;
  bool Explore = false;
  bool Table = false;
  bool Logs = false;
  bool Tracing = false;
  std::map<std::string, bool> QueryOptions;
  bool BuiltIn = false;
  bool Mixed = false;
  bool Streaming = false;
  bool SDK = false;
  std::string Executable;

  bool IsDataSource() const { return Type == TypeDataSource; }
  bool IsPanel() const { return Type == TypePanel; }
  bool IsApp() const { return Type == TypeApp; }
  bool IsRenderer() const { return Type == TypeRenderer; }
  bool IsSecretsManager() const { return Type == TypeSecretsManager; }

  /// In the manifest's order.
  std::vector<plugins::Includes> DashboardIncludes() const;
};
RECORD(JSONData);

}  // namespace lumeris::plugins
