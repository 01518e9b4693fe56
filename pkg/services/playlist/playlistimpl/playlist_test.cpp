/*
 * Puts the playlist service through the same tests on both of its stores, so the two must agree on
 * order, numbering, errors and what a failure leaves behind. Playlists are made and read through
 * the service, while row counts are taken from the tables directly, which also reveals items left
 * without a playlist.
 */
#include "pkg/services/playlist/playlist.h"

#include "pkg/models/errors.h"
#include "pkg/server/testkit/both_stores.h"
#include "pkg/services/sqlstore/testkit/accounts.h"

namespace lumeris::playlist {
namespace {

using models::ErrCommandMissingFields;
using models::ErrPlaylistNotFound;
using sqlstore::testkit::CountRows;
using sqlstore::testkit::Pluck;
using testing::IsEmpty;
using testing::SizeIs;
using testing::UnorderedElementsAre;

class PlaylistsTest : public testkit::BothStoresTest {
 protected:
  Playlist New(const std::string& name, int64_t orgID = 1, std::vector<PlaylistItemDTO> items = {}) {
    return MUST(playlists.Create(ctx, {.Name = name, .Interval = "5m", .Items = std::move(items), .OrgId = orgID}));
  }

  /// "type=value/title#order", in the order stored.
  std::vector<std::string> ItemsOf(const Playlist& list) {
    std::vector<std::string> items;
    for (const PlaylistItem& item : MUST(playlists.GetItems(ctx, {list.UID, list.OrgId}))) {
      EXPECT_EQ(item.PlaylistId, list.Id);
      items.push_back(text::Format("%s=%s/%s#%d", item.Type, item.Value, item.Title, item.Order));
    }
    return items;
  }

  // The default of -1 asks for no limit; 0 would be a real one.
  std::vector<std::string> Search(const std::string& name, int64_t limit = -1) {
    return Pluck(MUST(playlists.Search(ctx, {.Name = name, .Limit = limit, .OrgId = 1})), &Playlist::Name);
  }

