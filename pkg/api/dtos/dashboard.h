/*
 * Declares what the API answers about a dashboard: its model, as free JSON, next to the metadata
 * that the server adds. Rights and flags start as false, so code that fills the metadata has to
 * grant each right explicitly. RECORD follows each struct here, and the matching DESCRIBE in the
 * .cpp file gives the keys.
 */
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/records/records.h"
#include "base/time/time.h"
#include "pkg/components/simplejson/simplejson.h"

namespace lumeris::dtos {

struct AnnotationActions {
  bool CanAdd = false;
  bool CanEdit = false;
  bool CanDelete = false;
};
RECORD(AnnotationActions);

struct AnnotationPermission {
  AnnotationActions Dashboard;
  AnnotationActions Organization;
};
RECORD(AnnotationPermission);

/// What the front end learns of a dashboard beside its model.
struct DashboardMeta {
  bool IsStarred = false;
  bool IsHome = false;
  bool IsSnapshot = false;
  std::string Type;
  bool CanSave = false;
  bool CanEdit = false;
  bool CanAdmin = false;
  bool CanStar = false;
  bool CanDelete = false;
  std::string Slug;
  std::string Url;
  Time Expires;
  Time Created;
  Time Updated;
  std::string UpdatedBy;
  std::string CreatedBy;
  int64_t Version = 0;
  bool HasACL = false;
  bool IsFolder = false;
  int64_t FolderId = 0;
  std::string FolderUid;
  std::string FolderTitle;
  std::string FolderUrl;
  bool Provisioned = false;
  std::string ProvisionedExternalId;
  // Optional, so that permissions nobody filled in differ from permissions that are all false.
  std::optional<AnnotationPermission> AnnotationsPermissions;
  std::string PublicDashboardAccessToken;
  std::string PublicDashboardUID;
  bool PublicDashboardEnabled = false;
};
RECORD(DashboardMeta);

struct DashboardFullWithMeta {
  DashboardMeta Meta;
  simplejson::Json Dashboard;
};
RECORD(DashboardFullWithMeta);

}  // namespace lumeris::dtos
