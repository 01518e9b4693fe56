/*
 * Ties the fields of the data source records to their JSON keys, and reads the list of forwarded
 * cookies out of a record's JSON settings. A key of "-" keeps a field out of the JSON form in both
 * directions, so such fields have to be filled in by code.
 */
#include "pkg/services/datasources/models.h"

namespace lumeris::datasources {

// Described as a plain string, so that the JSON form is the bare text, such as "proxy", and not an
// object.
DESCRIBE_AS(DsAccess, std::string);

// The organisation, the user and the read-only mark stay out of the JSON, so a request body can't
// choose them. The caller sets them afterwards.
DESCRIBE(AddDataSourceCommand, FIELD(Name, .json = "name", .binding = "Required"),
         FIELD(Type, .json = "type", .binding = "Required"), FIELD(Access, .json = "access", .binding = "Required"),
         FIELD(Url, .json = "url"), FIELD(Database, .json = "database"), FIELD(User, .json = "user"),
         FIELD(BasicAuth, .json = "basicAuth"), FIELD(BasicAuthUser, .json = "basicAuthUser"),
         FIELD(WithCredentials, .json = "withCredentials"), FIELD(IsDefault, .json = "isDefault"),
         FIELD(JsonData, .json = "jsonData"), FIELD(SecureJsonData, .json = "secureJsonData"),
         FIELD(Uid, .json = "uid"), FIELD(OrgId, .json = "-"), FIELD(UserId, .json = "-"),
         FIELD(ReadOnly, .json = "-"));

// A body without "version" leaves 0, which turns off the check for changes made in the meantime.
DESCRIBE(UpdateDataSourceCommand, FIELD(Name, .json = "name", .binding = "Required"),
         FIELD(Type, .json = "type", .binding = "Required"), FIELD(Access, .json = "access", .binding = "Required"),
         FIELD(Url, .json = "url"), FIELD(User, .json = "user"), FIELD(Database, .json = "database"),
         FIELD(BasicAuth, .json = "basicAuth"), FIELD(BasicAuthUser, .json = "basicAuthUser"),
         FIELD(WithCredentials, .json = "withCredentials"), FIELD(IsDefault, .json = "isDefault"),
         FIELD(JsonData, .json = "jsonData"), FIELD(SecureJsonData, .json = "secureJsonData"),
         FIELD(Version, .json = "version", .machineInt = true), FIELD(Uid, .json = "uid"), FIELD(OrgId, .json = "-"),
         FIELD(Id, .json = "-"), FIELD(ReadOnly, .json = "-"));

// Both password columns are kept out of the JSON, since old rows may still hold a password there.
DESCRIBE(DataSource, FIELD(Id, .json = "id,omitempty"), FIELD(OrgId, .json = "orgId,omitempty"),
         FIELD(Version, .json = "version,omitempty", .machineInt = true), FIELD(Name, .json = "name"),
         FIELD(Type, .json = "type"), FIELD(Access, .json = "access"), FIELD(Url, .json = "url"),
         FIELD(Password, .json = "-"), FIELD(User, .json = "user"), FIELD(Database, .json = "database"),
         FIELD(BasicAuth, .json = "basicAuth"), FIELD(BasicAuthUser, .json = "basicAuthUser"),
         FIELD(BasicAuthPassword, .json = "-"), FIELD(WithCredentials, .json = "withCredentials"),
         FIELD(IsDefault, .json = "isDefault"), FIELD(JsonData, .json = "jsonData"),
         FIELD(SecureJsonData, .json = "secureJsonData"), FIELD(ReadOnly, .json = "readOnly"),
         FIELD(Uid, .json = "uid"), FIELD(Created, .json = "created"), FIELD(Updated, .json = "updated"));

// The settings {"keepCookies": ["session"]} give the one name "session". The result has no room
// for an error, so callers can't learn here that the list is malformed.
std::vector<std::string> DataSource::AllowedCookies() const {
  return JsonData.Get("keepCookies").MustStringArray();
}

}  // namespace lumeris::datasources