  Service& playlists = *console.Services().Playlists;
  // The orders 5, 5, 1 are neither unique nor ascending, so sorting by them would show up. The
  // second item brings an id and a playlist id of 9, both of which must be ignored.
  const std::vector<PlaylistItemDTO> items = {{.Type = "dashboard_by_tag", .Title = "Ops", .Value = "ops", .Order = 5},
                                              {.Id = 9, .PlaylistId = 9, .Type = "b", .Value = "2", .Order = 5},
                                              {.Type = "dashboard_by_id", .Value = "3", .Order = 1}};
};
ON_BOTH_STORES(PlaylistsTest);

TEST_P(PlaylistsTest, AreKeptWithTheirItems) {
  const Playlist made = New("Morning", 1, items);
  const Playlist found = MUST(playlists.Get(ctx, {made.UID, 1}));
  EXPECT_EQ(std::tie(found.Id, found.UID, found.Name, found.Interval, found.OrgId),
            std::tuple(made.Id, made.UID, "Morning", "5m", 1));
  EXPECT_THAT(ItemsOf(made), testing::ElementsAre("dashboard_by_tag=ops/Ops#5", "b=2/#5", "dashboard_by_id=3/#1"));
  const Playlist other = New("Evening", 1, items);

  // The last item now comes first. Their orders were 1 and 5 and become 1 and 2, since an update
  // numbers by position.
  const PlaylistDTO updated = MUST(playlists.Update(ctx, {1, made.UID, "Noon", "", {items[2], items[0]}}));
  EXPECT_EQ(std::tie(updated.Id, updated.UID, updated.Name), std::tie(made.Id, made.UID, "Noon"));
  // The empty interval must replace "5m" rather than be passed over as unset.
  EXPECT_EQ(MUST(playlists.Get(ctx, {made.UID, 1})).Interval, "");
  EXPECT_THAT(ItemsOf(made), testing::ElementsAre("dashboard_by_id=3/#1", "dashboard_by_tag=ops/Ops#2"));
  MUST(playlists.Update(ctx, {1, made.UID, "Noon", "1m", {}}));
  EXPECT_THAT(ItemsOf(made), IsEmpty());

  MUST(playlists.Delete(ctx, {other.UID, 1}));
  // Deleting again finds nothing and still succeeds.
  EXPECT_OK(playlists.Delete(ctx, {other.UID, 1}));
  EXPECT_EQ(CountRows(store, "playlist"), 1);
  // The items of the deleted playlist went with it, and the update above had already emptied the
  // remaining one.
  EXPECT_EQ(CountRows(store, "playlist_item"), 0);
}

TEST_P(PlaylistsTest, AreFoundByAPartOfTheirName) {
  for (const char* name : {"Ops day", "Ops night", "Sales"}) {
    New(name);
  }
  // In another organisation, so no search below may return it although its name matches.
  New("Ops elsewhere", 2);
  EXPECT_THAT(Search(""), UnorderedElementsAre("Ops day", "Ops night", "Sales"));
  EXPECT_THAT(Search("Ops"), UnorderedElementsAre("Ops day", "Ops night"));
  // The percent sign inside the name works as a wildcard, so the pattern spans "ps " in the
  // middle.
  EXPECT_THAT(Search("O%night"), UnorderedElementsAre("Ops night"));
  // Only the number is checked, because the search promises no order.
  EXPECT_THAT(Search("", 2), SizeIs(2));
}

TEST_P(PlaylistsTest, BelongToOneOrganisation) {
  const Playlist made = New("Morning", 1, items);
  EXPECT_FAILS(playlists.Get(ctx, {made.UID, 2}), ErrPlaylistNotFound);
  EXPECT_FAILS(playlists.GetItems(ctx, {made.UID, 2}), ErrPlaylistNotFound);
  EXPECT_FAILS(playlists.Update(ctx, {2, made.UID, "Theirs", "", {}}), ErrPlaylistNotFound);
  // For organisation 2 this playlist does not exist, so the call succeeds and, as the next lines
  // show, removes nothing.
  EXPECT_OK(playlists.Delete(ctx, {made.UID, 2}));
  EXPECT_EQ(MUST(playlists.Get(ctx, {made.UID, 1})).Name, "Morning");
  EXPECT_THAT(ItemsOf(made), SizeIs(3));

  // Each pair lacks one half of the key: first the uid, then the organisation.
  for (const auto& [uid, orgID] : {std::pair<std::string, int64_t>{"", 1}, {made.UID, 0}}) {
    EXPECT_FAILS(playlists.Get(ctx, {uid, orgID}), ErrCommandMissingFields);
    EXPECT_FAILS(playlists.GetItems(ctx, {uid, orgID}), ErrCommandMissingFields);
    EXPECT_FAILS(playlists.Update(ctx, {orgID, uid, "Theirs", "", {}}), ErrCommandMissingFields);
    EXPECT_FAILS(playlists.Delete(ctx, {uid, orgID}), ErrCommandMissingFields);
  }
  EXPECT_FAILS(playlists.Search(ctx, {}), ErrCommandMissingFields);
}

TEST_P(PlaylistsTest, AFailedUpdateChangesNothing) {
  const Playlist made = New("Morning", 1, items);
  // Longer than the type column allows where the database enforces lengths.
  const PlaylistItemDTO refused{.Type = std::string(300, 't')};
  if (store.GetDialect().DriverName() != migrator::SQLite) {  // Which knows no lengths.
    // The acceptable item goes first, so that by the time the second is refused there are already
    // writes to undo.
    EXPECT_FALSE(playlists.Update(ctx, {1, made.UID, "Noon", "", {items[0], refused}}).Ok());
    EXPECT_FALSE(playlists.Create(ctx, {.Name = "Noon", .Items = {items[0], refused}, .OrgId = 1}).Ok());
  }
  EXPECT_THAT(Search(""), UnorderedElementsAre("Morning"));
  EXPECT_THAT(ItemsOf(made), SizeIs(3));
  // The three original items only: neither the failed update nor the failed creation left its
  // first item behind.
  EXPECT_EQ(CountRows(store, "playlist_item"), 3);
}

}  // namespace
}  // namespace lumeris::playlist
