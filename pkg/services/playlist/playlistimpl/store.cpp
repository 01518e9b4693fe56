/*
 * Keeps playlists and their items in two tables, by way of either of two stores with the same
 * behaviour: SQLStore uses the ORM session, PlainStore writes its SQL by hand. Both share the
 * helpers that pick a uid, prepare the item rows and build the search. Since item rows carry a
 * playlist's id but no organisation, each store first finds the playlist by uid and organisation
 * and then works with its numeric id. Changes that touch both tables run in one transaction.
 */
#include "pkg/services/playlist/playlistimpl/store.h"

#include "pkg/models/errors.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/sqlstore/session/session.h"
#include "pkg/util/shortid.h"

namespace lumeris::playlist {
namespace {

using brelko::builder::Fragment;
using db::DBSession;
using sqlstore::session::Session;
using sqlstore::session::SessionTx;

/// A uid that is free in the organisation. `find` looks up the playlist that has one.
template <class Find>
Result<std::string> NewUID(const Find& find) {
  // Each taken uid costs one lookup; after three in a row the caller gets ErrPlaylistUIDGeneration
  // instead of an endless loop. A lookup that fails ends the search at once.
  constexpr int Attempts = 3;
  for (int attempt = 0; attempt < Attempts; ++attempt) {
    std::string uid = util::GenerateShortUID();
    if (!TRY(find(uid))) {
      return uid;
    }
  }
  return models::ErrPlaylistUIDGeneration;
}

// Turns the given items into rows of one playlist. Their own Id and PlaylistId are dropped, so an
// item copied from another playlist becomes a new row here.
std::vector<PlaylistItem> ItemsOf(int64_t playlistID, const std::vector<PlaylistItemDTO>& given) {
  std::vector<PlaylistItem> items;
  for (const PlaylistItemDTO& item : given) {
    items.push_back(
        {.PlaylistId = playlistID, .Type = item.Type, .Value = item.Value, .Order = item.Order, .Title = item.Title});
  }
  return items;
}

// Numbers by position and ignores the given orders: items that come with 1 and 5 are stored with 1
// and 2.
std::vector<PlaylistItem> NumberedItemsOf(int64_t playlistID, const std::vector<PlaylistItemDTO>& given) {
  std::vector<PlaylistItem> items = ItemsOf(playlistID, given);
  int64_t order = 0;
  for (PlaylistItem& item : items) {
    item.Order = ++order;
  }
  return items;
}

// Built from the command without reading the row again. Items stays unset, which differs from an
// empty list.
PlaylistDTO Updated(int64_t id, const UpdatePlaylistCommand& command) {
  return {.Id = id, .UID = command.UID, .Name = command.Name, .Interval = command.Interval, .OrgId = command.OrgId};
}

// Text and arguments grow together, so the placeholders match by position. For organisation 1,
// name "Ops" and limit 2 the text has two placeholders, filled with 1 and the pattern made from
// "%Ops%", and ends with the dialect's limit clause.
Fragment SelectMatching(const migrator::Dialect& dialect, const GetPlaylistsQuery& query) {
  Fragment select{"SELECT * FROM playlist WHERE org_id = ?", {query.OrgId}};
  if (!query.Name.empty()) {
    select.Append({" AND name LIKE ?", {dialect.SearchPattern("%" + query.Name + "%")}});
  }
  // A limit of 0 still adds the clause; only a negative one leaves it out. It must follow the
  // conditions, so it is appended last.
  if (query.Limit >= 0) {
    select.Text += dialect.Limit(query.Limit);
  }
  return select;
}

class SQLStore final : public Store {
 public:
  explicit SQLStore(db::DB& db) : db(db) {}

  Result<Playlist> Insert(const Context& ctx, const CreatePlaylistCommand& command) override {
    return db.FromTransaction(ctx, [&](DBSession& session) -> Result<Playlist> {
      Playlist created{.Name = command.Name, .Interval = command.Interval, .OrgId = command.OrgId};
      // Looks in the organisation of the new playlist only, so two organisations may have the same
      // uid.
      created.UID = TRY(NewUID([&](const std::string& uid) { return Find(session, uid, command.OrgId); }));
      // Fills in created.Id, which the item rows need, so the playlist has to be inserted before
      // them.
      TRY(session.Insert(created));
      TRY(session.InsertMulti(ItemsOf(created.Id, command.Items)));
      return created;
    });
  }

