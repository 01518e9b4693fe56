#include "pkg/plugins/models.h"

namespace lumeris::plugins {

DESCRIBE_AS(Type, std::string);
DESCRIBE_AS(ReleaseState, std::string);
DESCRIBE_AS(SignatureStatus, std::string);
DESCRIBE_AS(SignatureType, std::string);

DESCRIBE(InfoLink, FIELD(Name, .json = "name"), FIELD(URL, .json = "url"));

DESCRIBE(Logos, FIELD(Small, .json = "small"), FIELD(Large, .json = "large"));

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

bool SignatureStatus::IsValid() const {
  return *this == SignatureValid;
}

bool SignatureStatus::IsInternal() const {
  return *this == SignatureInternal;
}

}  // namespace lumeris::plugins
