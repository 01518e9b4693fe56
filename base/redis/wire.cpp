/*
 * Turns commands into bytes and bytes into replies, both by means of hiredis. For each element
 * that its reader meets, it calls one of `replyFunctions`, which build a tree of `Reply` objects
 * through `Attach`. `Feed` bounds the bytes and `Attach` the elements, and `Next` resets both
 * counts whenever it hands out a reply.
 */
#include "base/redis/wire.h"

#include <hiredis/hiredis.h>

namespace lumeris::redis {
namespace {

constexpr errors::Named ErrReplyTooLarge{"redis: reply is too large"};

// The library's own replies make room for as many elements as the server announces. Ours grow with what arrives.

/// Returns null, which ends the reading, when there are too many elements.
void* Attach(const redisReadTask* task, Reply reply) {
  // The count is the parser's `elementsOfReply`. It covers nested elements and the outermost one,
  // so element 1,048,577 is refused.
  if (++*static_cast<size_t*>(task->privdata) > ReplyParser::MaxElements) {
    return nullptr;
  }
  if (task->parent == nullptr) {
    // Only the outermost reply is allocated by itself. The others live in their parents' vectors,
    // so deleting the root frees the whole tree.
    return new Reply(std::move(reply));
  }
  // The library only keeps pointers to unfinished arrays, and nothing is added behind one of those.
  return &static_cast<Reply*>(task->parent->obj)->Elements.emplace_back(std::move(reply));
}

Reply::Kind KindOfText(int type) {
  return type == REDIS_REPLY_STATUS  ? Reply::Kind::Status
         : type == REDIS_REPLY_ERROR ? Reply::Kind::Error
                                     : Reply::Kind::String;
}

redisReplyObjectFunctions replyFunctions{
    .createString =
        [](const redisReadTask* task, char* text, size_t size) {
          return Attach(task, {.Type = KindOfText(task->type), .Text = std::string(text, size)});
        },
    .createArray = [](const redisReadTask* task, auto) { return Attach(task, {.Type = Reply::Kind::Array}); },
    .createInteger = [](const redisReadTask* task,
                        long long value) { return Attach(task, {.Type = Reply::Kind::Integer, .Integer = value}); },
    .createNil = [](const redisReadTask* task) { return Attach(task, {}); },
    .freeObject = [](void* root) { delete static_cast<Reply*>(root); },
};

}  // namespace

std::string FormatCommand(std::span<const std::string_view> command) {
  std::vector<const char*> starts;
  std::vector<size_t> sizes;
  for (const std::string_view word : command) {
    // An empty view may hold a null pointer, which the library shouldn't be given to copy from.
    starts.push_back(word.empty() ? "" : word.data());
    sizes.push_back(word.size());
  }
  char* formatted = nullptr;
  const auto size = redisFormatCommandArgv(&formatted, static_cast<int>(command.size()), starts.data(), sizes.data());
  if (size < 0) {
    errors::Fail("redis: no memory for a command");
  }
  // Frees the library's buffer after the returned string has copied it. The copy goes by size, as
  // arguments may contain zero bytes.
  const std::unique_ptr<char, decltype(&redisFreeCommand)> owner(formatted, redisFreeCommand);
  return {formatted, static_cast<size_t>(size)};
}

ReplyParser::ReplyParser() : reader(redisReaderCreateWithFunctions(&replyFunctions)) {
  if (reader == nullptr) {
    errors::Fail("redis: no memory for a reader");
  }
  // The reader now points into this object, which therefore must not be copied or moved.
  reader->privdata = &elementsOfReply;
}

ReplyParser::~ReplyParser() {
  redisReaderFree(reader);
}

Result<> ReplyParser::Feed(std::string_view bytes) {
  // Complete replies that nobody has taken yet count too, so call `Next` until it returns nothing
  // before feeding more.
  bytesOfReply += bytes.size();
  if (bytesOfReply > MaxBytes) {
    return ErrReplyTooLarge;
  }
  if (redisReaderFeed(reader, bytes.data(), bytes.size()) != REDIS_OK) {
    return errors::Format("redis: %s", std::string_view(reader->errstr));
  }
  return {};
}

Result<std::optional<Reply>> ReplyParser::Next() {
  void* root = nullptr;
  if (redisReaderGetReply(reader, &root) != REDIS_OK) {
    // When `Attach` returns null, the library reports a lack of memory. The count tells that the
    // limit was the real cause.
    return elementsOfReply > MaxElements ? ErrReplyTooLarge
                                         : errors::Format("redis: %s", std::string_view(reader->errstr));
  }
  if (root == nullptr) {
    return std::nullopt;
  }
  const std::unique_ptr<Reply> reply(static_cast<Reply*>(root));
  // What the reader hasn't consumed belongs to the next reply. After "+OK\r\n+P" the first reply
  // takes 5 of 7 bytes, and 2 remain.
  bytesOfReply = reader->len - reader->pos;
  elementsOfReply = 0;
  return std::move(*reply);
}

bool ReplyParser::HasRest() const {
  return bytesOfReply > 0;
}

}  // namespace lumeris::redis
