/*
 * Reads a text in line protocol one metric at a time, moving a single cursor that never goes back.
 * Next skips to a line, and ReadLine then takes the measurement, the tags, the fields and the time
 * in that order. Names and strings are views into the text unless a backslash forces an unescaped
 * copy, which the reader keeps. On an error the cursor stays where the fault was found, since the
 * line number is counted from there, so reading can't sensibly go on afterwards.
 */
#include "pkg/services/live/convert/line_protocol.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <functional>

#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::convert {
namespace {

// Each mark is a bit of its own, so a set of them is made with "|".
enum Mark : uint8_t { Comma = 1, Equals = 2, Space = 4, LineFeed = 8, Backslash = 16, Quote = 32 };

constexpr auto MarkOf = [] {
  std::array<uint8_t, 256> marks{};
  marks[','] = Comma;
  marks['='] = Equals;
  marks[' '] = Space;
  marks['\n'] = LineFeed;
  marks['\\'] = Backslash;
  marks['"'] = Quote;
  return marks;
}();

bool IsAmong(char byte, uint8_t marks) {
  // A char may be signed. Without the cast, a byte of "é" could become a negative index.
  return (MarkOf[static_cast<unsigned char>(byte)] & marks) != 0;
}

/// So many tags or fields in one line are no metric, and would take far more memory than the line.
constexpr size_t MaxItems = 100'000;

/// Of equal keys the last one counts.
template <class Item>
void SortByKey(std::vector<Item>& items) {
  // Equal neighbours count as out of order, so a list that passes is also free of repeated keys
  // and needs no more work.
  const auto isInOrder = [](const Item& left, const Item& right) { return left.Key < right.Key; };
  if (std::ranges::adjacent_find(items, std::not_fn(isInOrder)) == items.end()) {
    return;
  }
  // Reversing puts the last of equal keys first, the stable sort keeps it there, and unique keeps
  // the first of each run. From v=1,v=2 it makes v=2,v=1 and then v=2.
  std::ranges::reverse(items);
  std::ranges::stable_sort(items, {}, &Item::Key);
  const auto repeated = std::ranges::unique(items, {}, &Item::Key);
  items.erase(repeated.begin(), repeated.end());
}

}  // namespace

// ReadLine sorts the tags only. The fields stay in the order of the line, repeated keys included,
// until the caller asks for this.
void SortFields(std::vector<FieldValue>& fields) {
  SortByKey(fields);
}

Result<bool> LineReader::Next(Metric& metric) {
  if (!SkipToLine()) {
    return false;
  }
  const char* const begin = cursor;
  metric.Tags.clear();
  metric.Fields.clear();
  metric.Time.reset();
  TRY(ReadLine(metric));
  // The line starts after its indentation and ends before the line feed, which the next SkipToLine
  // passes over as space.
  metric.Line = {begin, cursor};
  return true;
}

/// Skips blank lines and comments. False at the end of the text.
bool LineReader::SkipToLine() {
  while (cursor != end) {
    if (*cursor == '#') {
      cursor = std::find(cursor, end, '\n');
    } else if (text::IsAsciiSpace(*cursor)) {
      ++cursor;
    } else {
      return true;
    }
  }
  return false;
}

void LineReader::SkipSpaces() {
  while (Take(' ')) {
  }
}

bool LineReader::Take(char byte) {
  const bool isNext = cursor != end && *cursor == byte;
  cursor += isNext ? 1 : 0;
  return isNext;
}

std::string_view LineReader::TakeText(Marks ends, Marks escapable) {
  const char* const begin = cursor;
  while (cursor != end && !IsAmong(*cursor, ends | Backslash)) {
    ++cursor;
  }
  // The loop also stops at a backslash, and only then is a copy made.
  return cursor != end && *cursor == '\\' ? TakeEscapedText(begin, ends, escapable) : std::string_view(begin, cursor);
}

std::string_view LineReader::TakeEscapedText(const char* begin, Marks ends, Marks escapable) {
  // Nodes of a forward_list never move, so views of earlier strings stay valid when another is
  // added.
  std::string& plain = unescaped.emplace_front(begin, cursor);
  for (; cursor != end && !IsAmong(*cursor, ends); ++cursor) {
    // Before any other byte the backslash stays: "c\,p" becomes "c,p", but "a\b" remains as it is.
    // An escaped byte is copied without being compared with `ends`.
    if (*cursor == '\\' && cursor + 1 != end && IsAmong(cursor[1], escapable)) {
      ++cursor;
    }
    plain += *cursor;
  }
  return plain;
}

