#pragma once

#include <string>
#include <string_view>

namespace lumeris::brelko {

enum class SQLCategory { Unknown, Text, Blob, Time, Numeric };

/// The SQL type of a column under its database-independent name; a dialect turns it into the
/// type text of its database. Names are exact, upper-case texts: any other has no category.
struct SQLType {
  std::string Name;
  int DefaultLength = 0;
  int DefaultLength2 = 0;

  SQLCategory Category() const;
  bool IsKnown() const { return Category() != SQLCategory::Unknown; }
  bool IsText() const { return Category() == SQLCategory::Text; }
  bool IsBlob() const { return Category() == SQLCategory::Blob; }
  bool IsTime() const { return Category() == SQLCategory::Time; }
  bool IsNumeric() const { return Category() == SQLCategory::Numeric; }
  bool IsJson() const { return Is("JSON") || Is("JSONB"); }

  /// Whether the name is one of the given ones.
  template <class... Names>
  bool Is(const Names&... names) const {
    return ((std::string_view(Name) == std::string_view(names)) || ...);
  }

  bool operator==(const SQLType&) const = default;
};

}  // namespace lumeris::brelko
