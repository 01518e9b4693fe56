/*
 * Turns a "Range" field into start and length pairs that lie within the content. ParseRange splits
 * the list and ParseOne resolves each item against the size; bad syntax fails the whole field,
 * while items outside the content are skipped.
 */
#include "base/http/content/range.h"

#include <algorithm>
#include <optional>

#include "base/http/header.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::http {
namespace {

// Compared with the number of commas, so 100 items pass and 101 get the whole content.
constexpr size_t MaxRanges = 100;

Result<int64_t> ParsePosition(std::string_view digits) {
  if (!text::IsAsciiDigits(digits)) {
    return ErrInvalidRange;
  }
  // Clamping lets "9-99999999999999999999" mean "to the end" instead of failing.
  return text::ParseIntClamped(digits);
}

/// Nothing for a range that lies outside the content.
Result<std::optional<ByteRange>> ParseOne(std::string_view item, int64_t size) {
  const text::Halves ends = text::Cut(item, "-");
  if (!ends.Found) {
    return ErrInvalidRange;
  }
  int64_t first = 0;
  int64_t last = INT64_MAX;
  if (ends.Before.empty()) {
    // With size 10, "-2" starts at 8 and "-99" at 0. "-0" starts at 10, which is outside.
    first = size - std::min(size, TRY(ParsePosition(ends.After)));
  } else {
    first = TRY(ParsePosition(ends.Before));
    last = ends.After.empty() ? last : TRY(ParsePosition(ends.After));
  }
  if (last < first) {
    return ErrInvalidRange;
  }
  if (first >= size) {
    return std::nullopt;
  }
  // The end is cut to the size before 1 is added, so INT64_MAX can't overflow.
  return ByteRange{first, std::min(last, size - 1) - first + 1};
}

}  // namespace

Result<std::vector<ByteRange>> ParseRange(std::string_view field, int64_t size) {
  constexpr std::string_view Unit = "bytes=";
  std::vector<ByteRange> ranges;
  if (size == 0 || !text::AsciiStartsWithFold(field, Unit) || text::Count(field, ",") >= MaxRanges) {
    return ranges;
  }
  int64_t allowance = size;
  for (const std::string_view item : text::SplitViews(field.substr(Unit.size()), ",")) {
    const std::string_view trimmed = TrimBlanks(item);
    const std::optional<ByteRange> range = trimmed.empty() ? std::nullopt : TRY(ParseOne(trimmed, size));
    if (!range) {
      continue;
    }
    // With size 10, "0-8,1-9" leaves an allowance of 1 after the first range, too little for the
    // second 9 bytes.
    if (range->Length > allowance) {
      return std::vector<ByteRange>();
    }
    allowance -= range->Length;
    ranges.push_back(*range);
  }
  if (ranges.empty()) {
    return ErrNoOverlap;
  }
  return ranges;
}

}  // namespace lumeris::http
