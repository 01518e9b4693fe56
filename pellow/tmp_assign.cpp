/*
 * Writes a SQL value into a typed destination as text or integer, leaving it untouched where the
 * source's conversion fails.
 */
#include "base/records/records.h"
#include "base/sql/value.h"
namespace lumeris::pellow {
Result<> ConvertAssign(records::Ref destination, const sql::Value& source) {
  if (destination.type->kind == records::Kind::Text) { *static_cast<std::string*>(destination.value) = TRY(source.ToText()); return {}; }
  (void)records::SetInteger(destination, TRY(source.ToInt()));
  return {};
}
}
