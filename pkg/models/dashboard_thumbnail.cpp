/*
 * Maps thumbnail rows to JSON and columns, and turns text into states and kinds, refusing unknown
 * values with an error that quotes them.
 */
#include "pkg/models/dashboard_thumbnail.h"

#include "base/json/json.h"

namespace lumeris::models {

DESCRIBE_AS(ThumbnailState, std::string);
DESCRIBE_AS(ThumbnailKind, std::string);

DESCRIBE(DashboardThumbnail, FIELD(Id, .json = "id"), FIELD(DashboardId, .json = "dashboardId"),
         FIELD(DashboardVersion, .json = "dashboardVersion", .machineInt = true), FIELD(State, .json = "state"),
         FIELD(PanelId, .json = "panelId,omitempty"), FIELD(Kind, .json = "kind"), FIELD(Theme, .json = "theme"),
         FIELD(Image, .json = "image"), FIELD(MimeType, .json = "mimeType"), FIELD(Updated, .json = "updated"),
         FIELD(DsUIDs, .json = "-", .orm = "ds_uids"));

// An empty text is none of the three, so ReadJSON has to put the default in its place before it
// asks here.
bool ThumbnailState::IsValid() const {
  return IsOneOf(ThumbnailStateDefault, ThumbnailStateStale, ThumbnailStateLocked);
}

// If the JSON value isn't a string, TRY returns before the state is touched. "old" is read,
// assigned and only then refused.
Result<> ThumbnailState::ReadJSON(json::Reader& reader) {
  std::string written;
  TRY(json::Read(reader, written));
  *this = written.empty() ? ThumbnailStateDefault : ThumbnailState(written);
  if (!IsValid()) {
    return errors::Format("JSON validation error: invalid thumbnail state value: %s", written);
  }
  return {};
}

bool ThumbnailKind::IsKnownThumbnailKind() const {
  return *this == ThumbnailKindThumb;
}

// Compares the whole name, case included, with the one known kind; a new kind has to be added to
// IsKnownThumbnailKind to be accepted here.
Result<ThumbnailKind> ParseThumbnailKind(std::string_view name) {
  ThumbnailKind kind(name);
  if (!kind.IsKnownThumbnailKind()) {
    return errors::Format("unknown thumbnail kind %s", name);
  }
  return kind;
}

}  // namespace lumeris::models
