#include "pkg/services/live/convert/line_protocol.h"

#include <algorithm>
#include <charconv>
#include <functional>

#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::convert {
namespace {

constexpr std::string_view InNames = ", ";
constexpr std::string_view InKeys = ",= ";
constexpr std::string_view InQuotes = "\"\\";

/// Of equal keys the last one counts.
template <class Item>
void SortByKey(std::vector<Item>& items) {
  const auto isInOrder = [](const Item& left, const Item& right) { return left.Key < right.Key; };
  if (std::ranges::adjacent_find(items, std::not_fn(isInOrder)) == items.end()) {
    return;
  }
  std::ranges::reverse(items);
  std::ranges::stable_sort(items, {}, &Item::Key);
  const auto repeated = std::ranges::unique(items, {}, &Item::Key);
  items.erase(repeated.begin(), repeated.end());
}

Result<double> ParseNumber(std::string_view text) {
  double number = 0;
  const auto [end, failure] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (failure == std::errc() && end == text.data() + text.size()) {
    return number;
  }
  return text::ParseFloat(text);
}

Result<> ParseValue(std::string_view text, FieldValue& field) {
  if (text.find_first_not_of("+-.0123456789eEiu") != std::string_view::npos ||
      text.find_first_of("0123456789") == std::string_view::npos) {
    field.Value = TRY_OR(text::ParseBool(text), errors::New("unparseable bool"));
  } else if (text.ends_with('i')) {
    field.Value = TRY(text::ParseInt(text.substr(0, text.size() - 1)));
  } else if (text.ends_with('u')) {
    field.Value = TRY(text::ParseUint(text.substr(0, text.size() - 1)));
  } else {
    field.Value = TRY(ParseNumber(text));
  }
  return {};
}

}  // namespace

Result<bool> LineReader::Next(Metric& metric) {
  if (!SkipToLine()) {
    return false;
  }
  const char* const begin = rest.data();
  metric.Tags.clear();
  metric.Fields.clear();
  metric.Time.reset();
  TRY(ReadLine(metric));
  metric.Line = {begin, rest.data()};
  return true;
}

/// Blank lines and comments are none.
bool LineReader::SkipToLine() {
  while (!rest.empty()) {
    if (rest.front() == '#') {
      rest.remove_prefix(std::min(rest.find('\n'), rest.size()));
    } else if (std::string_view(" \t\r\n").contains(rest.front())) {
      rest.remove_prefix(1);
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
  const bool isNext = rest.starts_with(byte);
  rest.remove_prefix(isNext ? 1 : 0);
  return isNext;
}

std::string_view LineReader::TakeText(std::string_view ends, std::string_view escaped) {
  size_t length = 0;
  bool hasEscapes = false;
  for (; length < rest.size(); ++length) {
    const char byte = rest[length];
    if (byte == '\\' && length + 1 < rest.size() && escaped.contains(rest[length + 1])) {
      hasEscapes = true;
      ++length;
    } else if (byte == '\n' || ends.contains(byte)) {
      break;
    }
  }
  const std::string_view taken = rest.substr(0, length);
  rest.remove_prefix(length);
  return hasEscapes ? Unescape(taken, escaped) : taken;
}

std::string_view LineReader::Unescape(std::string_view text, std::string_view escaped) {
  std::string& plain = unescaped.emplace_front();
  for (size_t i = 0; i < text.size(); ++i) {
    i += text[i] == '\\' && i + 1 < text.size() && escaped.contains(text[i + 1]) ? 1 : 0;
    plain += text[i];
  }
  return plain;
}

Result<> LineReader::ReadLine(Metric& metric) {
  metric.Name = TakeText(", ", InNames);
  if (metric.Name.empty()) {
    return Malformed("missing measurement");
  }
  while (Take(',')) {
    const std::string_view key = TakeText(",= ", InKeys);
    if (key.empty() || !Take('=')) {
      return Malformed("missing tag key or \"=\"");
    }
    metric.Tags.push_back({key, TakeText(", ", InKeys)});
    if (metric.Tags.back().Value.empty()) {
      return Malformed("missing tag value");
    }
  }
  SortByKey(metric.Tags);

  SkipSpaces();
  do {
    FieldValue& field = metric.Fields.emplace_back();
    field.Key = TakeText(",= ", InKeys);
    if (field.Key.empty() || !Take('=')) {
      return Malformed("missing field key or \"=\"");
    }
    if (rest.starts_with('"')) {
      TRY(ReadQuoted(field));
    } else {
      TRY_OR(ParseValue(text::TrimSuffix(TakeText(", ", ""), "\r"), field), Malformed(error.Text()));
    }
  } while (Take(','));
  SortByKey(metric.Fields);

  SkipSpaces();
  const std::string_view time = text::TrimSuffix(TakeText(" ", ""), "\r");
  if (!time.empty()) {
    metric.Time = TRY_OR(text::ParseInt(time), Malformed(error.Text()));
  }
  SkipSpaces();
  Take('\r');
  return rest.empty() || rest.front() == '\n' ? Result<>() : Malformed("unexpected text after the time");
}

Result<> LineReader::ReadQuoted(FieldValue& field) {
  rest.remove_prefix(1);
  size_t end = 0;
  bool hasEscapes = false;
  while (end < rest.size() && rest[end] != '"') {
    const bool isEscape = rest[end] == '\\' && end + 1 < rest.size() && InQuotes.contains(rest[end + 1]);
    hasEscapes |= isEscape;
    end += isEscape ? 2 : 1;
  }
  if (end >= rest.size()) {
    return Malformed("missing closing quote");
  }
  const std::string_view taken = rest.substr(0, end);
  field.Value = hasEscapes ? Unescape(taken, InQuotes) : taken;
  rest.remove_prefix(end + 1);
  return rest.empty() || std::string_view(", \r\n").contains(rest.front()) ? Result<>()
                                                                           : Malformed("unexpected text after a quote");
}

Error LineReader::Malformed(std::string_view message) const {
  const std::string_view read = start.substr(0, start.size() - rest.size());
  return errors::Format("%s at line %d", message, text::Count(read, "\n") + 1);
}

}  // namespace lumeris::convert
