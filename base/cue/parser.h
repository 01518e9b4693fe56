#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/cue/syntax.h"

namespace lumeris::cue {

struct ParsedFile {
  std::string_view Package;  ///< empty without a clause
  Expr Body;                 ///< a Struct
  /// The packages that references name, by their slots. "strings" is built in and not among them.
  struct Import {
    std::string_view Name;
    std::string_view Path;
    uint32_t Place = 0;
  };
  std::vector<Import> Imports;
};

Result<ParsedFile> Parse(Source& source);

/// Finds what every name in the file refers to. A name may also be a field of another file of the package.
Result<> Resolve(Source& source, ParsedFile& file, std::span<const ParsedFile> package);

/// A path such as `a."b c"[0].#D`, for look-ups.
Result<std::vector<Label>> ParsePath(Source& source);

}  // namespace lumeris::cue
