#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/records/records.h"
#include "base/text/text_type.h"

namespace lumeris::models {

struct HitType : text::TextType<HitType> {
  using TextType::TextType;
};
RECORD(HitType);

inline const HitType HitTypeDashboard{"dash-db"};
inline const HitType HitTypeFolder{"dash-folder"};

/// A dashboard or folder that a search found.
struct Hit {
  int64_t ID = 0;
  std::string UID;
  std::string Title;
  std::string URI;
  std::string URL;
  std::string Slug;
  HitType Type;
  std::vector<std::string> Tags;
  bool IsStarred = false;
  int64_t FolderID = 0;
  std::string FolderUID;
  std::string FolderTitle;
  std::string FolderURL;
  int64_t SortMeta = 0;
  std::string SortMetaName;
};
RECORD(Hit);

using HitList = std::vector<Hit>;

/// Puts folders first, and orders by title without regard to case.
void Sort(HitList& hits);

}  // namespace lumeris::models
