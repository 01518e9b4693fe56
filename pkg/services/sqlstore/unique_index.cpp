#include "pkg/services/sqlstore/unique_index.h"

#include "base/text/strings.h"
#include "pkg/services/sqlstore/migrator/dialect.h"

namespace lumeris::sqlstore {

bool IsTaken(const migrator::Dialect& dialect, const Error& error, std::string_view lastColumn) {
  if (!dialect.IsUniqueConstraintViolation(error)) {
    return false;
  }
  // The message ends with the index's columns, or with its name, which ends with them. The quotes depend on the
  // server's language.
  std::string message = dialect.ErrorMessage(error);
  message.erase(message.find_last_of("abcdefghijklmnopqrstuvwxyz") + 1);
  return message.ends_with(text::Concat("_", lastColumn)) || message.ends_with(text::Concat(".", lastColumn));
}

}  // namespace lumeris::sqlstore
