/*
 * Puts the playlist service in front of one of two interchangeable stores. Calls that address a
 * playlist by uid have their key checked first, so an incomplete one never reaches the database;
 * then the store does the work and its result is returned as it is.
 */
#include "pkg/services/playlist/playlistimpl/playlist.h"

#include "pkg/models/errors.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/playlist/playlistimpl/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::playlist {
namespace {

// A uid identifies a playlist only together with its organisation, so both are needed; 0 stands
// for no organisation.
Result<> CheckKey(std::string_view uid, int64_t orgID) {
  if (uid.empty() || orgID == 0) {
    return models::ErrCommandMissingFields;
  }
  return {};
}

class PlaylistService final : public Service {
 public:
  explicit PlaylistService(std::unique_ptr<Store> store) : store(std::move(store)) {}

  Result<Playlist> Create(const Context& ctx, const CreatePlaylistCommand& command) override {
    return store->Insert(ctx, command);
  }

  Result<PlaylistDTO> Update(const Context& ctx, const UpdatePlaylistCommand& command) override {
    TRY(CheckKey(command.UID, command.OrgId));
    return store->Update(ctx, command);
  }

  Result<Playlist> Get(const Context& ctx, const GetPlaylistByUidQuery& query) override {
    TRY(CheckKey(query.UID, query.OrgId));
    return store->Get(ctx, query);
  }

  Result<std::vector<PlaylistItem>> GetItems(const Context& ctx, const GetPlaylistItemsByUidQuery& query) override {
    TRY(CheckKey(query.PlaylistUID, query.OrgId));
    return store->GetItems(ctx, query);
  }

  Result<std::vector<Playlist>> Search(const Context& ctx, const GetPlaylistsQuery& query) override {
    // A search has no uid, so only the organisation is checked.
    if (query.OrgId == 0) {
      return models::ErrCommandMissingFields;
    }
    return store->List(ctx, query);
  }

  Result<> Delete(const Context& ctx, const DeletePlaylistCommand& command) override {
    // An incomplete key is an error, although a complete one that matches nothing is not.
    TRY(CheckKey(command.UID, command.OrgId));
    return store->Delete(ctx, command);
  }

 private:
  const std::unique_ptr<Store> store;
};

}  // namespace

std::unique_ptr<Service> ProvideService(db::DB& db, const setting::Cfg& cfg) {
  // The toggle is read once, here; changing it later does not switch the store of an existing
  // service.
  const bool plain = cfg.IsFeatureToggleEnabled(featuremgmt::FlagNewDBLibrary);
  return std::make_unique<PlaylistService>(plain ? NewPlainStore(db) : NewSQLStore(db));
}

}  // namespace lumeris::playlist
