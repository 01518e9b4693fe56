#pragma once

#include <cstdint>
#include <forward_list>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/errors/result.h"

namespace lumeris::convert {

struct Tag {
  std::string_view Key;
  std::string_view Value;
};

struct FieldValue {
  std::string_view Key;
  std::variant<double, int64_t, uint64_t, bool, std::string_view> Value;
};

/// One line:
///
///   cpu,host=a,zone=x load=0.5,count=3i,state="on" 1700000000000000000
struct Metric {
  std::string_view Line;
  std::string_view Name;
  std::vector<Tag> Tags;  ///< In ascending order of their keys, each of which stands once.
  std::vector<FieldValue> Fields;
  std::optional<int64_t> Time;  ///< Nanoseconds since 1970.
};

/// Brings the fields into the ascending order of their keys. Of equal keys the last one counts.
void SortFields(std::vector<FieldValue>& fields);

/// Reads line protocol line by line. Its metrics refer to the reader and to the text, which must outlive them.
class LineReader {
 public:
  explicit LineReader(std::string_view text)
      : start(text.data()), cursor(text.data()), end(text.data() + text.size()) {}

  /// Reads the next metric in place of the last one; false at the end of the text.
  Result<bool> Next(Metric& metric);

  /// How much of the text has been read, from 0 to 1.
  double Progress() const { return static_cast<double>(cursor - start) / static_cast<double>(end - start); }

 private:
  /// Sets of the bytes that have a meaning.
  using Marks = uint8_t;

  bool SkipToLine();
  void SkipSpaces();
  bool Take(char byte);
  /// Takes what lies before one of `ends` or the end of the line. A "\" before one of `escapable` is taken out.
  std::string_view TakeText(Marks ends, Marks escapable);
  std::string_view TakeEscapedText(const char* begin, Marks ends, Marks escapable);
  Result<> ReadLine(Metric& metric);
  Result<> ReadValue(FieldValue& field);
  Result<> ReadOtherValue(FieldValue& field);
  Result<> ReadQuoted(FieldValue& field);
  Error Malformed(std::string_view message) const;

  const char* const start;
  const char* cursor;
  const char* const end;
  std::forward_list<std::string> unescaped;
};

}  // namespace lumeris::convert
