#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/records/records.h"
#include "pkg/components/simplejson/simplejson.h"
#include "pkg/util/errutil/errutil.h"

namespace lumeris::user {
struct SignedInUser;
}

/// All times of annotations are milliseconds since 1970.
namespace lumeris::annotations {

inline constexpr errors::Named ErrAnnotationTimeRangeMissing{"missing timerange"};
inline constexpr auto ErrAnnotationTagLimit =
    errutil::NewBase(errutil::StatusBadRequest, "annotations.tag-limit-exceeded",
                     errutil::WithPublicMessage("Tags length exceeds the maximum allowed."));
/// For the database's columns of a tag's key and value. SQLite has no such limit.
inline constexpr auto ErrAnnotationTagTooLong =
    errutil::NewBase(errutil::StatusBadRequest, "annotations.tag-too-long",
                     errutil::WithPublicMessage("tag too long, max 100 characters"));

/// A row of the table "annotation": a note at a moment or a span of time.
struct Item {
  int64_t Id = 0;
  int64_t OrgId = 0;
  int64_t UserId = 0;       ///< The author; 0 for none.
  int64_t DashboardId = 0;  ///< 0: the whole organisation's.
  int64_t PanelId = 0;
  std::string Text;
  int64_t AlertId = 0;  ///< The number of the rule or of the legacy alert that wrote it; 0 for none.
  std::string PrevState;
  std::string NewState;
  int64_t Epoch = 0;
  int64_t EpochEnd = 0;  ///< `Epoch` for a moment.
  int64_t Created = 0;
  int64_t Updated = 0;
  std::optional<std::vector<std::string>> Tags;  ///< Each "key" or "key:value".
  simplejson::Json Data;
  std::string Type;
  std::string Title;

  static std::string_view TableName() { return "annotation"; }
};
RECORD(Item);

/// Zero and empty fields don't filter.
struct ItemQuery {
  int64_t OrgId = 0;  ///< Always a condition.
  int64_t From = 0;   ///< The time range holds only if both ends are above 0.
  int64_t To = 0;
  int64_t UserId = 0;
  int64_t AlertId = 0;
  int64_t DashboardId = 0;
  int64_t PanelId = 0;
  int64_t AnnotationId = 0;
  std::vector<std::string> Tags;
  std::string Type;       ///< "alert" or "annotation"
  bool MatchAny = false;  ///< One of the tags is enough.
  /// With access control, only what this user may read is found. Outlives the call.
  const user::SignedInUser* SignedInUser = nullptr;
  int64_t Limit = 0;  ///< 0: 100; negative: no limit.
};

/// An annotation as it is found. The repository leaves `DashboardUID` and `AvatarUrl` to its callers, and tells no
/// `UserId`.
struct ItemDTO {
  int64_t Id = 0;
  int64_t AlertId = 0;
  std::string AlertName;
  int64_t DashboardId = 0;
  std::optional<std::string> DashboardUID;
  int64_t PanelId = 0;
  int64_t UserId = 0;
  std::string NewState;
  std::string PrevState;
  int64_t Created = 0;
  int64_t Updated = 0;
  int64_t Time = 0;
  int64_t TimeEnd = 0;
  std::string Text;
  std::vector<std::string> Tags;
  std::string Login;
  std::string Email;
  std::string AvatarUrl;
  simplejson::Json Data;

  /// The scope of the permissions on annotations of its type.
  std::string_view TypeScope() const;
};
RECORD(ItemDTO);

/// Texts of annotations, each with its `AlertId`.
using TextsByRule = std::set<std::pair<int64_t, std::string>>;

/// Names one annotation by its id. Without one, names all of the panel; without either, those of the organisation that
/// have no dashboard and no panel.
struct DeleteParams {
  int64_t OrgId = 0;
  int64_t Id = 0;
  int64_t DashboardId = 0;
  int64_t PanelId = 0;
};

struct TagsQuery {
  int64_t OrgID = 0;
  std::string Tag;    ///< Part of a key or value, in which "%" and "_" are wildcards.
  int64_t Limit = 0;  ///< As that of `ItemQuery`.
};

struct TagsDTO {
  std::string Tag;
  int64_t Count = 0;  ///< How many annotations have it.
};
RECORD(TagsDTO);

struct FindTagsResult {
  std::vector<TagsDTO> Tags;
};
RECORD(FindTagsResult);

struct GetAnnotationTagsResponse {
  FindTagsResult Result;
};
RECORD(GetAnnotationTagsResponse);

}  // namespace lumeris::annotations
