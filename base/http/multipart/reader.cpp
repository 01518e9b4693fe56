/*
 * Splits a multipart body into parts while it holds a window of the body in `buffered`; `consumed`
 * marks how much of that is done with. `ContentAhead` judges how many bytes of the window are
 * content. `Read` hands these out, while `Next` discards them until it stands at a boundary and
 * then parses the head behind it. A caller starts with `Next` and reads each part before it asks
 * for the next one.
 */
#include "base/http/multipart/reader.h"

#include <algorithm>

#include "base/http/content/content_type.h"
#include "base/text/strings.h"

namespace lumeris::http::multipart {
namespace {

constexpr std::string_view LineEnd = "\r\n";
constexpr std::string_view Dashes = "--";
constexpr size_t ChunkSize = 16 * 1024;
constexpr size_t MaxHeadSize = 16 * 1024;

/// A name from outside must not be able to point at another folder.
std::string_view LastElement(std::string_view fileName) {
  // Without a separator, `npos + 1` wraps around to 0 and the whole name is kept.
  const std::string_view last = fileName.substr(fileName.find_last_of("/\\") + 1);
  // "a/b.txt" gives "b.txt" and "a/" gives "_". An empty name stays empty, as that marks a part
  // that is no file.
  return last == "." || last == ".." || (last.empty() && !fileName.empty()) ? "_" : last;
}

}  // namespace

// With a line end put before the body, its first boundary looks like all the others.
Reader::Reader(io::Reader& source, std::string_view boundary)
    : source(source), delimiter(text::Concat(LineEnd, Dashes, boundary)), buffered(LineEnd) {}

Result<std::optional<Part>> Reader::Next() {
  // Text before the first boundary is skipped in the same way as the unread rest of a part.
  while (const size_t skipped = TRY(ContentAhead())) {
    consumed += skipped;
  }
  if (Pending().substr(delimiter.size()).starts_with(Dashes)) {
    // The closing boundary is not consumed, so further calls end here again.
    return std::nullopt;
  }
  consumed += delimiter.size();
  return TRY(TakeHead());
}

Result<size_t> Reader::Read(std::span<char> buffer) {
  const size_t available = TRY(ContentAhead());
  const size_t count = Pending().copy(buffer.data(), std::min(available, buffer.size()));
  // At a boundary the count is 0, which tells the caller that the part has ended, and nothing is
  // consumed.
  consumed += count;
  return count;
}

Result<> Reader::ReadAhead(size_t count) {
  while (Pending().size() < count) {
    char chunk[ChunkSize];
    const size_t received = TRY(source.Read(chunk));
    if (received == 0) {
      return errors::Format("multipart: %w", io::ErrUnexpectedEOF);
    }
    // Invalidates the views that `Pending` gave before. Dropping the consumed bytes at each refill
    // keeps the window small, and `consumed` must return to 0 with them.
    buffered.erase(0, std::exchange(consumed, 0));
    buffered.append(chunk, received);
  }
  return {};
}

Result<size_t> Reader::ContentAhead() {
  // The two bytes behind the delimiter tell a closing boundary from others, and `after.front()`
  // below needs at least one.
  TRY(ReadAhead(delimiter.size() + Dashes.size()));
  const std::string_view pending = Pending();
  const size_t found = pending.find(delimiter);
  if (found == std::string_view::npos) {
    // With a delimiter of 6 bytes and 20 pending, 15 are surely content and the last 5 are held
    // back.
    return pending.size() - delimiter.size() + 1;  // The rest may be the start of a delimiter.
  }
  if (found > 0) {
    return found;
  }
  // A line that merely begins like the boundary is content.
  const std::string_view after = pending.substr(delimiter.size());
  const bool isBoundary = after.starts_with(Dashes) || text::IsAsciiSpace(after.front());
  // Passing on the line end alone is enough: without it, the rest of the line no longer matches
  // the delimiter.
  return isBoundary ? 0 : LineEnd.size();
}

Result<std::string_view> Reader::TakeLine(size_t& budget) {
  while (!Pending().contains('\n') && Pending().size() < budget) {
    TRY(ReadAhead(Pending().size() + 1));
  }
  const std::string_view line = text::Cut(Pending(), "\n").Before;
  // The line feed counts too: a budget of 10 allows 9 bytes and the line feed. This also keeps the
  // subtraction below from wrapping around.
  if (line.size() >= budget) {
    return errors::New("multipart: header of a part is too large");
  }
  consumed += line.size() + 1;
  budget -= line.size() + 1;
  return text::TrimSuffix(line, "\r");
}

Result<Part> Reader::TakeHead() {
  // One budget for the whole head, so many short lines are limited just as one long line is.
  size_t budget = MaxHeadSize;
  if (const std::string_view padding = TRY(TakeLine(budget)); !TrimBlanks(padding).empty()) {
    return errors::New("multipart: text after a boundary");
  }

  Part part;
  while (true) {
    const std::string_view line = TRY(TakeLine(budget));
    if (line.empty()) {
      break;
    }
    const auto [name, value, found] = text::Cut(line, ":");
    // A blank is no token byte, so this also refuses folded lines and a blank before the colon.
    if (!found || !IsToken(name)) {
      return errors::Format("multipart: malformed header line %q", line);
    }
    // The header copies the texts, which matters because the next `TakeLine` may invalidate
    // `line`.
    part.Header.Add(name, TrimBlanks(value));
  }

  // A part whose disposition is missing or malformed is still returned, with both names empty.
  if (const auto disposition = ParseMediaType(part.Header.Get("Content-Disposition"))) {
    part.Name = disposition->Type == "form-data" ? disposition->Param("name") : "";
    part.FileName = LastElement(disposition->Param("filename"));
  }
  return part;
}

}  // namespace lumeris::http::multipart
