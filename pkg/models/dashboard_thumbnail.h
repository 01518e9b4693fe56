#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/records/records.h"
#include "base/text/bytes.h"
#include "base/text/text_type.h"
#include "base/time/time.h"
#include "pkg/models/theme.h"

/// The preview images of dashboards.
namespace lumeris::models {

struct ThumbnailState : text::TextType<ThumbnailState> {
  using TextType::TextType;

  bool IsValid() const;

  /// An empty text is the default state. A text that is no state is stored all the same, and reported.
  Result<> ReadJSON(json::Reader& reader);
};
RECORD(ThumbnailState);

inline const ThumbnailState ThumbnailStateDefault{"default"};
inline const ThumbnailState ThumbnailStateStale{"stale"};
inline const ThumbnailState ThumbnailStateLocked{"locked"};

struct ThumbnailKind : text::TextType<ThumbnailKind> {
  using TextType::TextType;

  bool IsKnownThumbnailKind() const;
};
RECORD(ThumbnailKind);

inline const ThumbnailKind ThumbnailKindThumb{"thumb"};

Result<ThumbnailKind> ParseThumbnailKind(std::string_view name);

/// A row of the table "dashboard_thumbnail".
struct DashboardThumbnail {
  int64_t Id = 0;
  int64_t DashboardId = 0;
  int64_t DashboardVersion = 0;
  ThumbnailState State;
  int64_t PanelId = 0;
  ThumbnailKind Kind;
  models::Theme Theme;
  Bytes Image;
  std::string MimeType;
  Time Updated;
  std::string DsUIDs;
};
RECORD(DashboardThumbnail);

/// The key of a preview.
struct DashboardThumbnailMeta {
  std::string DashboardUID;
  int64_t OrgId = 0;
  int64_t PanelID = 0;
  ThumbnailKind Kind;
  models::Theme Theme;
};

}  // namespace lumeris::models
