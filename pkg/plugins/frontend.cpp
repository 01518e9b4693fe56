/*
 * Sets the JSON keys of the records that the front end gets. Fields are written in the order given
 * here, and those with `omitempty` are left out while they are empty, zero or false.
 */
#include "pkg/plugins/frontend.h"

namespace lumeris::plugins {

DESCRIBE(PreloadPlugin, FIELD(Path, .json = "path"), FIELD(Version, .json = "version"));

// The members of `JSONData` come first and on the same level as `signature`, not in an object of
// their own.
DESCRIBE(PluginMetaDTO, EMBEDDED(JSONData), FIELD(Signature, .json = "signature"), FIELD(Module, .json = "module"),
         FIELD(BaseURL, .json = "baseUrl"));

// `type`, `name`, `isDefault` and others without `omitempty` are written even when empty, while an
// `id` of 0 or an empty `uid` leaves no key.
DESCRIBE(DataSourceDTO, FIELD(ID, .json = "id,omitempty"), FIELD(UID, .json = "uid,omitempty"),
         FIELD(Type, .json = "type"), FIELD(Name, .json = "name"), FIELD(PluginMeta, .json = "meta"),
         FIELD(URL, .json = "url,omitempty"), FIELD(IsDefault, .json = "isDefault"),
         FIELD(Access, .json = "access,omitempty"), FIELD(Preload, .json = "preload"),
         FIELD(Module, .json = "module,omitempty"), FIELD(JSONData, .json = "jsonData"),
         FIELD(ReadOnly, .json = "readOnly"), FIELD(BasicAuth, .json = "basicAuth,omitempty"),
         FIELD(WithCredentials, .json = "withCredentials,omitempty"), FIELD(Username, .json = "username,omitempty"),
         FIELD(Password, .json = "password,omitempty"), FIELD(Database, .json = "database,omitempty"),
         FIELD(DirectURL, .json = "directUrl,omitempty"));

DESCRIBE(PanelDTO, FIELD(ID, .json = "id"), FIELD(Name, .json = "name"), FIELD(Info, .json = "info"),
         FIELD(HideFromList, .json = "hideFromList"), FIELD(Sort, .json = "sort"),
         FIELD(SkipDataQuery, .json = "skipDataQuery"), FIELD(ReleaseState, .json = "state"),
         FIELD(BaseURL, .json = "baseUrl"), FIELD(Signature, .json = "signature"), FIELD(Module, .json = "module"));

}  // namespace lumeris::plugins
