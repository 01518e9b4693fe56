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
  std::vector<Tag> Tags;           ///< In ascending order of their keys, each of which stands once.
  std::vector<FieldValue> Fields;  ///< The same.
  std::optional<int64_t> Time;     ///< Nanoseconds since 1970.
};

/// Reads line protocol line by line. What it gives lasts as long as it and the text.
class LineReader {
 public:
  explicit LineReader(std::string_view text) : start(text), rest(text) {}

  /// Reads the next metric in place of the last one; false at the end of the text.
  Result<bool> Next(Metric& metric);

 private:
  bool SkipToLine();
  void SkipSpaces();
  /// Takes what lies before one of the bytes of `ends` or the end of the line. A "\" before a byte of `escaped` is
  /// taken out.
  std::string_view TakeText(std::string_view ends, std::string_view escaped);
  bool Take(char byte);
  Result<> ReadLine(Metric& metric);
  Result<> ReadQuoted(FieldValue& field);
  Error Malformed(std::string_view message) const;
  std::string_view Unescape(std::string_view text, std::string_view escaped);

  const std::string_view start;
  std::string_view rest;
  std::forward_list<std::string> unescaped;
};

}  // namespace lumeris::convert
