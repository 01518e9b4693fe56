#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/records/records.h"
#include "base/text/text_type.h"

/// What a plug-in says about itself in its plugin.json, and what its signature says.
namespace lumeris::plugins {

struct Type : text::TextType<Type> {
  using TextType::TextType;
};
RECORD(Type);

inline const Type TypeDataSource{"datasource"};
inline const Type TypePanel{"panel"};
inline const Type TypeApp{"app"};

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

inline const SignatureStatus SignatureInternal{"internal"};  ///< Built in, and so in no need of one.
inline const SignatureStatus SignatureValid{"valid"};
inline const SignatureStatus SignatureInvalid{"invalid"};
inline const SignatureStatus SignatureModified{"modified"};
inline const SignatureStatus SignatureUnsigned{"unsigned"};

/// Who may use a signed plug-in, such as "community" or "private".
struct SignatureType : text::TextType<SignatureType> {
  using TextType::TextType;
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

}  // namespace lumeris::plugins
