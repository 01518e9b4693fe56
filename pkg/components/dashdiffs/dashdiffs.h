#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/errors/result.h"

namespace lumeris::simplejson {
class Json;
}

/// What has changed between two versions of a dashboard, for people and for programs.
namespace lumeris::dashdiffs {

enum class DiffType : uint8_t {
  JSON,   ///< HTML: the documents line by line.
  Basic,  ///< HTML: the changed members, with links into the other view.
  Delta,  ///< JSON from which the new document can be made.
};

/// "json", "basic" or "delta"; any other text means the basic view.
DiffType ParseDiffType(std::string_view name);

inline constexpr errors::Named ErrNoDifference{"dashdiff: diff is nil"};

/// `ErrNoDifference` when the documents are equal.
Result<std::string> CalculateDiff(DiffType type, const simplejson::Json& base, const simplejson::Json& changed);

}  // namespace lumeris::dashdiffs
