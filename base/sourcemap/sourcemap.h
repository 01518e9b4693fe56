#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"

/// Reads the maps that lead from generated scripts back to their sources (Source Map Revision 3). In all positions
/// lines count from 1 and columns from 0.
namespace lumeris::sourcemap {

struct Original {
  std::string_view Source;  ///< As the map names it, behind its "sourceRoot".
  std::string_view Name;    ///< Of the symbol; empty when the map has none.
  int64_t Line = 0;
  int64_t Column = 0;
};

/// Never changes once it is parsed, so any number of threads may ask it.
class Map {
 public:
  /// Also of a map that is made up of sections. The sources' contents are not kept.
  static Result<Map> Parse(std::string_view json);

  /// Where the generated position comes from: what the nearest mapping at or before it in its line says. Nothing when
  /// there is none, or when it says that this code has no source. The texts last as long as the map.
  std::optional<Original> Find(int64_t line, int64_t column) const;

 private:
  friend class Builder;

  static constexpr uint32_t None = UINT32_MAX;

  struct Mapping {
    uint32_t line;  ///< From 0, as all others.
    uint32_t column;
    uint32_t source;  ///< Or `None`.
    uint32_t sourceLine;
    uint32_t sourceColumn;
    uint32_t name;  ///< Or `None`.
  };

  std::vector<Mapping> mappings;  ///< By generated position.
  std::vector<std::string> sources;
  std::vector<std::string> names;
};

}  // namespace lumeris::sourcemap
