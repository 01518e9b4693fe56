/*
 * Cuts CSV records out of a source that is read in chunks. Read takes fields off the front of the
 * current line, and ReadQuoted moves to further lines while a quoted field is open. Lines are
 * views into the buffer, so a view of one must not be used after the next call of NextLine.
 */
#include "base/csv/reader.h"

#include "base/text/strings.h"

namespace lumeris::csv {

Result<bool> Reader::NextLine() {
  constexpr size_t Chunk = 64 * 1024;
  size_t searched = next;
  size_t end = buffer.find('\n', searched);
  while (end == std::string::npos) {
    // Drops the lines already handed out and moves the unfinished one to the front, so the buffer
    // grows only with the longest line.
    buffer.erase(0, next);
    next = 0;
    searched = buffer.size();
    buffer.resize(searched + Chunk);
    const Result<size_t> count = source.Read(std::span(buffer).subspan(searched));
    // Cuts off the unfilled part before TRY can return, lest its zero bytes pass for input later.
    buffer.resize(searched + (count.Ok() ? *count : 0));
    if (TRY(count) == 0) {
      if (buffer.empty()) {
        return false;
      }
      // The last line may lack a line feed. For "ab" the end is 1, so the line is both bytes and
      // the next call finds the buffer used up.
      end = buffer.size() - 1;
      break;
    }
    end = buffer.find('\n', searched);
  }
  line = std::string_view(buffer).substr(next, end + 1 - next);
  next = end + 1;
  ++lineNumber;
  return true;
}

std::string_view Reader::Content() const {
  std::string_view content = line;
  if (text::ConsumeSuffix(content, "\n")) {
    text::ConsumeSuffix(content, "\r");
  }
  return content;
}

Error Reader::Fault(size_t offset, std::string_view what) const {
  return errors::Format("parse error on line %d, column %d: %s", lineNumber, offset + 1, what);
}

Result<std::string> Reader::ReadQuoted(std::string_view& rest) {
  std::string field;
  while (true) {
    const size_t quote = rest.find('"');
    if (quote == std::string_view::npos) {
      // Taken from the whole line, not from `rest`, so that the field keeps its line end as
      // written, "\r\n" or "\n".
      field += line.substr(Offset(rest));
      const size_t length = line.size();
      if (!TRY(NextLine())) {
        return Fault(length, "a quoted field does not end");
      }
      rest = Content();
      continue;
    }
    field += rest.substr(0, quote);
    rest.remove_prefix(quote + 1);
    if (!text::ConsumePrefix(rest, "\"")) {
      return field;
    }
    field += '"';
  }
}

Result<Record> Reader::Read() {
  do {
    if (!TRY(NextLine())) {
      return io::ErrEOF;
    }
  } while (Content().empty());
  recordLine = lineNumber;

  Record record;
  std::string_view rest = Content();
  while (true) {
    if (text::ConsumePrefix(rest, "\"")) {
      record.push_back(TRY(ReadQuoted(rest)));
      if (!rest.empty() && rest.front() != ',') {
        return Fault(Offset(rest), "a quoted field goes on after its end");
      }
    } else {
      const std::string_view field = rest.substr(0, rest.find(','));
      if (const size_t quote = field.find('"'); quote != std::string_view::npos) {
        return Fault(Offset(rest) + quote, "a quote in a field that does not begin with one");
      }
      record.emplace_back(field);
      rest.remove_prefix(field.size());
    }
    // A comma at the end of a line leads to one more round, which adds an empty field: "a," gives
    // "a" and "".
    if (!text::ConsumePrefix(rest, ",")) {
      return record;
    }
  }
}

}  // namespace lumeris::csv
