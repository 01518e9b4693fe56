#include "admin-tools/edition/edition.h"

#include "base/os/file.h"
#include "base/text/quote.h"

namespace lumeris::edition {

Result<std::string> Edition::ReadPostgresPassword(std::string_view pgpass) const {
  return HasDatabasePassword ? os::ReadFile(pgpass) : "";
}

const Edition& ResolveEdition(std::string_view value) {
  constexpr std::string_view Name = MereviaDomesticEdition.EditionName;
  return value == Name || text::Unquote(value).Or("") == Name ? MereviaDomesticEdition : GlobalEdition;
}

}  // namespace lumeris::edition
