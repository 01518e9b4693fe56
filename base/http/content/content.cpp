#include "base/http/content/content.h"

#include <algorithm>
#include <optional>

#include "base/http/content/date.h"
#include "base/http/content/media_types.h"
#include "base/http/content/range.h"
#include "base/http/content/sniff.h"
#include "base/http/multipart/writer.h"
#include "base/http/reply.h"
#include "base/os/file.h"
#include "base/text/path.h"
#include "base/text/strings.h"

namespace lumeris::http {
namespace {

constexpr int64_t CopyBufferSize = 64 * 1024;

/// What conditions are tested against.
struct Validators {
  std::string_view Tag;
  std::optional<int64_t> Modified;  ///< Whole seconds, as in the fields.
};

enum class Comparison { Strong, Weak };

bool IsRead(const Request& request) {
  return request.Method == "GET" || request.Method == "HEAD";
}

bool TagsMatch(std::string_view ours, std::string_view theirs, Comparison comparison) {
  if (comparison == Comparison::Strong) {
    return ours == theirs && ours.starts_with('"');
  }
  return text::TrimPrefix(ours, "W/") == text::TrimPrefix(theirs, "W/");
}

/// Takes the first entity tag off a list; nothing when the list does not go on with one. A tag may hold commas.
std::string_view TakeTag(std::string_view& list) {
  list = text::TrimLeft(list, " \t,");
  const size_t opening = list.starts_with("W/") ? 2 : 0;
  const size_t closing = list.find('"', opening + 1);
  if (closing == std::string_view::npos || list[opening] != '"') {
    return {};
  }
  const std::string_view tag = list.substr(0, closing + 1);
  list.remove_prefix(tag.size());
  return tag;
}

bool AnyTagMatches(const Request& request, std::string_view field, std::string_view ours, Comparison comparison) {
  for (std::string_view list : request.Header.Values(field)) {
    if (list == "*") {
      return true;
    }
    for (std::string_view tag = TakeTag(list); !tag.empty(); tag = TakeTag(list)) {
      if (TagsMatch(ours, tag, comparison)) {
        return true;
      }
    }
  }
  return false;
}

/// How many seconds the content is younger than the field's date, when both are known.
std::optional<int64_t> ModifiedAfter(const Request& request, std::string_view field, const Validators& validators) {
  const std::string_view value = request.Header.Get(field);
  const std::optional<Time> date = value.empty() ? std::nullopt : ParseDate(value);
  if (!date || !validators.Modified) {
    return std::nullopt;
  }
  return *validators.Modified - date->Unix();
}

/// The status that ends the request, or 200 to go on (RFC 9110, section 13.2.2).
int TestPreconditions(const Request& request, const Validators& validators) {
  const bool changed = request.Header.Has("If-Match")
                           ? !AnyTagMatches(request, "If-Match", validators.Tag, Comparison::Strong)
                           : ModifiedAfter(request, "If-Unmodified-Since", validators).value_or(0) > 0;
  if (changed) {
    return StatusPreconditionFailed;
  }
  const bool known = request.Header.Has("If-None-Match")
                         ? AnyTagMatches(request, "If-None-Match", validators.Tag, Comparison::Weak)
                         : IsRead(request) && ModifiedAfter(request, "If-Modified-Since", validators).value_or(1) <= 0;
  if (known) {
    return IsRead(request) ? StatusNotModified : StatusPreconditionFailed;
  }
  return StatusOK;
}

std::string_view RangeField(const Request& request, const Validators& validators) {
  const std::string_view condition = request.Header.Get("If-Range");
  const bool current = condition.empty() || TagsMatch(validators.Tag, condition, Comparison::Strong) ||
                       ModifiedAfter(request, "If-Range", validators) == 0;
  return current && IsRead(request) ? request.Header.Get("Range") : "";
}

Result<std::string_view> TypeOf(const Content& content) {
  if (const std::string_view type = TypeByExtension(path::Ext(content.Name)); !type.empty()) {
    return type;
  }
  std::string start(SniffLength, '\0');
  start.resize(TRY(content.ReadAt(start, 0)));
  return DetectContentType(start);
}

std::string ContentRange(ByteRange range, int64_t size) {
  return text::Format("bytes %d-%d/%d", range.Start, range.Start + range.Length - 1, size);
}

/// Fails when the client does.
Result<> CopyRange(io::Writer& target, const Content& content, ByteRange range) {
  std::string buffer(std::min(range.Length, CopyBufferSize), '\0');
  for (int64_t done = 0; done < range.Length;) {
    const auto room = std::span(buffer).first(std::min(range.Length - done, CopyBufferSize));
    const Result<size_t> count = content.ReadAt(room, range.Start + done);
    if (count.Or(0) == 0) {
      const Error cause = count ? Error(io::ErrUnexpectedEOF) : count.Err();
      errors::Fail("%w: cannot read %q: %w", Error(ErrAbortHandler), content.Name, cause);
    }
    TRY(target.Write({buffer.data(), *count}));
    done += static_cast<int64_t>(*count);
  }
  return {};
}

Result<> SendRange(ResponseWriter& writer, const Request& request, int status, const Content& content,
                   ByteRange range) {
  writer.Header().Set("Content-Length", std::to_string(range.Length));
  writer.WriteHeader(status);
  return request.Method == "HEAD" ? Result<>() : CopyRange(writer, content, range);
}

Result<> SendParts(ResponseWriter& writer, const Request& request, const Content& content,
                   const std::vector<ByteRange>& ranges) {
  const std::string_view type = writer.Header().Get("Content-Type");
  const auto headerOf = [&](ByteRange range) {
    return Header{{"Content-Range", ContentRange(range, content.Size)}, {"Content-Type", type}};
  };
  multipart::Writer parts(writer);

  // A rehearsal without the content gives the length.
  io::StringWriter frames;
  multipart::Writer rehearsal(frames);
  MUST(rehearsal.SetBoundary(parts.Boundary()));
  int64_t length = 0;
  for (const ByteRange range : ranges) {
    MUST(rehearsal.BeginPart(headerOf(range)));
    length += range.Length;
  }
  MUST(rehearsal.Close());

  writer.Header().Set("Content-Type", "multipart/byteranges; boundary=" + parts.Boundary());
  writer.Header().Set("Content-Length", std::to_string(length + std::ssize(frames.Text)));
  writer.WriteHeader(StatusPartialContent);
  if (request.Method == "HEAD") {
    return {};
  }
  for (const ByteRange range : ranges) {
    TRY(parts.BeginPart(headerOf(range)));
    TRY(CopyRange(parts, content, range));
  }
  return parts.Close();
}

Result<> Send(ResponseWriter& writer, const Request& request, const Content& content,
              const std::vector<ByteRange>& ranges) {
  writer.Header().Set("Accept-Ranges", "bytes");
  if (ranges.empty()) {
    return SendRange(writer, request, StatusOK, content, {0, content.Size});
  }
  if (ranges.size() > 1) {
    return SendParts(writer, request, content, ranges);
  }
  writer.Header().Set("Content-Range", ContentRange(ranges.front(), content.Size));
  return SendRange(writer, request, StatusPartialContent, content, ranges.front());
}

// Removes the fields that have the content cached, or a failure would be cached in its place.
void Decline(ResponseWriter& writer, std::string_view message, int status) {
  for (const std::string_view name : {"Cache-Control", "Content-Encoding", "ETag", "Last-Modified"}) {
    writer.Header().Del(name);
  }
  ReplyError(writer, message, status);
}

}  // namespace

Content Content::OfFile(const os::File& file, const os::FileInfo& info) {
  return {info.Name, info.Modified, info.Size,
          [&file](std::span<char> buffer, int64_t offset) { return file.ReadAt(buffer, offset); }};
}

Content Content::OfBytes(std::string name, Time modified, std::string_view bytes) {
  return {std::move(name), modified, std::ssize(bytes),
          [bytes](std::span<char> buffer, int64_t offset) -> Result<size_t> {
            return bytes.copy(buffer.data(), buffer.size(), offset);
          }};
}

void ServeContent(ResponseWriter& writer, const Request& request, const Content& content) {
  Header& header = writer.Header();
  Validators validators{header.Get("ETag"), std::nullopt};
  if (!content.Modified.IsZero() && content.Modified.Unix() != 0) {
    validators.Modified = content.Modified.Unix();
    header.Set("Last-Modified", FormatDate(content.Modified));
  }

  const int verdict = TestPreconditions(request, validators);
  if (verdict == StatusNotModified) {
    header.Del("Content-Type");
    writer.WriteHeader(verdict);
    return;
  }
  if (verdict != StatusOK) {
    return Decline(writer, StatusText(verdict), verdict);
  }

  const Result<std::vector<ByteRange>> ranges = ParseRange(RangeField(request, validators), content.Size);
  if (!ranges) {
    header.Set("Content-Range", text::Format("bytes */%d", content.Size));
    return Decline(writer, ranges.Err().Text(), StatusRequestedRangeNotSatisfiable);
  }
  if (!header.Has("Content-Type")) {
    header.Set("Content-Type",
               TRY_OR(TypeOf(content), Decline(writer, "cannot read the content", StatusInternalServerError)));
  }
  Send(writer, request, content, *ranges).Ignore();  // The client has gone: there is nobody to tell.
}

}  // namespace lumeris::http
