#include "pkg/services/provisioning/datasources/config.h"

#include "base/yaml/yaml.h"
#include "pkg/services/provisioning/utils/files.h"
#include "pkg/services/provisioning/values/values.h"

namespace lumeris::provisioning::datasources {
namespace {

using values::Current;
using values::Deprecated;
using values::ValueOf;

template <class Fields>
struct Upsert {
  typename Fields::Int64 OrgID{};
  typename Fields::Int Version{};  ///< Must be a number, and means nothing.
  typename Fields::String Name;
  typename Fields::String Type;
  typename Fields::String Access;
  typename Fields::String URL;
  typename Fields::String User;
  typename Fields::String Database;
  typename Fields::Bool BasicAuth{};
  typename Fields::String BasicAuthUser;
  typename Fields::Bool WithCredentials{};
  typename Fields::Bool IsDefault{};
  typename Fields::JSONSlice Correlations;
  typename Fields::JSON JSONData;
  typename Fields::StringMap SecureJSONData;
  typename Fields::Bool Editable{};
  typename Fields::String UID;
};

template <class Fields>
struct Delete {
  typename Fields::Int64 OrgID{};
  typename Fields::String Name;
};

template <class Fields>
struct Document {
  std::vector<Upsert<Fields>> Datasources;
  std::vector<Delete<Fields>> DeleteDatasources;
};

DESCRIBE(Upsert<Current>, FIELD(OrgID, .yaml = "orgId"), FIELD(Version), FIELD(Name), FIELD(Type), FIELD(Access),
         FIELD(URL), FIELD(User), FIELD(Database), FIELD(BasicAuth, .yaml = "basicAuth"),
         FIELD(BasicAuthUser, .yaml = "basicAuthUser"), FIELD(WithCredentials, .yaml = "withCredentials"),
         FIELD(IsDefault, .yaml = "isDefault"), FIELD(Correlations), FIELD(JSONData, .yaml = "jsonData"),
         FIELD(SecureJSONData, .yaml = "secureJsonData"), FIELD(Editable), FIELD(UID));
DESCRIBE(Delete<Current>, FIELD(OrgID, .yaml = "orgId"), FIELD(Name));
DESCRIBE(Document<Current>, FIELD(Datasources), FIELD(DeleteDatasources, .yaml = "deleteDatasources"));

DESCRIBE(Upsert<Deprecated>, FIELD(OrgID, .yaml = "org_id"), FIELD(Version), FIELD(Name), FIELD(Type), FIELD(Access),
         FIELD(URL), FIELD(User), FIELD(Database), FIELD(BasicAuth, .yaml = "basic_auth"),
         FIELD(BasicAuthUser, .yaml = "basic_auth_user"), FIELD(WithCredentials, .yaml = "with_credentials"),
         FIELD(IsDefault, .yaml = "is_default"), FIELD(Correlations), FIELD(JSONData, .yaml = "json_data"),
         FIELD(SecureJSONData, .yaml = "secure_json_data"), FIELD(Editable), FIELD(UID, .yaml = "-"));
DESCRIBE(Delete<Deprecated>, FIELD(OrgID, .yaml = "org_id"), FIELD(Name));
DESCRIBE(Document<Deprecated>, FIELD(Datasources), FIELD(DeleteDatasources, .yaml = "delete_datasources"));

template <class Fields>
Result<Configs> MapToDatasourceFromConfig(const yaml::Node& node) {
  Document<Fields> document;
  TRY(yaml::Read(node, document));
  Configs configs;
  for (const Upsert<Fields>& entry : document.Datasources) {
    configs.Datasources.push_back({.OrgID = ValueOf(entry.OrgID),
                                   .Name = ValueOf(entry.Name),
                                   .Type = ValueOf(entry.Type),
                                   .Access = ValueOf(entry.Access),
                                   .URL = ValueOf(entry.URL),
                                   .User = ValueOf(entry.User),
                                   .Database = ValueOf(entry.Database),
                                   .BasicAuth = ValueOf(entry.BasicAuth),
                                   .BasicAuthUser = ValueOf(entry.BasicAuthUser),
                                   .WithCredentials = ValueOf(entry.WithCredentials),
                                   .IsDefault = ValueOf(entry.IsDefault),
                                   .Correlations = ValueOf(entry.Correlations),
                                   .JSONData = ValueOf(entry.JSONData),
                                   .SecureJSONData = ValueOf(entry.SecureJSONData),
                                   .Editable = ValueOf(entry.Editable),
                                   .UID = ValueOf(entry.UID)});
  }
  for (const Delete<Fields>& entry : document.DeleteDatasources) {
    configs.DeleteDatasources.push_back({.OrgID = ValueOf(entry.OrgID), .Name = ValueOf(entry.Name)});
  }
  return configs;
}

}  // namespace

Result<Configs> ParseDatasourceConfig(std::string_view text) {
  const yaml::Node document = TRY(utils::ParseDocument(text));
  int64_t version = 0;
  if (const yaml::Node* written = document.Find("apiVersion")) {
    TRY(yaml::Read(*written, version));
  }
  Configs configs =
      TRY(version > 0 ? MapToDatasourceFromConfig<Current>(document) : MapToDatasourceFromConfig<Deprecated>(document));
  configs.APIVersion = version;
  return configs;
}

}  // namespace lumeris::provisioning::datasources
