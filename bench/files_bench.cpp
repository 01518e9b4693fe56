// A page of 100 entries of a database folder on SQLite, when the folder is alone and when other folders and
// organisations hold 100 times its rows. The second should cost at most 1.5 times as much.
//
// It is measured twice: for a folder that was written in one go, and for one whose every row lies on another page of
// the database, which is the worst case for SQLite's page cache.

#include <algorithm>
#include <cstdio>

#include "pkg/infra/filestorage/db_storage.h"
#include "pkg/infra/log/output.h"
#include "pkg/services/sqlstore/testkit/store.h"

namespace lumeris::filestorage {
namespace {

constexpr int FilesEach = 200;
constexpr int FoldersEachOrg = 10;
constexpr int Rounds = 100;

enum class Layout : uint8_t { Together, Scattered };

class Installation {
 public:
  explicit Installation(int folders, Layout layout = Layout::Together) {
    const auto all = NewDBStorage({}, *store, around.Clock, nullptr, "/");
    MUST(store->InTransaction({}, [&](const Context& ctx) -> Result<> {
      for (int file = 0; file < folders * FilesEach; ++file) {
        const int folder = layout == Layout::Together ? file / FilesEach : file % folders;
        const int number = layout == Layout::Together ? file % FilesEach : file / folders;
        const std::string path = text::Format("/%d/resources/folder%d/file%03d.json", folder / FoldersEachOrg + 1,
                                              folder % FoldersEachOrg, number * 37 % FilesEach);
        const PropertyMap properties{{"author", "someone"}};
        TRY(all->Upsert(ctx, {.Path = path, .Contents = std::string(200, 'x'), .Properties = properties}));
      }
      return {};
    }));
  }

  double Microseconds(const Paging& paging, const ListOptions& options) {
    const tasks::Clock& clock = tasks::Clock::System();
    const Instant start = clock.Monotonic();
    const ListResponse page = MUST(storage->List({}, "/folder0", paging, options));
    const Duration spent = clock.Since(start);
    if (page.Files->size() != DefaultPageSize || page.Files->back().Properties.empty()) {
      errors::Fail("the page has %d entries, or its last lacks properties", page.Files->size());
    }
    return std::chrono::duration<double, std::micro>(spent).count();
  }

 private:
  const std::unique_ptr<sql::testkit::TestDatabase> database = sqlstore::testkit::MigratedDatabase("sqlite3");
  sqlstore::testkit::Surroundings around{sqlstore::testkit::DatabaseSettings(*database)};
  const std::unique_ptr<sqlstore::SQLStore> store = MUST(sqlstore::SQLStore::New(around.ForStore()));
  const std::unique_ptr<FileStorage> storage = NewDBStorage({}, *store, around.Clock, nullptr, "/1/resources/");
};

void Run() {
  log::SetOutputs({});
  Installation alone(1);
  Installation together(101, Layout::Together);
  Installation scattered(101, Layout::Scattered);
  const auto report = [&](const char* what, Installation& crowded, const Paging& paging, const ListOptions& options) {
    // The sides take turns and the best round of each counts, so that other load on the machine cancels out.
    double few = 1e9;
    double many = 1e9;
    for (int round = 0; round < Rounds; ++round) {
      few = std::min(few, alone.Microseconds(paging, options));
      many = std::min(many, crowded.Microseconds(paging, options));
    }
    std::printf("%-34s alone %6.0f us, among 100 times the rows %6.0f us, ratio %.2f (at most 1.5)\n", what, few, many,
                many / few);
  };
  const ListOptions entries{.WithFiles = true, .WithFolders = true};
  report("Page of 100 entries:", together, {}, entries);
  report("The next page, with contents:", together, {.After = "/folder0/file099.json"}, {.WithContents = true});
  report("Page of 100 scattered entries:", scattered, {}, entries);
}

}  // namespace
}  // namespace lumeris::filestorage

int main() {
  lumeris::filestorage::Run();
}
