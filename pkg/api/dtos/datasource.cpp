/*
 * Gives the JSON keys of data sources, in full and as list items, and puts such lists in order by
 * name.
 */
#include "pkg/api/dtos/datasource.h"

#include <algorithm>

#include "base/text/unicode.h"

namespace lumeris::dtos {

DESCRIBE(DataSource, FIELD(Id, .json = "id"), FIELD(UID, .json = "uid"), FIELD(OrgId, .json = "orgId"),
         FIELD(Name, .json = "name"), FIELD(Type, .json = "type"), FIELD(TypeLogoUrl, .json = "typeLogoUrl"),
         FIELD(Access, .json = "access"), FIELD(Url, .json = "url"), FIELD(User, .json = "user"),
         FIELD(Database, .json = "database"), FIELD(BasicAuth, .json = "basicAuth"),
         FIELD(BasicAuthUser, .json = "basicAuthUser"), FIELD(WithCredentials, .json = "withCredentials"),
         FIELD(IsDefault, .json = "isDefault"), FIELD(JsonData, .json = "jsonData,omitempty"),
         FIELD(SecureJsonFields, .json = "secureJsonFields"), FIELD(Version, .json = "version"),
         FIELD(ReadOnly, .json = "readOnly"), FIELD(AccessControl, .json = "accessControl,omitempty"));

// A null JsonData drops its key, while an empty object is still written as "jsonData":{}.
DESCRIBE(DataSourceListItemDTO, FIELD(Id, .json = "id"), FIELD(UID, .json = "uid"), FIELD(OrgId, .json = "orgId"),
         FIELD(Name, .json = "name"), FIELD(Type, .json = "type"), FIELD(TypeName, .json = "typeName"),
         FIELD(TypeLogoUrl, .json = "typeLogoUrl"), FIELD(Access, .json = "access"), FIELD(Url, .json = "url"),
         FIELD(User, .json = "user"), FIELD(Database, .json = "database"), FIELD(BasicAuth, .json = "basicAuth"),
         FIELD(IsDefault, .json = "isDefault"), FIELD(JsonData, .json = "jsonData,omitempty"),
         FIELD(ReadOnly, .json = "readOnly"));

// Lowers both names for each comparison and leaves the items' own spelling alone. The result is
// compared byte by byte, not by a language's alphabet, so in UTF-8 "äther" comes after "Beta". The
// sort is not stable: names that differ only in case, such as "Beta" and "beta", may end up in
// either order.
void Sort(DataSourceList& list) {
  std::ranges::sort(list, {}, [](const DataSourceListItemDTO& item) { return text::ToLower(item.Name); });
}

}  // namespace lumeris::dtos
