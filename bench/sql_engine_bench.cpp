// What the engine of the SQL data sources adds to reading the rows, and how resampling grows with the data.

#include <cstdio>

#include "base/os/memory.h"
#include "base/sql/testkit/databases.h"
#include "bench/lib/timing.h"
#include "pkg/tsdb/sqleng/time_series.h"
#include "plugin-sdk/data/sqlutil/sqlutil.h"

namespace lumeris {
namespace {

// Measures two things apart from each other. The first is one query over a million rows, taken in
// three stages: only read, read into a frame, and turned into a wide frame. Each stage repeats the
// work of the one before, so the differences show what each adds. The second resamples a short and
// a long series to see whether the time grows in step with the rows.
constexpr int Rounds = 5;

/// A million rows of 100 series.
void MeasureReading() {
  const Context ctx;
  const sql::testkit::TestDatabase database("sqlite3");
  const auto db = database.Open();
  // Row 250 is `series-50` at 1600000002 with the value 125. The rows go in by ascending time, 100
  // to each second.
  MUST(db->Exec(ctx,
                "CREATE TABLE m (time BIGINT, metric VARCHAR(10), value DOUBLE PRECISION);"
                "WITH RECURSIVE s(n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM s WHERE n < 999999) "
                "INSERT INTO m SELECT 1600000000 + n / 100, 'series-' || (n % 100), n * 0.5 FROM s"));
  // Runs the query again for each measurement, so its cost is part of all three figures.
  const auto query = [&] { return MUST(db->Query(ctx, "SELECT time, metric, value FROM m")); };
  Timing alone, frame, wide;
  for (int round = 0; round < Rounds; ++round) {
    alone.Run([&] {
      sql::Rows rows = query();
      while (MUST(rows.Next())) {
      }
      return 0;
    });
    const auto read = [&] {
      sql::Rows rows = query();
      return MUST(sqlutil::FrameFromRows(rows, -1));
    };
    frame.Run(read);
    wide.Run([&] {
      const data::FramePtr table = read();
      // The times are stored as whole seconds in a BIGINT. Column 0 is converted within the table,
      // and this must happen before the widening, which arranges the rows by time.
      MUST(sqleng::ConvertSQLTimeColumnToEpochMS(*table, 0));
      return MUST(data::LongToWide(*table));
    });
  }
  std::printf(
      "SQL engine, a million rows: read alone %.0f ms, into a frame %.0f ms, into a wide one %.0f ms, ratio %.1f\n",
      alone.Best, frame.Best, wide.Best, wide.Best / alone.Best);
}

// One value every 10 seconds from 0 on: row 3 is at 30 s with 1.5.
data::FramePtr MakeSeries(int64_t rows) {
  const data::FieldPtr times = data::NewField<Time>("time");
  const data::FieldPtr values = data::NewField<data::Optional<double>>("value");
  for (int64_t row = 0; row < rows; ++row) {
    times->Push(Time::FromUnix(10 * row));
    values->Push(0.5 * static_cast<double>(row));
  }
  return data::NewFrame("", {times, values});
}

void MeasureResampling() {
  Timing ofFew, ofMany;
  // The pairs hold pointers, so that the times end up in the two variables printed below and not
  // in copies.
  for (const auto& [rows, timing] : {std::pair(1'000, &ofFew), std::pair(100'000, &ofMany)}) {
    const data::FramePtr series = MakeSeries(rows);
    // Ends one step after the last row: 1,000 rows reach 9,990 s and the range 10,000 s. The
    // interval of 10 s equals the distance between the rows.
    const backend::TimeRange range{Time::FromUnix(0), Time::FromUnix(10 * rows)};
    for (int round = 0; round < 5 * Rounds; ++round) {
      timing->Run([&] { return MUST(sqleng::Resample(series, {{}, 10s}, range)); });
    }
  }
  // With 100 times the rows, a time that grows linearly gives a ratio near 100, while a quadratic
  // one would head for 10,000.
  std::printf("SQL engine, resampling 100,000 rows: %.2f ms, 1,000 rows %.3f ms, ratio %.0f (at most 150)\n",
              ofMany.Best, ofFew.Best, ofMany.Best / ofFew.Best);
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::os::KeepFreedMemory();  // As the server does.
  lumeris::MeasureReading();
  lumeris::MeasureResampling();
}
