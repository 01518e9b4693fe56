#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "base/json/value.h"
#include "base/records/records.h"
#include "pkg/components/dashdiffs/delta.h"

namespace lumeris::dashdiffs {

enum class ChangeType : uint8_t {
  Same,  ///< The brackets of an object or an array that has changed inside.
  Added,
  Deleted,
  Old,  ///< The former form of what was changed,
  New,  ///< and the one that follows it.
  Unchanged,
};

/// A line of two documents laid out as one.
struct JSONLine {
  int64_t LineNum = 0;    ///< From 1.
  int64_t LeftLine = 0;   ///< Its number in the old document, or 0.
  int64_t RightLine = 0;  ///< Its number in the new one, or 0.
  int64_t Indent = 0;
  std::string Text;
  ChangeType Change = ChangeType::Same;
  std::string Key;  ///< Empty in arrays and for closing brackets.
  json::Value Val;  ///< A line's scalar: a text, a truth or a double, and for null the text "null". Else null.
};
RECORD(JSONLine);

enum class Layout : uint8_t {
  Page,      ///< Texts stand as they are.
  Terminal,  ///< Texts are escaped. Elements have their place before them; moved ones show at the old place only.
};

/// Lays out the old document, an object, with what is new in its place and the new members of an object behind the
/// others, and hands over line after line: large documents have hundreds of thousands. The left lines spell the old
/// document and the right ones the new, but for the order of members, commas and escapes. An element that has moved
/// shows as deleted and added.
void FormatLines(const Delta& document, const std::function<void(const JSONLine&)>& take, Layout layout = Layout::Page);

}  // namespace lumeris::dashdiffs
