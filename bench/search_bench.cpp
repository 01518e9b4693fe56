// The first page of a search through 10,000 dashboards on SQLite, from the user's permissions to the rows as records.
// With access control it should take under 50 ms; without, at most 1.2 times as long as in the database's own shell.
// The first 1,000 dashboards, through the dashboard store, should take at most 1.3 times as long.

#include <algorithm>
#include <cstdio>

#include "base/os/memory.h"
#include "base/testkit/process.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/services/dashboards/database/store.h"
#include "pkg/services/featuremgmt/testkit/toggles.h"
#include "pkg/services/sqlstore/permissions/dashboard.h"
#include "pkg/services/sqlstore/searchstore/builder.h"
#include "pkg/services/sqlstore/searchstore/filters.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/services/tag/tagimpl/tag.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris {
namespace {

using models::PermissionType;
using searchstore::Fragment;
using sqlstore::SQLStore;

constexpr int Folders = 100;
constexpr int Dashboards = 10'000;
constexpr int PageSize = 50;
constexpr int LargePageSize = 1000;
constexpr int TagsEach = 2;
constexpr int Rounds = 15;
constexpr int64_t OrgID = 1;
constexpr int64_t UserID = 2;

struct Hit {
  int64_t Id = 0;
  std::string Uid;
  std::string Title;
  std::string Slug;
  std::string Term;
  bool IsFolder = false;
  int64_t FolderId = 0;
  std::string FolderUid;
  std::string FolderSlug;
  std::string FolderTitle;
};
DESCRIBE(Hit, FIELD(Id), FIELD(Uid), FIELD(Title), FIELD(Slug), FIELD(Term), FIELD(IsFolder), FIELD(FolderId),
         FIELD(FolderUid), FIELD(FolderSlug), FIELD(FolderTitle));

/// Each entry has a document of 4 KB. Every second folder has permissions of its own, and half of those let the user
/// in.
Result<> Fill(sqlstore::DBSession& session) {
  const std::string document(4096, ' ');
  const Time created = Time::FromUnix(1'700'000'000);
  for (int id = 1; id <= Folders + Dashboards; ++id) {
    const bool isFolder = id <= Folders;
    const bool hasACL = isFolder && id % 2 == 0;
    const std::string title = text::Format("Board %05d", id * 7919 % 100'000);
    TRY(session.Exec(
        "INSERT INTO dashboard (id, org_id, uid, title, slug, data, version, folder_id, is_folder, has_acl, created, "
        "updated) VALUES (?, ?, ?, ?, ?, ?, 1, ?, ?, ?, ?, ?)",
        id, OrgID, text::Format("uid%d", id), title, title, document, isFolder ? 0 : id % Folders + 1, isFolder, hasACL,
        created, created));
    for (int tag = 0; tag < TagsEach; ++tag) {
      TRY(session.Exec("INSERT INTO dashboard_tag (dashboard_id, term) VALUES (?, ?)", id,
                       text::Format("tag%d", (id + tag) % 40)));
    }
    if (hasACL) {
      TRY(
          session.Exec("INSERT INTO dashboard_acl (org_id, dashboard_id, user_id, permission, created, updated) "
                       "VALUES (?, ?, ?, 1, ?, ?)",
                       OrgID, id, id % 4 == 0 ? UserID : UserID + 1, created, created));
    }
  }
  return {};
}

/// Somebody who may read three folders in four with what they hold, and 500 single dashboards.
user::SignedInUser Reader() {
  user::ScopesByAction held;
  for (int id = 1; id <= Folders; ++id) {
    if (id % 4 != 2) {
      held["folders:read"].push_back(text::Format("folders:uid:uid%d", id));
    }
  }
  held["dashboards:read"] = held["folders:read"];
  for (int id = Folders + 1; id <= Folders + Dashboards; id += 20) {
    held["dashboards:read"].push_back(text::Format("dashboards:uid:uid%d", id));
  }
  return {.UserID = UserID, .OrgID = OrgID, .Permissions = {{OrgID, std::move(held)}}};
}

template <class Permitted>
Fragment FirstPage(const SQLStore& store, const Permitted& permitted, int pageSize = PageSize) {
  return searchstore::Builder{store.GetDialect(), {permitted, searchstore::OrgFilter{OrgID}}}.ToSQL(pageSize, 1);
}

double MillisecondsInDashboards(dashboards::Store& dashboards, const user::SignedInUser& reader) {
  const auto start = std::chrono::steady_clock::now();
  const auto hits = MUST(dashboards.FindDashboards(
      {}, {.SignedInUser = &reader, .Limit = LargePageSize, .Permission = PermissionType::View}));
  const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - start;
  if (hits.size() != LargePageSize * TagsEach) {
    errors::Fail("the large page has %d rows", hits.size());
  }
  return taken.count();
}

template <class Permitted>
double MillisecondsInStore(SQLStore& store, const Permitted& permitted) {
  const auto start = std::chrono::steady_clock::now();
  const Fragment search = FirstPage(store, permitted);
  const auto hits = MUST(store.NewSession({}).SQL(search.Text, search.Args).Find<Hit>());
  const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - start;
  if (hits.size() != PageSize * TagsEach) {
    errors::Fail("the page has %d rows", hits.size());
  }
  return taken.count();
}

std::string WithLiterals(const Fragment& statement) {
  std::string written = statement.Text;
  for (const sql::Value& value : statement.Args) {
    const std::string literal = value.Kind() == sql::Kind::Text ? "'" + value.Text() + "'" : value.String();
    written = text::Replace(written, "?", literal, 1);
  }
  return written + ";\n";
}

/// By the shell's own timer, and of a second run, when it has read the schema and filled its cache as the store has.
double MillisecondsInShell(const std::string& path, const Fragment& search, size_t pageSize = PageSize) {
  const std::string statement = WithLiterals(search);
  const testkit::Outcome shell =
      testkit::Run({.Arguments = {"sqlite3", "-bail", path}, .Input = ".timer on\n" + statement + statement});
  if (shell.Status != 0 || text::Count(shell.Output, "|tag") != 2 * pageSize * TagsEach) {
    errors::Fail("the shell answered: %s", shell.Output);
  }
  const std::string_view timing = text::CutLast(shell.Output, "Run Time: real ").After;
  return MUST(text::ParseFloat(text::Cut(timing, " ").Before)) * 1000;
}

void Measure() {
  const auto database = sqlstore::testkit::MigratedDatabase("sqlite3");
  sqlstore::testkit::Surroundings around(sqlstore::testkit::DatabaseSettings(*database));
  const auto store = MUST(SQLStore::New(around.ForStore()));
  MUST(store->WithTransactionalDbSession({}, Fill));

  const user::SignedInUser reader = Reader();
  const permissions::AccessControlDashboardPermissionFilter byScopes(reader, PermissionType::View);
  const permissions::DashboardPermissionFilter byRows{roletype::RoleViewer, store->GetDialect(), UserID, OrgID};

  const testkit::Toggles toggles;
  const auto tags = tag::ProvideService(*store);
  metrics::Catalogue catalogue(around.Metrics);
  const auto dashboards = dashboards::database::ProvideDashboardStore({.DB = *store,
                                                                       .Cfg = around.Cfg,
                                                                       .Features = toggles,
                                                                       .Tags = *tags,
                                                                       .Clock = around.Clock,
                                                                       .Metrics = catalogue});

  // The sides take turns and the best round of each counts, so that other load on the machine cancels out.
  double accessControl = 1e9;
  double legacy = 1e9;
  double shell = 1e9;
  double large = 1e9;
  double largeInShell = 1e9;
  for (int round = 0; round < Rounds; ++round) {
    accessControl = std::min(accessControl, MillisecondsInStore(*store, byScopes));
    legacy = std::min(legacy, MillisecondsInStore(*store, byRows));
    shell = std::min(shell, MillisecondsInShell(database->Name, FirstPage(*store, byRows)));
    // The second one counts: starting the shell has made our memory slow to touch for the first time.
    MillisecondsInDashboards(*dashboards, reader);
    large = std::min(large, MillisecondsInDashboards(*dashboards, reader));
    largeInShell = std::min(
        largeInShell, MillisecondsInShell(database->Name, FirstPage(*store, byScopes, LargePageSize), LargePageSize));
  }
  std::printf("Search, first 50 of 10,000 dashboards, access-control filter: %.1f ms (under 50)\n", accessControl);
  std::printf(
      "Search, the same with the legacy filter: ours %.1f ms, sqlite3 shell %.1f ms, ratio %.2f (at most 1.2)\n",
      legacy, shell, legacy / shell);
  std::printf("Search, first 1,000 dashboards: ours %.1f ms, sqlite3 shell %.1f ms, ratio %.2f (at most 1.3)\n", large,
              largeInShell, large / largeInShell);
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::os::KeepFreedMemory();  // As the server does.
  lumeris::Measure();
}
