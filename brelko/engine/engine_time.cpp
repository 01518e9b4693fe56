/*
 * Converts times into the values that columns store: the time is moved to the column's zone, and
 * then the SQL type selects a text layout, Unix seconds or the time itself.
 */
#include "base/tasks/clock.h"
#include "brelko/engine.h"

namespace lumeris::brelko {

sql::Value Engine::FormatTime(const brelko::SQLType& type, const Time& time) const {
  if (type.Is("DATETIME", "TIMESTAMP", "VARCHAR")) {
    return time.Format(layouts::DateTime);
  }
  if (type.Is("BIGINT", "INT")) {
    return time.Unix();
  }
  if (type.Is("DATE")) {
    return time.Format(layouts::DateOnly);
  }
  if (type.Is("TIME")) {
    return time.Format(layouts::TimeOnly);
  }
  if (type.Is("TIMESTAMPZ")) {
    return time.Format(DBType() == dbtype::MSSQL ? "%Y-%m-%dT%H:%M:%S%7f%K" : layouts::RFC3339Nano);
  }
  return time;
}

sql::Value Engine::FormatColTime(const Column& column, const Time& time) const {
  // Tested before any formatting, so that a zero time is not stored as a date.
  if (time.IsZero()) {
    return column.Nullable ? sql::Value() : sql::Value("");
  }
  return FormatTime(column.SQLType, time.In(ZoneOf(column)));
}

Engine::Now Engine::NowTime(const Column& column) const {
  const Time now = clock->Now();
  // Both parts come from a single clock reading, so they differ in zone and precision but not in
  // the moment they stand for.
  return {FormatTime(column.SQLType, now.In(ZoneOf(column))), now.In(*tzLocation)};
}

}  // namespace lumeris::brelko
