#pragma once

#include <deque>
#include <optional>
#include <string>
#include <string_view>

#include "base/grpc/metadata.h"
#include "base/grpc/status.h"
#include "base/protobuf/protobuf.h"
#include "base/time/duration.h"

/// What clients and servers share of the protocol. All errors are statuses.
namespace lumeris::grpc::wire {

inline constexpr std::string_view ContentType = "application/grpc";
bool IsContentType(std::string_view value);

/// A message as it is sent: whether it is compressed and its length, and then its bytes.
struct Frame {
  std::string Prefix;
  std::string Body;
};
inline constexpr size_t PrefixSize = 1 + sizeof(uint32_t);

Result<Frame> Encode(const protobuf::Message& message, size_t limit);
Result<> Decode(std::string_view bytes, protobuf::Message& message);

/// Cuts what arrives into messages. Its memory follows the bytes that it is fed, not the lengths that they announce.
class MessageReader {
 public:
  explicit MessageReader(size_t limit) : limit(limit) {}

  /// The messages before a failure can still be taken, but nothing more may be fed.
  Result<> Feed(std::string_view bytes);
  /// Fails when the input has ended within a message.
  Result<> Finish() const;

  /// The messages that are whole and not yet taken.
  size_t Count() const { return whole.size(); }
  std::optional<std::string> Take();
  /// How many of the bytes that were fed belong to messages not yet taken.
  size_t Held() const { return held; }

 private:
  Result<> ReadPrefix();
  void Append(std::string_view bytes);

  size_t limit;
  std::string prefix;
  size_t announced = 0;
  std::string partial;
  std::deque<std::string> whole;
  size_t held = 0;
};

/// The value of "grpc-timeout". It is rounded up, so that the caller's time runs out first.
std::string FormatTimeout(Duration timeout);
Result<Duration> ParseTimeout(std::string_view value);

void AddMetadata(http::Header& fields, const Metadata& metadata);
Metadata MetadataOf(const http::Header& fields);

/// An error that is no status goes out with its text, under the code that `CodeOf` gives it.
void AddStatus(http::Header& fields, const Result<>& outcome);
/// The outcome that the fields report, if they hold a status.
std::optional<Result<>> StatusOf(const http::Header& fields);

}  // namespace lumeris::grpc::wire
