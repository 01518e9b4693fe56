#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "base/records/records.h"
#include "base/text/text_type.h"
#include "base/time/time.h"
#include "pkg/components/simplejson/simplejson.h"

namespace lumeris::datasources {

/// How the browser reaches a data source: through the server ("proxy"), or by itself ("direct").
struct DsAccess : text::TextType<DsAccess> {
  using TextType::TextType;
};
RECORD(DsAccess);

/// A row of the table "data_source".
struct DataSource {
  int64_t Id = 0;
  int64_t OrgId = 0;
  int64_t Version = 0;
  std::string Name;
  std::string Type;  ///< The id of the plug-in that serves it.
  DsAccess Access;
  std::string Url;
  std::string Password;  ///< Of old rows only.
  std::string User;
  std::string Database;
  bool BasicAuth = false;
  std::string BasicAuthUser;
  std::string BasicAuthPassword;  ///< Of old rows only.
  bool WithCredentials = false;
  bool IsDefault = false;
  simplejson::Json JsonData;
  std::map<std::string, Bytes> SecureJsonData;  ///< Each value encrypted.
  bool ReadOnly = false;                        ///< Managed by provisioning.
  std::string Uid;
  Time Created;
  Time Updated;  ///< Each change sets a later second: whatever is cached for a record is renewed when this differs.

  /// The names of the caller's cookies that may reach it.
  std::vector<std::string> AllowedCookies() const;
};
RECORD(DataSource);

struct AddDataSourceCommand {
  std::string Name;
  std::string Type;
  DsAccess Access;
  std::string Url;
  std::string Database;
  std::string User;
  bool BasicAuth = false;
  std::string BasicAuthUser;
  bool WithCredentials = false;
  bool IsDefault = false;
  simplejson::Json JsonData;
  std::map<std::string, std::string> SecureJsonData;  ///< In the clear.
  std::string Uid;                                    ///< Empty for a new one.

  // Not of the JSON form.
  int64_t OrgId = 0;
  int64_t UserId = 0;  ///< Who makes it, or 0.
  bool ReadOnly = false;
};
RECORD(AddDataSourceCommand);

/// An empty text keeps the stored one, except for `User`.
struct UpdateDataSourceCommand {
  std::string Name;
  std::string Type;
  DsAccess Access;
  std::string Url;
  std::string User;
  std::string Database;
  bool BasicAuth = false;
  std::string BasicAuthUser;
  bool WithCredentials = false;
  bool IsDefault = false;
  simplejson::Json JsonData;
  std::map<std::string, std::string> SecureJsonData;  ///< In the clear. Stored settings that it lacks are kept.
  int64_t Version = 0;                                ///< The one that was read; 0 skips the check.
  std::string Uid;

  // Not of the JSON form.
  int64_t OrgId = 0;
  int64_t Id = 0;
  bool ReadOnly = false;
};
RECORD(UpdateDataSourceCommand);

/// Give the name as well: under it lie the secure settings.
struct DeleteDataSourceCommand {
  int64_t ID = 0;
  std::string UID;
  std::string Name;
  int64_t OrgID = 0;
};

/// All that is set must match. The organisation and one of the others are needed.
struct GetDataSourceQuery {
  int64_t Id = 0;
  std::string Uid;
  std::string Name;
  int64_t OrgId = 0;
};

struct GetDataSourcesQuery {
  int64_t OrgId = 0;
  int64_t DataSourceLimit = 0;  ///< 0 or less: none.
};

struct GetDataSourcesByTypeQuery {
  int64_t OrgId = 0;  ///< 0 or less: all organisations.
  std::string Type;
};

}  // namespace lumeris::datasources
