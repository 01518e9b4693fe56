#pragma once

#include <cstdint>
#include <string>

#include "base/records/records.h"
#include "base/time/time.h"
#include "pkg/services/accesscontrol/metadata.h"

namespace lumeris::dtos {

/// A folder, with what the caller may do with it.
struct Folder {
  int64_t Id = 0;
  std::string Uid;
  std::string Title;
  std::string Url;
  bool HasACL = false;
  bool CanSave = false;
  bool CanEdit = false;
  bool CanAdmin = false;
  bool CanDelete = false;
  std::string CreatedBy;
  Time Created;
  std::string UpdatedBy;
  Time Updated;
  int64_t Version = 0;
  accesscontrol::Metadata AccessControl;
};
RECORD(Folder);

/// An entry of a list of folders.
struct FolderSearchHit {
  int64_t Id = 0;
  std::string Uid;
  std::string Title;
  accesscontrol::Metadata AccessControl;
};
RECORD(FolderSearchHit);

}  // namespace lumeris::dtos
