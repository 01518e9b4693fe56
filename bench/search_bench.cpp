// The first page of a search through 10,000 dashboards on SQLite, from the user's permissions to the rows as records.
// With access control it should take under 50 ms; without, at most 1.2 times as long as in the database's own shell.
// The first 1,000 dashboards, over HTTP with a session's cookie, should take at most 1.3 times as long. A look at all
// titles should take under 2 ms, which is less than the shell's timer can tell.

#include <algorithm>
#include <cstdio>

#include "base/os/memory.h"
#include "base/testkit/process.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/infra/log/output.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/sqlstore/permissions/dashboard.h"
#include "pkg/services/sqlstore/searchstore/builder.h"
#include "pkg/services/sqlstore/searchstore/filters.h"
#include "pkg/services/sqlstore/sqlstoreimpl/sqlstore.h"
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
constexpr int RunsEach = 3;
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

/// Three folders in four with what they hold, and 500 single dashboards.
std::vector<accesscontrol::Permission> Readable() {
  std::vector<accesscontrol::Permission> held;
  for (int id = 1; id <= Folders; ++id) {
    if (id % 4 != 2) {
      const std::string scope = text::Format("folders:uid:uid%d", id);
      held.push_back({.Action = "folders:read", .Scope = scope});
      held.push_back({.Action = "dashboards:read", .Scope = scope});
    }
  }
  for (int id = Folders + 1; id <= Folders + Dashboards; id += 20) {
    held.push_back({.Action = "dashboards:read", .Scope = text::Format("dashboards:uid:uid%d", id)});
  }
  return held;
}

template <class Permitted>
Fragment FirstPage(const SQLStore& store, const Permitted& permitted, int pageSize = PageSize) {
  return searchstore::Builder{store.GetDialect(), {permitted, searchstore::OrgFilter{OrgID}}}.ToSQL(pageSize, 1);
}

double MillisecondsOverHTTP(testkit::Caller& caller) {
  const auto start = std::chrono::steady_clock::now();
  const testkit::Answer answer = caller.Get(text::Format("/api/search?limit=%d", LargePageSize));
  const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - start;
  if (text::Count(answer.Body, "\"tags\":[\"tag") != LargePageSize) {
    errors::Fail("the large page is %d: %.200s", answer.Status, answer.Body);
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

/// By the shell's own timer. The first run doesn't count: it reads the schema and fills the cache.
double MillisecondsInShell(const std::string& path, const Fragment& search, size_t pageSize = PageSize) {
  std::string input = ".timer on\n";
  for (int run = 0; run <= RunsEach; ++run) {
    input += WithLiterals(search);
  }
  const testkit::Outcome shell = testkit::Run({.Arguments = {"sqlite3", "-bail", path}, .Input = input});
  if (shell.Status != 0 || text::Count(shell.Output, "|tag") != (RunsEach + 1) * pageSize * TagsEach) {
    errors::Fail("the shell answered: %s", shell.Output);
  }
  const std::vector<std::string_view> timings = text::SplitViews(shell.Output, "Run Time: real ");
  double best = 1e9;
  for (size_t run = 2; run < timings.size(); ++run) {
    best = std::min(best, MUST(text::ParseFloat(text::Cut(timings[run], " ").Before)) * 1000);
  }
  return best;
}

void Measure() {
  testkit::Console console({.RealTime = true});
  log::SetOutputs({});
  auto& store = dynamic_cast<SQLStore&>(*console.Services().SQLStore);
  MUST(store.WithTransactionalDbSession({}, Fill));
  const testkit::Account account = console.NewUser("reader");
  if (account.ID != UserID) {
    errors::Fail("the reader's id is %d", account.ID);
  }
  accesscontrol::testkit::Grant(store, {.UserID = account.ID}, Readable());
  testkit::Caller caller = console.As(account);
  std::string path;
  MUST(store.NewSession({}).SQL("SELECT file FROM pragma_database_list").Get(path));

  const user::SignedInUser reader = console.Identity(account);
  const permissions::AccessControlDashboardPermissionFilter byScopes(reader, PermissionType::View);
  const permissions::DashboardPermissionFilter byRows{roletype::RoleViewer, store.GetDialect(), UserID, OrgID};
  // The last titles, so that all are looked at.
  const searchstore::TitleFilter byTitle{store.GetDialect(), "board 99"};

  // The sides take turns and the best round of each counts, so that other load on the machine cancels out.
  double accessControl = 1e9;
  double legacy = 1e9;
  double shell = 1e9;
  double title = 1e9;
  double large = 1e9;
  double largeInShell = 1e9;
  for (int round = 0; round < Rounds; ++round) {
    shell = std::min(shell, MillisecondsInShell(path, FirstPage(store, byRows)));
    largeInShell =
        std::min(largeInShell, MillisecondsInShell(path, FirstPage(store, byScopes, LargePageSize), LargePageSize));
    // Starting the shell has made our memory slow to touch for the first time.
    for (int run = 0; run <= RunsEach; ++run) {
      accessControl = std::min(accessControl, MillisecondsInStore(store, byScopes));
      legacy = std::min(legacy, MillisecondsInStore(store, byRows));
      title = std::min(title, MillisecondsInStore(store, byTitle));
      large = std::min(large, MillisecondsOverHTTP(caller));
    }
  }
  std::printf("Search, first 50 of 10,000 dashboards, access-control filter: %.1f ms (under 50)\n", accessControl);
  std::printf(
      "Search, the same with the legacy filter: ours %.1f ms, sqlite3 shell %.1f ms, ratio %.2f (at most 1.2)\n",
      legacy, shell, legacy / shell);
  std::printf("Search, by title: %.2f ms (under 2)\n", title);
  std::printf(
      "Search, first 1,000 dashboards over HTTP: ours %.1f ms, sqlite3 shell %.1f ms, ratio %.2f (at most 1.3)\n",
      large, largeInShell, large / largeInShell);
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::os::KeepFreedMemory();  // As the server does.
  lumeris::Measure();
}
