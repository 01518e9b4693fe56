/*
 * Translates messages, metadata, timeouts and statuses to and from the bytes and fields that carry
 * them over HTTP/2. A message travels behind a prefix of a zero byte and its length in four bytes;
 * `Encode` makes both, and `MessageReader` puts messages together from pieces of any size, to be
 * taken in the order of their arrival. Only that reader keeps state between calls. What can't be
 * read becomes a status with a code of its own, except for undecodable metadata, which is left
 * out.
 */
#include "base/grpc/wire.h"

#include <algorithm>
#include <array>

#include "base/crypto/encoding.h"
#include "base/os/memory.h"
#include "base/text/byte_order.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "base/url/escape.h"

namespace lumeris::grpc::wire {
namespace {

/// Room for a message grows in steps of this factor: in few, for each step copies, and room costs nothing until it is
/// filled.
constexpr size_t Growth = 16;

struct TimeUnit {
  char letter;
  Duration length;
};
// From the finest to the coarsest, because `FormatTimeout` takes the first unit that fits.
constexpr auto TimeUnits =
    std::to_array<TimeUnit>({{'n', 1ns}, {'u', 1us}, {'m', 1ms}, {'S', 1s}, {'M', 1min}, {'H', 60min}});
constexpr int64_t MaxOfEightDigits = 99'999'999;

/// Escaped, it still fits into one field of HTTP/2.
constexpr size_t LongestStatusMessage = 16 * 1024;

constexpr auto ReservedNames =
    std::to_array<std::string_view>({"content-length", "content-type", "date", "te", "host", "connection", "keep-alive",
                                     "proxy-connection", "transfer-encoding", "upgrade", "grpc-accept-encoding",
                                     "grpc-encoding", "grpc-message", "grpc-status", "grpc-timeout"});

// Applied in both directions, so metadata can't pass for a field of the protocol, such as a second
// "grpc-status". Names like ":path" fail as well, for a colon can't be part of a token.
bool IsMetadata(std::string_view name) {
  const auto isIt = [name](std::string_view reserved) { return text::AsciiEqualFold(name, reserved); };
  return std::ranges::none_of(ReservedNames, isIt) && http::IsToken(name);
}

bool IsBinary(std::string_view name) {
  constexpr std::string_view Ending = "-bin";
  return name.size() > Ending.size() && text::AsciiEqualFold(name.substr(name.size() - Ending.size()), Ending);
}

Error TooLarge(size_t size, size_t limit) {
  return Status(Code::ResourceExhausted, text::Format("a message of %d bytes is over the limit of %d", size, limit));
}

// Makes printable ASCII of any bytes. Spaces are escaped only at the ends, where they could get
// lost: " 5% off" becomes "%205%25 off".
std::string EscapeMessage(std::string_view message) {
  std::string escaped;
  for (size_t i = 0; i < message.size(); i++) {
    const auto byte = static_cast<unsigned char>(message[i]);
    const bool wouldBeTrimmed = byte == ' ' && (i == 0 || i + 1 == message.size());
    if (byte < ' ' || byte > '~' || byte == '%' || wouldBeTrimmed) {
      escaped += text::Format("%%%02X", static_cast<unsigned>(byte));
    } else {
      escaped += message[i];
    }
  }
  return escaped;
}

}  // namespace

bool IsContentType(std::string_view value) {
  // The minimum keeps `substr` within a value shorter than the type. The rest must begin a suffix
  // or a parameter, so "application/grpc-web" does not pass.
  const std::string_view rest = value.substr(std::min(value.size(), ContentType.size()));
  return value.starts_with(ContentType) && (rest.empty() || rest.front() == '+' || rest.front() == ';');
}

Result<Frame> Encode(const protobuf::Message& message, size_t limit) {
  Frame frame{.Prefix = std::string(1, '\0')};
  frame.Body = TRY_OR(protobuf::Marshal(message), Status(Code::ResourceExhausted, error));
  if (frame.Body.size() > limit) {
    return TooLarge(frame.Body.size(), limit);
  }
  text::AppendBigEndian(frame.Prefix, static_cast<uint32_t>(frame.Body.size()));
  return frame;
}

Result<> Decode(std::string_view bytes, protobuf::Message& message) {
  TRY_OR(protobuf::Unmarshal(bytes, message), Status(Code::Internal, error));
  return {};
}

// Between messages `prefix` is empty; it stays full while `partial` grows to `announced` bytes.
// Either may be split over several calls. An empty message is complete as soon as its prefix is,
// in the same round of the loop.
Result<> MessageReader::Feed(std::string_view bytes) {
  held += bytes.size();
  const auto cut = [&bytes](size_t count) {
    const std::string_view piece = bytes.substr(0, count);
    bytes.remove_prefix(piece.size());
    return piece;
  };
  while (!bytes.empty()) {
    if (prefix.size() < PrefixSize) {
      prefix += cut(PrefixSize - prefix.size());
      if (prefix.size() < PrefixSize) {
        break;
      }
      TRY(ReadPrefix());
    }
    Append(cut(announced - partial.size()));
    if (partial.size() == announced) {
      whole.push_back(std::exchange(partial, {}));
      prefix.clear();
    }
  }
  return {};
}

Result<> MessageReader::ReadPrefix() {
  if (prefix.front() != '\0') {
    return Status(Code::Internal, "a message is compressed or wrongly framed");
  }
  announced = text::ReadBigEndian<uint32_t>(std::string_view(prefix).substr(1));
  // Judged by the prefix alone, before room is made for a body that is too large.
  if (const size_t most = std::min(limit, protobuf::MaxSize); announced > most) {
    return TooLarge(announced, most);
  }
  return {};
}

void MessageReader::Append(std::string_view bytes) {
  if (const size_t needed = partial.size() + bytes.size(); needed > partial.capacity()) {
    // Counted down from the whole, so that the last step copies only a small share of it.
    size_t room = announced;
    // If 1,000,000 bytes are announced and 16,000 are there, room is 62,500, for another step down
    // would give 3,906. The next growth is to the whole. `needed` is at least 1 here, so the loop
    // ends.
    while (room / Growth >= needed) {
      room /= Growth;
    }
    os::ReserveToFill(partial, room);
  }
  partial += bytes;
}

Result<> MessageReader::Finish() const {
  // `Feed` clears the prefix with each whole message, so even one byte of it means that another
  // has begun.
  if (!prefix.empty()) {
    return Status(Code::Internal, "the stream ended within a message");
  }
  return {};
}

std::optional<std::string> MessageReader::Take() {
  if (whole.empty()) {
    return std::nullopt;
  }
  std::string message = std::move(whole.front());
  whole.pop_front();
  // Gives back what `Feed` has counted for this message, prefix included.
  held -= PrefixSize + message.size();
  return message;
}

std::string FormatTimeout(Duration timeout) {
  // A timeout that is zero or negative is sent as "1n".
  timeout = std::max(timeout, Duration(1));
  // Rounds up, so that the peer never gets less time than was asked for. For 100ms the nanoseconds
  // have nine digits, so it is sent as "100000u". Subtracting first avoids an overflow near the
  // maximum.
  const auto countIn = [timeout](const TimeUnit& unit) { return (timeout - 1ns) / unit.length + 1; };
  // Any duration fits in hours.
  const TimeUnit& unit =
      *std::ranges::find_if(TimeUnits, [&](const TimeUnit& each) { return countIn(each) <= MaxOfEightDigits; });
  return std::to_string(countIn(unit)) + unit.letter;
}

Result<Duration> ParseTimeout(std::string_view value) {
  const auto unit = std::ranges::find(TimeUnits, value.empty() ? '\0' : value.back(), &TimeUnit::letter);
  // For an empty value the length wraps around, and `substr` still yields an empty string.
  // Whatever is no number becomes the maximum, which the next check refuses.
  const uint64_t count = text::ParseUint(value.substr(0, value.size() - 1), 10, 32).Or(UINT64_MAX);
  if (unit == TimeUnits.end() || count > MaxOfEightDigits) {
    return Status(Code::Internal, text::Format("malformed grpc-timeout %q", value));
  }
  const auto units = static_cast<int64_t>(count);
  // Eight digits of hours can be more than a `Duration` holds; dividing first finds that without
  // overflowing, and the longest duration is used instead.
  return units > Duration::max() / unit->length ? Duration::max() : units * unit->length;
}

void AddMetadata(http::Header& fields, const Metadata& metadata) {
  for (const auto& [name, value] : metadata) {
    // Reserved or invalid names are left out without an error.
    if (IsMetadata(name)) {
      fields.Add(name, IsBinary(name) ? crypto::Base64Encode(value, crypto::Base64::StandardUnpadded) : value);
    }
  }
}

Metadata MetadataOf(const http::Header& fields) {
  Metadata metadata;
  for (const auto& [name, value] : fields) {
    if (!IsMetadata(name)) {
      continue;
    }
    if (!IsBinary(name)) {
      metadata.Add(name, value);
      continue;
    }
    // Peers may pad Base64 or not. A value without "=" at its end is read as unpadded, which also
    // fits those that need no padding.
    const auto variant = value.ends_with('=') ? crypto::Base64::Standard : crypto::Base64::StandardUnpadded;
    if (const Result<std::string> bytes = crypto::Base64Decode(value, variant)) {
      metadata.Add(name, *bytes);
    }
  }
  return metadata;
}

void AddStatus(http::Header& fields, const Result<>& outcome) {
  if (outcome) {
    fields.Add("Grpc-Status", "0");
    return;
  }
  const Error& error = outcome.Err();
  const Code code = CodeOf(error);
  const auto* status = error.Payload<StatusError>();
  const std::string_view message = status != nullptr ? status->Message : error.Text();
  // An error must not look like success, so one whose code is `OK` is sent as `Unknown`.
  fields.Add("Grpc-Status", std::to_string(std::to_underlying(code == Code::OK ? Code::Unknown : code)));
  // The cut may split a character, so it comes before the repair of the UTF-8; escaping comes
  // last, so that no escape is cut in two.
  fields.Add("Grpc-Message", EscapeMessage(text::ToValidUtf8(message.substr(0, LongestStatusMessage))));
}

// Nothing means that there is no status at all, which is different from a malformed one: that is
// an error of its own.
std::optional<Result<>> StatusOf(const http::Header& fields) {
  if (!fields.Has("Grpc-Status")) {
    return std::nullopt;
  }
  const std::string_view number = fields.Get("Grpc-Status");
  const Result<uint64_t> code = text::ParseUint(number, 10, 16);
  if (!code) {
    return Status(Code::Internal, text::Format("malformed grpc-status %q", number));
  }
  if (*code == 0) {
    return Result<>();
  }
  const std::string_view message = fields.Get("Grpc-Message");
  // Codes that the enum lacks are kept as they are, and a message that is not properly escaped is
  // taken literally.
  return Status(static_cast<Code>(*code), url::PathUnescape(message).Or(std::string(message)));
}

}  // namespace lumeris::grpc::wire
