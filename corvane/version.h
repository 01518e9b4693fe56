#pragma once

#include <compare>
#include <cstdint>
#include <string>

#include "base/errors/result.h"
#include "base/records/records.h"

namespace lumeris::json {
class Writer;
}

namespace lumeris::corvane {

/// A schema's place in its lineage. An older version is less than a newer one.
struct SyntacticVersion {
  uint64_t Sequence = 0;
  uint64_t Schema = 0;  ///< Its index within the sequence.

  auto operator<=>(const SyntacticVersion&) const = default;

  /// "0.12".
  std::string String() const;
  /// A list of both numbers, as in CUE.
  Result<> WriteJSON(json::Writer& writer) const;
};
RECORD(SyntacticVersion);

}  // namespace lumeris::corvane
