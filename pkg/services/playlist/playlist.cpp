/*
 * Ties the fields of the playlist records to their JSON names and table columns. The row types
 * carry the columns, while the DTOs and commands have JSON names alone.
 */
#include "pkg/services/playlist/playlist.h"

namespace lumeris::playlist {

DESCRIBE(Playlist, FIELD(Id, .json = "id,omitempty", .db = "id"), FIELD(UID, .json = "uid", .orm = "uid", .db = "uid"),
         FIELD(Name, .json = "name", .db = "name"), FIELD(Interval, .json = "interval", .db = "interval"),
         FIELD(OrgId, .json = "-", .db = "org_id"));

// The plain store's insert refers to these column names as :playlist_id, :order and so on, so a
// change here must be made there too.
DESCRIBE(PlaylistItem, FIELD(Id, .db = "id"), FIELD(PlaylistId, .db = "playlist_id"), FIELD(Type, .db = "type"),
         FIELD(Value, .db = "value"), FIELD(Order, .db = "order"), FIELD(Title, .db = "title"));

DESCRIBE(PlaylistItemDTO, FIELD(Id, .json = "id"), FIELD(PlaylistId, .json = "playlistid"), FIELD(Type, .json = "type"),
         FIELD(Title, .json = "title"), FIELD(Value, .json = "value"), FIELD(Order, .json = "order"));

DESCRIBE(PlaylistDTO, FIELD(Id, .json = "id"), FIELD(UID, .json = "uid"), FIELD(Name, .json = "name"),
         FIELD(Interval, .json = "interval"), FIELD(OrgId, .json = "-"), FIELD(Items, .json = "items"));

// Name is marked as required here; the service and the stores take it as it comes.
DESCRIBE(CreatePlaylistCommand, FIELD(Name, .json = "name", .binding = "Required"), FIELD(Interval, .json = "interval"),
         FIELD(Items, .json = "items"), FIELD(OrgId, .json = "-"));

DESCRIBE(UpdatePlaylistCommand, FIELD(OrgId, .json = "-"), FIELD(UID, .json = "uid"),
         FIELD(Name, .json = "name", .binding = "Required"), FIELD(Interval, .json = "interval"),
         FIELD(Items, .json = "items"));

}  // namespace lumeris::playlist
