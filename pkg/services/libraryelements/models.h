#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/value.h"
#include "base/records/records.h"
#include "base/time/time.h"

namespace lumeris::libraryelements {

// The kinds of elements.

inline constexpr int64_t PanelElement = 1;
inline constexpr int64_t VariableElement = 2;

struct LibraryElementDTOMetaUser {
  int64_t ID = 0;
  std::string Name;  ///< The login.
  std::string AvatarURL;
};
RECORD(LibraryElementDTOMetaUser);

struct LibraryElementDTOMeta {
  std::string FolderName;
  std::string FolderUID;
  int64_t ConnectedDashboards = 0;
  Time Created;
  Time Updated;
  LibraryElementDTOMetaUser CreatedBy;
  LibraryElementDTOMetaUser UpdatedBy;
};
RECORD(LibraryElementDTOMeta);

struct LibraryElementDTO {
  int64_t ID = 0;
  int64_t OrgID = 0;
  int64_t FolderID = 0;
  std::string FolderUID;
  std::string UID;
  std::string Name;
  int64_t Kind = 0;
  std::string Type;
  std::string Description;
  json::Raw Model;
  int64_t Version = 0;
  LibraryElementDTOMeta Meta;
};
RECORD(LibraryElementDTO);

/// A dashboard that uses an element.
struct LibraryElementConnectionDTO {
  int64_t ID = 0;
  int64_t Kind = 0;
  int64_t ElementID = 0;
  int64_t ConnectionID = 0;
  std::string ConnectionUID;
  Time Created;
  LibraryElementDTOMetaUser CreatedBy;
};
RECORD(LibraryElementConnectionDTO);

struct CreateLibraryElementCommand {
  int64_t FolderID = 0;
  std::optional<std::string> FolderUID;  ///< For the API, which finds the id.
  std::string Name;
  json::Raw Model;
  int64_t Kind = 0;
  std::string UID;  ///< Empty for a new one.
};
RECORD(CreateLibraryElementCommand);

/// An empty name, uid or model keeps what is stored.
struct PatchLibraryElementCommand {
  static constexpr int64_t SameFolder = -1;

  int64_t FolderID = SameFolder;
  std::optional<std::string> FolderUID;  ///< For the API, which finds the id.
  std::string Name;
  json::Raw Model;
  int64_t Kind = 0;
  int64_t Version = 0;  ///< The one that the caller has read.
  std::string UID;
};
RECORD(PatchLibraryElementCommand);

/// Zero and blank fields don't filter.
struct LibraryElementSearchQuery {
  int64_t PerPage = 0;
  int64_t Page = 0;
  std::string SearchString;   ///< A part of the name or the description.
  std::string SortDirection;  ///< "alpha-desc"; anything else is ascending.
  int64_t Kind = 0;
  std::string TypeFilter;  ///< Separated by commas.
  std::string ExcludeUID;
  std::string FolderFilter;  ///< Ids, separated by commas.
};

struct LibraryElementSearchResult {
  int64_t TotalCount = 0;  ///< With those that the user may not see.
  std::vector<LibraryElementDTO> Elements;
  int64_t Page = 0;
  int64_t PerPage = 0;
};
RECORD(LibraryElementSearchResult);

}  // namespace lumeris::libraryelements
