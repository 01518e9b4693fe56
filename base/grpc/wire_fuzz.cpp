/*
 * Tries the message reader and the parsers of header values on arbitrary bytes. A reading in one
 * piece is the reference for readings in pieces of one and seven bytes, and for the frames rebuilt
 * from its messages. Timeouts must also survive being formatted again, while the outcomes of
 * parsing a status and metadata are ignored.
 */
#include <cstdint>
#include <cstdlib>
#include <vector>

#include "base/grpc/wire.h"
#include "base/text/byte_order.h"

namespace {

using namespace lumeris;

struct Reading {
  std::vector<std::string> Messages;
  bool IsWhole = false;

  bool operator==(const Reading&) const = default;
};

Reading Read(std::string_view input, size_t pieceSize) {
  grpc::wire::MessageReader reader(protobuf::MaxSize);
  Reading reading;
  Result<> fed;
  for (size_t at = 0; fed && at < input.size(); at += pieceSize) {
    fed = reader.Feed(input.substr(at, pieceSize));
    // This also runs after a failed feed, as the messages before the failure still count.
    while (std::optional<std::string> message = reader.Take()) {
      reading.Messages.push_back(std::move(*message));
    }
  }
  reading.IsWhole = fed && reader.Finish();
  // The loop has taken the whole messages, so bytes still held belong to one that never became
  // whole.
  if (reading.IsWhole != (reader.Held() == 0)) {
    std::abort();
  }
  return reading;
}

}  // namespace

// However the input is cut, it gives the same messages, and those framed again are the input.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  const Reading reading = Read(input, size);
  std::string framed;
  for (const std::string& message : reading.Messages) {
    framed += '\0';
    text::AppendBigEndian(framed, static_cast<uint32_t>(message.size()));
    framed += message;
  }
  // If a frame of 7 bytes is followed by 3 stray ones, `framed` has 7 bytes: the start of the
  // input but not all of it, so the reading must not be whole.
  if (Read(input, 1) != reading || Read(input, 7) != reading || !input.starts_with(framed) ||
      reading.IsWhole != (framed == input)) {
    std::abort();
  }

  if (const Result<Duration> timeout = grpc::wire::ParseTimeout(input)) {
    if (MUST(grpc::wire::ParseTimeout(grpc::wire::FormatTimeout(*timeout))) < *timeout) {
      std::abort();
    }
  }
  const http::Header fields{{"Grpc-Status", input.substr(0, 2)}, {"Grpc-Message", input}, {"A-Bin", input}};
  std::ignore = grpc::wire::StatusOf(fields);
  std::ignore = grpc::wire::MetadataOf(fields);
  return 0;
}