Result<> LineReader::ReadLine(Metric& metric) {
  // "=" has no meaning in a measurement, so it neither ends the name nor can be escaped there.
  metric.Name = TakeText(Comma | Space | LineFeed, Comma | Space);
  if (metric.Name.empty()) {
    return Malformed("missing measurement");
  }
  while (Take(',')) {
    Tag& tag = metric.Tags.emplace_back();
    tag.Key = TakeText(Comma | Equals | Space | LineFeed, Comma | Equals | Space);
    if (tag.Key.empty() || !Take('=')) {
      return Malformed("missing tag key or \"=\"");
    }
    tag.Value = TakeText(Comma | Space | LineFeed, Comma | Equals | Space);
    if (tag.Value.empty()) {
      return Malformed("missing tag value");
    }
    // Counted before sorting, so repeated keys count too.
    if (metric.Tags.size() > MaxItems) {
      return Malformed("too many tags");
    }
  }
  SortByKey(metric.Tags);

  SkipSpaces();
  // At least one field is required, which is why "cpu" alone fails for a missing field key.
  do {
    FieldValue& field = metric.Fields.emplace_back();
    field.Key = TakeText(Comma | Equals | Space | LineFeed, Comma | Equals | Space);
    if (field.Key.empty() || !Take('=')) {
      return Malformed("missing field key or \"=\"");
    }
    TRY(ReadValue(field));
    if (metric.Fields.size() > MaxItems) {
      return Malformed("too many fields");
    }
  } while (Take(','));

  SkipSpaces();
  // With CRLF line ends the "\r" sticks to the time, or stands alone here after a quoted value.
  // The Take below handles one that follows spaces.
  const std::string_view time = text::TrimSuffix(TakeText(Space | LineFeed, 0), "\r");
  if (!time.empty()) {
    metric.Time = TRY_OR(text::ParseInt(time), Malformed(error.Text()));
  }
  SkipSpaces();
  Take('\r');
  return cursor == end || *cursor == '\n' ? Result<>() : Malformed("unexpected text after the time");
}

/// Nearly all values are plain numbers.
Result<> LineReader::ReadValue(FieldValue& field) {
  // from_chars would also accept "nan" and "inf", so a digit must come first, after a "-" at most.
  const char* const digits = cursor != end && *cursor == '-' ? cursor + 1 : cursor;
  if (digits != end && text::IsAsciiDigit(*digits)) {
    double number = 0;
    const auto [stop, failure] = std::from_chars(cursor, end, number);
    // For "3i" it stops at the "i", and for "1e999" it reports a failure. The cursor hasn't moved
    // then, and ReadOtherValue reads the value from its start.
    if (failure == std::errc() && (stop == end || IsAmong(*stop, Comma | Space | LineFeed))) {
      field.Value = number;
      cursor = stop;
      return {};
    }
  }
  return cursor != end && *cursor == '"' ? ReadQuoted(field) : ReadOtherValue(field);
}

Result<> LineReader::ReadOtherValue(FieldValue& field) {
  const std::string_view text = text::TrimSuffix(TakeText(Comma | Space | LineFeed, 0), "\r");
  if (text.find_first_not_of("+-.0123456789eEiu") != std::string_view::npos ||
      text.find_first_of("0123456789") == std::string_view::npos) {
    field.Value = TRY_OR(text::ParseBool(text), Malformed("unparseable bool"));
  } else if (text.ends_with('i')) {
    field.Value = TRY_OR(text::ParseInt(text.substr(0, text.size() - 1)), Malformed(error.Text()));
  } else if (text.ends_with('u')) {
    field.Value = TRY_OR(text::ParseUint(text.substr(0, text.size() - 1)), Malformed(error.Text()));
  } else {
    field.Value = TRY_OR(text::ParseFloat(text), Malformed(error.Text()));
  }
  return {};
}

/// May go over several lines.
Result<> LineReader::ReadQuoted(FieldValue& field) {
  const char* const begin = ++cursor;
  // Only a quote ends the value, so commas, spaces and line feeds belong to it. If the quote is
  // missing, everything up to the end of the text is taken, and the error names the line there.
  while (cursor != end && !IsAmong(*cursor, Quote | Backslash)) {
    ++cursor;
  }
  field.Value = cursor != end && *cursor == '\\' ? TakeEscapedText(begin, Quote, Quote | Backslash)
                                                 : std::string_view(begin, cursor);
  if (!Take('"')) {
    return Malformed("missing closing quote");
  }
  const bool isAtEnd = cursor == end || *cursor == '\r' || IsAmong(*cursor, Comma | Space | LineFeed);
  return isAtEnd ? Result<>() : Malformed("unexpected text after a quote");
}

// Counting line feeds only on failure spares the reader a counter while all goes well.
Error LineReader::Malformed(std::string_view message) const {
  return errors::Format("%s at line %d", message, std::count(start, cursor, '\n') + 1);
}

}  // namespace lumeris::convert
