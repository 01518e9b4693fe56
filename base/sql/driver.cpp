#include "base/sql/driver.h"

#include <algorithm>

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

Result<> RefuseSpecialArguments(Args args) {
  if (std::ranges::find(args, Kind::Special, &Value::Kind) != args.end()) {
    return errors::New("sql: this driver takes only plain values as arguments");
  }
  return {};
}

Result<> RefuseIsolationLevels(const TxOptions& options) {
  if (options.Isolation != IsolationLevel::Default) {
    return errors::New("sql: this driver knows no isolation levels");
  }
  return {};
}

}  // namespace lumeris::sql::driver
