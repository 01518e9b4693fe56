#pragma once

#include <cstdint>
#include <map>
#include <string>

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
  Time Updated;
};
RECORD(DataSource);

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
  int64_t OrgId = 0;
  int64_t Id = 0;
  bool ReadOnly = false;
};

struct GetDataSourcesByTypeQuery {
  int64_t OrgId = 0;  ///< 0 or less: all organisations.
  std::string Type;
};

}  // namespace lumeris::datasources