  Result<PlaylistDTO> Update(const Context& ctx, const UpdatePlaylistCommand& command) override {
    return db.FromTransaction(ctx, [&](DBSession& session) -> Result<PlaylistDTO> {
      const std::optional<Playlist> stored = TRY(Find(session, command.UID, command.OrgId));
      if (!stored) {
        return models::ErrPlaylistNotFound;
      }
      const Playlist changes{.Name = command.Name, .Interval = command.Interval};
      // Naming the columns has an empty interval written too, and keeps the unset uid and
      // organisation in changes away from the row.
      TRY(session.ID(stored->Id).Cols("name", "interval").Update(changes));
      // The old items must go before the new ones arrive: both carry the same playlist_id, so the
      // other order would delete them all.
      TRY(session.Where("playlist_id = ?", stored->Id).Delete(PlaylistItem{}));
      TRY(session.InsertMulti(NumberedItemsOf(stored->Id, command.Items)));
      return Updated(stored->Id, command);
    });
  }

  Result<Playlist> Get(const Context& ctx, const GetPlaylistByUidQuery& query) override {
    return db.FromSession(ctx, [&](DBSession& session) { return Get(session, query.UID, query.OrgId); });
  }

  Result<std::vector<PlaylistItem>> GetItems(const Context& ctx, const GetPlaylistItemsByUidQuery& query) override {
    return db.FromSession(ctx, [&](DBSession& session) -> Result<std::vector<PlaylistItem>> {
      // Finding the owner first makes an unknown playlist, or one of another organisation, an
      // error rather than an empty list.
      const Playlist owner = TRY(Get(session, query.PlaylistUID, query.OrgId));
      // Sorted by id, thus as stored, because Order may repeat or run backwards.
      return session.Where("playlist_id = ?", owner.Id).Asc("id").Find<PlaylistItem>();
    });
  }

  Result<std::vector<Playlist>> List(const Context& ctx, const GetPlaylistsQuery& query) override {
    const Fragment select = SelectMatching(db.GetDialect(), query);
    return db.FromSession(ctx,
                          [&](DBSession& session) { return session.SQL(select.Text, select.Args).Find<Playlist>(); });
  }

  Result<> Delete(const Context& ctx, const DeletePlaylistCommand& command) override {
    return db.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
      // Nothing found means nothing to do, and the call succeeds. The items are deleted only
      // through a playlist that was found in this organisation.
      if (const std::optional<Playlist> stored = TRY(Find(session, command.UID, command.OrgId))) {
        TRY(session.ID(stored->Id).Delete(Playlist{}));
        TRY(session.Where("playlist_id = ?", stored->Id).Delete(PlaylistItem{}));
      }
      return {};
    });
  }

 private:
  // Gives an empty optional when there is no such playlist, so that each caller decides whether
  // that is an error.
  static Result<std::optional<Playlist>> Find(DBSession& session, std::string_view uid, int64_t orgID) {
    return session.Get<Playlist>("uid = ? AND org_id = ?", uid, orgID);
  }

  static Result<Playlist> Get(DBSession& session, std::string_view uid, int64_t orgID) {
    std::optional<Playlist> found = TRY(Find(session, uid, orgID));
    if (!found) {
      return models::ErrPlaylistNotFound;
    }
    return std::move(*found);
  }

  db::DB& db;
};

/// Double quotes hold for names on MySQL too while this store is in use.
class PlainStore final : public Store {
 public:
  // Both references come from db, which must therefore outlive the store.
  explicit PlainStore(db::DB& db) : dialect(db.GetDialect()), session(db.GetPlainSession()) {}

  Result<Playlist> Insert(const Context& ctx, const CreatePlaylistCommand& command) override {
    Playlist created{.Name = command.Name, .Interval = command.Interval, .OrgId = command.OrgId};
    created.UID = TRY(NewUID([&](const std::string& uid) { return Find(ctx, session, uid, command.OrgId); }));
    TRY(session.WithTransaction(ctx, [&](const SessionTx& tx) -> Result<> {
      // The database assigns the id, and the item rows below need it. It is stored in the outer
      // variable so that the returned playlist has it as well. The column name interval is quoted
      // because it is a keyword in SQL.
      created.Id =
          TRY(tx.ExecWithReturningId(ctx, R"(INSERT INTO playlist (name, "interval", org_id, uid) VALUES (?, ?, ?, ?))",
                                     {created.Name, created.Interval, created.OrgId, created.UID}));
      return InsertItems(ctx, tx, ItemsOf(created.Id, command.Items));
    }));
    return created;
  }

