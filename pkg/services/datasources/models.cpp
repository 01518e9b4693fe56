#include "pkg/services/datasources/models.h"

namespace lumeris::datasources {

DESCRIBE_AS(DsAccess, std::string);

DESCRIBE(DataSource, FIELD(Id, .json = "id,omitempty"), FIELD(OrgId, .json = "orgId,omitempty"),
         FIELD(Version, .json = "version,omitempty", .machineInt = true), FIELD(Name, .json = "name"),
         FIELD(Type, .json = "type"), FIELD(Access, .json = "access"), FIELD(Url, .json = "url"),
         FIELD(Password, .json = "-"), FIELD(User, .json = "user"), FIELD(Database, .json = "database"),
         FIELD(BasicAuth, .json = "basicAuth"), FIELD(BasicAuthUser, .json = "basicAuthUser"),
         FIELD(BasicAuthPassword, .json = "-"), FIELD(WithCredentials, .json = "withCredentials"),
         FIELD(IsDefault, .json = "isDefault"), FIELD(JsonData, .json = "jsonData"),
         FIELD(SecureJsonData, .json = "secureJsonData"), FIELD(ReadOnly, .json = "readOnly"),
         FIELD(Uid, .json = "uid"), FIELD(Created, .json = "created"), FIELD(Updated, .json = "updated"));

}  // namespace lumeris::datasources
