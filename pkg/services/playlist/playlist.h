#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "base/records/records.h"

namespace lumeris::playlist {

/// A row of the table "playlist".
struct Playlist {
  int64_t Id = 0;
  std::string UID;
  std::string Name;
  std::string Interval;  ///< How long the front end shows each entry, as it reads it.
  int64_t OrgId = 0;
};
RECORD(Playlist);

/// A row of the table "playlist_item".
struct PlaylistItem {
  int64_t Id = 0;
  int64_t PlaylistId = 0;
  std::string Type;
  std::string Value;
  int64_t Order = 0;
  std::string Title;
};
RECORD(PlaylistItem);

// What an item stands for: the dashboard whose id is its value, or all that have its value as a tag.
inline constexpr std::string_view TypeDashboardByID = "dashboard_by_id";
inline constexpr std::string_view TypeDashboardByTag = "dashboard_by_tag";

struct PlaylistItemDTO {
  int64_t Id = 0;
  int64_t PlaylistId = 0;
  std::string Type;
  std::string Title;
  std::string Value;
  int64_t Order = 0;
};
RECORD(PlaylistItemDTO);

struct PlaylistDTO {
  int64_t Id = 0;
  std::string UID;
  std::string Name;
  std::string Interval;
  int64_t OrgId = 0;
  std::optional<std::vector<PlaylistItemDTO>> Items;
};
RECORD(PlaylistDTO);

struct CreatePlaylistCommand {
  std::string Name;
  std::string Interval;
  std::vector<PlaylistItemDTO> Items;
  int64_t OrgId = 0;
};
RECORD(CreatePlaylistCommand);

struct UpdatePlaylistCommand {
  int64_t OrgId = 0;
  std::string UID;
  std::string Name;
  std::string Interval;
  std::vector<PlaylistItemDTO> Items;
};
RECORD(UpdatePlaylistCommand);

struct DeletePlaylistCommand {
  std::string UID;
  int64_t OrgId = 0;
};

struct GetPlaylistByUidQuery {
  std::string UID;
  int64_t OrgId = 0;
};

struct GetPlaylistItemsByUidQuery {
  std::string PlaylistUID;
  int64_t OrgId = 0;
};

struct GetPlaylistsQuery {
  std::string Name;   ///< A part of it, in which "%" and "_" are wildcards; empty for all.
  int64_t Limit = 0;  ///< None when it is negative.
  int64_t OrgId = 0;
};

/// The playlists of the organisations. Safe to use from any thread.
///
/// `models::ErrCommandMissingFields` when a query or command names no organisation, or no playlist where it needs one;
/// `models::ErrPlaylistNotFound` when there is no such playlist.
class Service {
 public:
  virtual ~Service() = default;

  /// The items keep the `Order` that they are given.
  virtual Result<Playlist> Create(const Context& ctx, const CreatePlaylistCommand& command) = 0;

  /// Replaces the items, and numbers them from 1. The returned playlist has no items.
  virtual Result<PlaylistDTO> Update(const Context& ctx, const UpdatePlaylistCommand& command) = 0;

  virtual Result<Playlist> Get(const Context& ctx, const GetPlaylistByUidQuery& query) = 0;

  /// In the order in which they were stored.
  virtual Result<std::vector<PlaylistItem>> GetItems(const Context& ctx, const GetPlaylistItemsByUidQuery& query) = 0;

  virtual Result<std::vector<Playlist>> Search(const Context& ctx, const GetPlaylistsQuery& query) = 0;

  /// One that is not there is no error.
  virtual Result<> Delete(const Context& ctx, const DeletePlaylistCommand& command) = 0;
};

}  // namespace lumeris::playlist