  Result<PlaylistDTO> Update(const Context& ctx, const UpdatePlaylistCommand& command) override {
    // An unknown playlist ends the call here, before a transaction is opened.
    const Playlist stored = TRY(Get(ctx, {command.UID, command.OrgId}));
    TRY(session.WithTransaction(ctx, [&](const SessionTx& tx) -> Result<> {
      TRY(tx.Exec(ctx, R"(UPDATE playlist SET name = ?, "interval" = ? WHERE id = ?)",
                  {command.Name, command.Interval, stored.Id}));
      // Before the insert, as in the other store, or the new items would be deleted with the old.
      TRY(DeleteItems(ctx, tx, stored.Id));
      return InsertItems(ctx, tx, NumberedItemsOf(stored.Id, command.Items));
    }));
    return Updated(stored.Id, command);
  }

  Result<Playlist> Get(const Context& ctx, const GetPlaylistByUidQuery& query) override {
    std::optional<Playlist> found = TRY(Find(ctx, session, query.UID, query.OrgId));
    if (!found) {
      return models::ErrPlaylistNotFound;
    }
    return std::move(*found);
  }

  Result<std::vector<PlaylistItem>> GetItems(const Context& ctx, const GetPlaylistItemsByUidQuery& query) override {
    const Playlist owner = TRY(Get(ctx, {query.PlaylistUID, query.OrgId}));
    std::vector<PlaylistItem> items;
    TRY(session.Select(ctx, items, "SELECT * FROM playlist_item WHERE playlist_id = ? ORDER BY id", {owner.Id}));
    return items;
  }

  Result<std::vector<Playlist>> List(const Context& ctx, const GetPlaylistsQuery& query) override {
    const Fragment select = SelectMatching(dialect, query);
    std::vector<Playlist> found;
    TRY(session.Select(ctx, found, select.Text, select.Args));
    return found;
  }

  Result<> Delete(const Context& ctx, const DeletePlaylistCommand& command) override {
    const std::optional<Playlist> stored = TRY(Find(ctx, session, command.UID, command.OrgId));
    // Succeeds without opening a transaction.
    if (!stored) {
      return {};
    }
    return session.WithTransaction(ctx, [&](const SessionTx& tx) -> Result<> {
      TRY(tx.Exec(ctx, "DELETE FROM playlist WHERE id = ?", {stored->Id}));
      return DeleteItems(ctx, tx, stored->Id);
    });
  }

 private:
  static Result<std::optional<Playlist>> Find(const Context& ctx, const Session& session, std::string_view uid,
                                              int64_t orgID) {
    std::vector<Playlist> found;
    TRY(session.Select(ctx, found, "SELECT * FROM playlist WHERE uid = ? AND org_id = ?", {uid, orgID}));
    return found.empty() ? std::nullopt : std::optional(std::move(found.front()));
  }

  // Takes the session as a parameter so that the callers can pass their transaction; the
  // statements then stand or fall with the rest of it.
  static Result<> InsertItems(const Context& ctx, const Session& session, const std::vector<PlaylistItem>& items) {
    for (const PlaylistItem& item : items) {
      // One statement for each item, in the given order, with the ids left to the database;
      // GetItems relies on those ids for its order. The :names are the columns described for
      // PlaylistItem. The first failure ends the loop and reaches the transaction as its result.
      TRY(session.NamedExec(ctx,
                            R"(INSERT INTO playlist_item (playlist_id, type, value, title, "order"))"
                            " VALUES (:playlist_id, :type, :value, :title, :order)",
                            item));
    }
    return {};
  }

  // Drops the number of rows, so a playlist without items is no failure.
  static Result<> DeleteItems(const Context& ctx, const Session& session, int64_t playlistID) {
    return session.Exec(ctx, "DELETE FROM playlist_item WHERE playlist_id = ?", {playlistID}).Status();
  }

  const migrator::Dialect& dialect;
  const sqlstore::session::SessionDB& session;
};

}  // namespace

// The store keeps a reference to db, which must outlive it.
std::unique_ptr<Store> NewSQLStore(db::DB& db) {
  return std::make_unique<SQLStore>(db);
}

std::unique_ptr<Store> NewPlainStore(db::DB& db) {
  return std::make_unique<PlainStore>(db);
}

}  // namespace lumeris::playlist
