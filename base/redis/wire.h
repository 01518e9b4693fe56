#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"

struct redisReader;

/// Redis's protocol in its second version, apart from any connection.
namespace lumeris::redis {

struct Reply {
  enum class Kind : uint8_t { Nil, Status, Error, Integer, String, Array };

  Kind Type = Kind::Nil;
  std::string Text;  ///< Of a status, an error or a string.
  int64_t Integer = 0;
  std::vector<Reply> Elements;
};

/// A command's name and arguments, which may hold any bytes, as they are sent.
std::string FormatCommand(std::span<const std::string_view> command);

/// Puts replies together from bytes that arrive in pieces. After an error it is of no more use.
class ReplyParser {
 public:
  static constexpr size_t MaxBytes = 64 << 20;
  static constexpr size_t MaxElements = 1 << 20;

  ReplyParser();
  ReplyParser(const ReplyParser&) = delete;
  ReplyParser& operator=(const ReplyParser&) = delete;
  ~ReplyParser();

  Result<> Feed(std::string_view bytes);

  /// The next reply; nothing while it is not complete.
  Result<std::optional<Reply>> Next();

  /// Whether bytes were fed beyond the last complete reply.
  bool HasRest() const;

 private:
  redisReader* reader;
  size_t bytesOfReply = 0;
  size_t elementsOfReply = 0;
};

}  // namespace lumeris::redis
