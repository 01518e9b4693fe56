#include "base/sql/driver.h"

namespace lumeris::sql::driver {

std::string FormatTimeArgument(const Time& time, const Zone& zone) {
  // West of Greenwich the zero time would fall into the year 0, which PostgreSQL does not have.
  return (time.IsZero() ? time.UTC() : time.In(zone)).Format(layouts::DateTime);
}

Result<> CheckArgumentCount(size_t placeholders, Args args) {
  if (placeholders != args.size()) {
    return errors::Format("sql: expected %d arguments, got %d", placeholders, args.size());
  }
  return {};
}

}  // namespace lumeris::sql::driver
