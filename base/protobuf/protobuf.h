#pragma once

#include <string>
#include <string_view>

#include "base/errors/result.h"

namespace google::protobuf {
class Message;
}

/// A thin wrapper of libprotobuf, for messages that are generated from .proto files. What the library has to say goes
/// to the default logger; no message's content does.
namespace lumeris::protobuf {

using Message = google::protobuf::Message;

/// The largest encoding that the library writes and reads.
inline constexpr size_t MaxSize = 0x7fff'ffff;

/// In string fields, bytes that are not UTF-8 are written as U+FFFD: a reader would refuse the whole message over one.
/// Fails with `io::ErrTooLarge` beyond `MaxSize`.
Result<std::string> Marshal(const Message& message);

/// Replaces all that the message held.
Result<> Unmarshal(std::string_view bytes, Message& message);

}  // namespace lumeris::protobuf
