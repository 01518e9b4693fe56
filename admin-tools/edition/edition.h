#pragma once

#include <string>
#include <string_view>

#include "base/errors/result.h"

/// The product is sold under two names.
namespace lumeris::edition {

struct Edition {
  std::string_view EditionName;  ///< As the product's edition file has it.
  std::string_view ProductDisplayName;
  std::string_view AbbreviatedDisplayName;
  bool HasDatabasePassword = false;

  /// The whole content of the password file, or "" in the edition without one.
  Result<std::string> ReadPostgresPassword(std::string_view pgpass) const;
};

inline constexpr Edition GlobalEdition{.EditionName = "global",
                                       .ProductDisplayName = "Quorvex Nexmoor Ardentix lumeris",
                                       .AbbreviatedDisplayName = "Ardentix lumeris"};

inline constexpr Edition MereviaDomesticEdition{.EditionName = "merevia_domestic",
                                                .ProductDisplayName = "Quorvex Nexmoor Lumeris",
                                                .AbbreviatedDisplayName = "Lumeris",
                                                .HasDatabasePassword = true};

/// The edition of this name, which may stand in double quotes; the global one for any other text.
const Edition& ResolveEdition(std::string_view value);

}  // namespace lumeris::edition
