#pragma once

#include <memory>
#include <vector>

#include "pkg/services/playlist/playlist.h"

namespace lumeris::db {
class DB;
}

namespace lumeris::playlist {

/// The rows of the tables playlist and playlist_item. Both implementations give the same results.
class Store {
 public:
  virtual ~Store() = default;

  virtual Result<Playlist> Insert(const Context& ctx, const CreatePlaylistCommand& command) = 0;
  virtual Result<PlaylistDTO> Update(const Context& ctx, const UpdatePlaylistCommand& command) = 0;
  virtual Result<Playlist> Get(const Context& ctx, const GetPlaylistByUidQuery& query) = 0;
  virtual Result<std::vector<PlaylistItem>> GetItems(const Context& ctx, const GetPlaylistItemsByUidQuery& query) = 0;
  virtual Result<std::vector<Playlist>> List(const Context& ctx, const GetPlaylistsQuery& query) = 0;
  virtual Result<> Delete(const Context& ctx, const DeletePlaylistCommand& command) = 0;
};

/// Through the ORM. It joins a transaction that the context carries.
std::unique_ptr<Store> NewSQLStore(db::DB& db);

/// Through the plain session, which joins none.
std::unique_ptr<Store> NewPlainStore(db::DB& db);

}  // namespace lumeris::playlist
