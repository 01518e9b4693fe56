#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/regex/regex.h"
#include "pkg/web/params.h"

namespace lumeris::web {

/// One segment of a route's pattern.
struct Segment {
  /// In the order in which they are tried.
  enum class Kind {
    Static,       ///< users
    Regexp,       ///< :id([0-9]+)   :id:int   :name:string   v:version   :from-:to
    PathExt,      ///< *.*
    Placeholder,  ///< :id
    MatchAll,     ///< *
  };

  /// Throws when the segment's expression does not compile.
  explicit Segment(std::string_view pattern);

  /// For `Kind::Regexp`: whether the expression is found in the text, which then sets the wildcards.
  bool MatchExpression(std::string_view text, RouteParams& params) const;

  Kind Type = Kind::Static;
  std::string Pattern;     ///< As it was registered.
  std::string Name;        ///< Without the "?" that makes a last segment optional.
  std::string RawPattern;  ///< `Name` without its expressions, for building paths.
  std::vector<std::string> Wildcards;
  std::optional<regex::Regex> Expression;
};

}  // namespace lumeris::web
