/*
 * Declares the two views of a data source, one in full and one for lists, and the sorting of such
 * lists. The views are separate structs with no shared base, so a field meant for both has to be
 * added to each, and to each table in the .cpp file.
 */
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "pkg/services/accesscontrol/metadata.h"
#include "pkg/services/datasources/models.h"

namespace lumeris::dtos {

struct DataSource {
  int64_t Id = 0;
  std::string UID;
  int64_t OrgId = 0;
  std::string Name;
  std::string Type;
  std::string TypeLogoUrl;
  datasources::DsAccess Access;
  std::string Url;
  std::string User;
  std::string Database;
  bool BasicAuth = false;
  std::string BasicAuthUser;
  bool WithCredentials = false;
  bool IsDefault = false;
  simplejson::Json JsonData;
  std::map<std::string, bool> SecureJsonFields;  ///< True for each secure setting that is not empty.
  int64_t Version = 0;
  bool ReadOnly = false;
  accesscontrol::Metadata AccessControl;
};
RECORD(DataSource);

// Adds TypeName to the full view, but leaves out BasicAuthUser, WithCredentials, SecureJsonFields,
// Version and AccessControl.
struct DataSourceListItemDTO {
  int64_t Id = 0;
  std::string UID;
  int64_t OrgId = 0;
  std::string Name;
  std::string Type;
  std::string TypeName;
  std::string TypeLogoUrl;
  datasources::DsAccess Access;
  std::string Url;
  std::string User;
  std::string Database;
  bool BasicAuth = false;
  bool IsDefault = false;
  simplejson::Json JsonData;
  bool ReadOnly = false;
};
RECORD(DataSourceListItemDTO);

using DataSourceList = std::vector<DataSourceListItemDTO>;

/// By name, in any letter case.
void Sort(DataSourceList& list);

}  // namespace lumeris::dtos
