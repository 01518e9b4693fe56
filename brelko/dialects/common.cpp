/*
 * Writes length suffixes and takes apart the DDL and index names that catalogues return. Nesting
 * tracks quotes and parentheses for SplitDDL and Parenthesised, and ListedColumns combines those
 * two to get column names. IndexFromCatalog makes an index without columns, which AddIndexColumn
 * can then fill row by row.
 */
#include "brelko/dialects/common.h"

#include "base/text/format.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::brelko::dialects {
namespace {

/// Follows quotes and parentheses through a piece of DDL, a character at a time.
class Nesting {
 public:
  void Read(char character) {
    // Inside quotes only the closing character counts, so a "(" in a default text leaves the depth
    // alone. A doubled '' closes and reopens at once, which comes to the same.
    if (closingQuote != 0) {
      closingQuote = character == closingQuote ? '\0' : closingQuote;
    } else if (character == '\'' || character == '"' || character == '`') {
      closingQuote = character;
    } else if (character == '[') {
      closingQuote = ']';
    } else if (character == '(') {
      // The depth is unsigned, so the check in the next branch keeps a stray ")" from wrapping it
      // round.
      ++depth;
    } else if (character == ')' && depth > 0) {
      --depth;
    }
  }

  bool InParentheses() const { return depth > 0; }
  bool AtTop() const { return depth == 0 && closingQuote == 0; }

 private:
  char closingQuote = 0;
  size_t depth = 0;
};

}  // namespace

std::string LengthSuffix(const Column& column) {
  if (column.Length2 > 0) {
    return text::Format("(%d,%d)", column.Length, column.Length2);
  }
  return column.Length > 0 ? text::Format("(%d)", column.Length) : "";
}

Result<int> ParseLength(std::string_view digits) {
  // Read with a limit of 32 bits, so the cast to int loses nothing.
  return static_cast<int>(TRY(text::ParseInt(digits, 10, 32)));
}

void MakeSerialKey(Column& column) {
  column.IsPrimaryKey = true;
  column.IsAutoIncrement = true;
  column.Nullable = false;
}

Index IndexFromCatalog(std::string_view name, std::string_view tableName, IndexType type) {
  Index index{.IsRegular = false, .Name = std::string(name), .Type = type};
  // Covers "IDX_", the table's name and "_": 9 characters for the table user, so IDX_user_name is
  // cut to "name". A name no longer than that would leave nothing.
  const size_t prefixLength = std::string_view("IDX__").size() + tableName.size();
  if (name.size() <= prefixLength) {
    return index;
  }
  // A look-alike (a unique index named IDX_..., or IDX_username on the table user) must keep its
  // whole name, or it could never be dropped.
  const Index regular{.Name = std::string(name.substr(prefixLength)), .Type = type};
  return regular.XName(tableName) == name ? regular : index;
}

void AddIndexColumn(IndexMap& indexes, Index index, std::string_view columnName) {
  // Copied first, because the index is moved from in the same call. Only the first row's index is
  // kept; later ones just add their column, in row order.
  std::string name = index.Name;
  indexes.try_emplace(std::move(name), std::move(index)).first->second.Cols.emplace_back(columnName);
}

std::vector<std::string_view> SplitDDL(std::string_view ddl, std::string_view separators) {
  std::vector<std::string_view> pieces;
  Nesting nesting;
  size_t start = 0;
  // Runs one step past the end, so that the last piece is stored too. With "," the text "a,
  // b(1,2)" gives "a" and "b(1,2)". The pieces are views, so the text must outlive them.
  for (size_t i = 0; i <= ddl.size(); ++i) {
    if (i < ddl.size() && !(nesting.AtTop() && separators.contains(ddl[i]))) {
      nesting.Read(ddl[i]);
      continue;
    }
    if (const std::string_view piece = text::TrimSpace(ddl.substr(start, i - start)); !piece.empty()) {
      pieces.push_back(piece);
    }
    start = i + 1;
  }
  return pieces;
}

std::string_view Parenthesised(std::string_view ddl) {
  Nesting nesting;
  size_t start = 0;
  for (size_t i = 0; i < ddl.size(); ++i) {
    const bool wasInside = nesting.InParentheses();
    nesting.Read(ddl[i]);
    // Outside, the start moves along behind each character and comes to rest just after the "(".
    // In "KEY (a, b(3))" the inner pair only changes the depth, and the result is "a, b(3)".
    if (!wasInside) {
      start = i + 1;
    } else if (!nesting.InParentheses()) {
      return ddl.substr(start, i - start);
    }
  }
  return {};
}

std::string Unquoted(std::string_view name) {
  return std::string(text::Trim(name, "`[]\" "));
}

std::vector<std::string> ListedColumns(std::string_view ddl) {
  std::vector<std::string> names;
  for (const std::string_view entry : SplitDDL(Parenthesised(ddl), ",")) {
    // SplitDDL drops blank pieces, so an entry has at least one word and front() is valid.
    names.push_back(Unquoted(SplitDDL(entry, " ").front()));
  }
  return names;
}

}  // namespace lumeris::brelko::dialects
