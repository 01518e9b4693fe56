// Reads 1,000 rows of 20 columns into structs, through the access layer and by hand through SQLite's C interface.

#include <sqlite3.h>

#include <array>
#include <cstdio>

#include "base/sql/db.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "bench/lib/timing.h"

namespace lumeris {
namespace {

// Fills a table with 8 integer, 2 real and 10 text columns, and reads it into the same vector of
// structs in two ways. The results are compared once before any timing, so that both sides are
// known to do the same work. After that they take turns, and the ratio comes from the best time of
// each.
constexpr int RowCount = 1000;
constexpr int Rounds = 500;
constexpr int Integers = 8;
constexpr int Reals = 2;
constexpr int Texts = 10;
constexpr const char* Select = "SELECT * FROM item";

// The arrays stand in the order of the table's columns. Both readers walk through them with one
// running column number, so a change of order here has to be made in `Fill` too.
struct Item {
  std::array<int64_t, Integers> integers;
  std::array<double, Reals> reals;
  std::array<std::string, Texts> texts;

  bool operator==(const Item&) const = default;
};

void Fill(sql::DB& db) {
  std::vector<std::string> columns;
  std::vector<std::string> values;
  // The number in a column's name runs on over the three calls: integers get 0 to 7, reals 8 and
  // 9, texts 10 to 19. `i` starts again with each call, so the number put into `value` is 1, 4, 7
  // and so on for each type.
  const auto add = [&](int count, std::string_view type, std::string_view value) {
    for (int i = 0; i < count; i++) {
      columns.push_back(text::Format("column_%d %s", columns.size(), type));
      values.push_back(text::Format(value, i * 3 + 1));
    }
  };
  add(Integers, "INTEGER", "n * n * %d");
  add(Reals, "REAL", "n / 7.0 + %d");
  // Gives texts of 5, 8, 11 and so on up to 32 characters. The full text has at least 37, so none
  // comes out shorter than asked.
  add(Texts, "TEXT", "substr(n || ' is the number of this row among all', 1, %d + 4)");
  // The recursion has no condition of its own. The LIMIT is what ends it, after `RowCount`
  // numbers.
  MUST(db.Exec(Context(),
               text::Format("CREATE TABLE item (%s);"
                            "WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers LIMIT %d) "
                            "INSERT INTO item SELECT %s FROM numbers",
                            text::Join(columns, ", "), RowCount, text::Join(values, ", "))));
}

// Sends the query anew with each call, and fills each struct in place within the vector. Like
// `ByHand` it reserves no room beforehand, so the growing of the vector costs both sides the same.
std::vector<Item> ThroughOurs(const Context& ctx, sql::DB& db) {
  std::vector<Item> items;
  sql::Rows rows = MUST(db.Query(ctx, Select));
  while (MUST(rows.Next())) {
    Item& item = items.emplace_back();
    int column = 0;
    for (int64_t& integer : item.integers) {
      integer = rows[column++].Int();
    }
    for (double& real : item.reals) {
      real = rows[column++].Float();
    }
    for (std::string& text : item.texts) {
      text = rows[column++].Text();
    }
  }
  return items;
}

// Takes a statement that is prepared and at its start, and leaves it so for the next round.
std::vector<Item> ByHand(sqlite3_stmt* statement) {
  std::vector<Item> items;
  while (sqlite3_step(statement) == SQLITE_ROW) {
    Item& item = items.emplace_back();
    int column = 0;
    for (int64_t& integer : item.integers) {
      integer = sqlite3_column_int64(statement, column++);
    }
    for (double& real : item.reals) {
      real = sqlite3_column_double(statement, column++);
    }
    for (std::string& text : item.texts) {
      // The text is asked for before its size, since the size then is that of the UTF-8 form just
      // made. Only the second call moves `column` on, so both concern the same value. `Fill`
      // writes no NULL, for which the pointer would be null.
      const auto* start = reinterpret_cast<const char*>(sqlite3_column_text(statement, column));
      text.assign(start, sqlite3_column_bytes(statement, column++));
    }
  }
  sqlite3_reset(statement);
  return items;
}

}  // namespace
}  // namespace lumeris

int main() {
  using namespace lumeris;
  const testkit::TempFolder folder;
  const std::string file = folder / "bench.db";
  const auto db = MUST(sql::Open("sqlite3", file));
  Fill(*db);
  const CancelScope ctx = Context().WithCancel();

  // The hand-written side has the same advantages: no mutex, and its statement compiled beforehand.
  sqlite3* handle = nullptr;
  sqlite3_stmt* statement = nullptr;
  sqlite3_open_v2(file.c_str(), &handle, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
  sqlite3_prepare_v2(handle, Select, -1, &statement, nullptr);
  // The row count is checked as well, because two empty results would also be equal.
  if (const auto items = ByHand(statement); items.size() != RowCount || items != ThroughOurs(ctx, *db)) {
    errors::Fail("the two sides read different rows");
  }

  Timing ours, byHand;
  for (int round = 0; round < Rounds; round++) {
    ours.Run([&] { ThroughOurs(ctx, *db); });
    byHand.Run([&] { ByHand(statement); });
  }
  // The statement goes first, since SQLite does not close a connection that still has one.
  sqlite3_finalize(statement);
  sqlite3_close(handle);
  std::printf("SQL, 1,000 rows of 20 columns: access layer %.3f ms, by hand %.3f ms, ratio %.2f (at most 1.2)\n",
              ours.Best, byHand.Best, ours.Best / byHand.Best);
}
