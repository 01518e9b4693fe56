/*
 * Encodes and parses messages through libprotobuf, with a size limit and repair of bad text.
 * Marshal first writes the message as it is and learns through the library's log handler whether a
 * string was not UTF-8; if so, it mends a copy by reflection and writes that. The handler is
 * installed once for the process, before the first message is written or parsed. A thread-local
 * pointer links it to the Marshal call that is running on its thread.
 */
#include "base/protobuf/protobuf.h"

#include <google/protobuf/message.h>

#include <memory>
#include <mutex>

#include "base/io/io.h"
#include "base/logging/logger.h"
#include "base/os/memory.h"
#include "base/text/utf8.h"

namespace lumeris::protobuf {
namespace {

using google::protobuf::FieldDescriptor;
using google::protobuf::LogLevel;

/// The library checks each string field as it writes it, and tells of a bad one only through its log. While one of
/// these lives, it gets its thread's complaints in place of the logger.
struct Complaints {
  Complaints() { Current = this; }
  // A copy's destructor would clear the pointer while the first one still waits for complaints.
  Complaints(const Complaints&) = delete;
  ~Complaints() { Current = nullptr; }

  static inline thread_local Complaints* Current = nullptr;
  bool Any = false;
};

void Log(LogLevel level, const char* /*file*/, int /*line*/, const std::string& text) {
  // Errors outside Marshal, as from parsing, still go to the logger, and so do milder messages.
  if (Complaints::Current != nullptr && level == google::protobuf::LOGLEVEL_ERROR) {
    Complaints::Current->Any = true;
    return;
  }
  const logging::Level ours = level == google::protobuf::LOGLEVEL_INFO      ? logging::Level::Info
                              : level == google::protobuf::LOGLEVEL_WARNING ? logging::Level::Warn
                                                                            : logging::Level::Error;
  logging::Default().Log(ours, text, "library", "protobuf");
}

void TakeOverTheLog() {
  static std::once_flag once;
  std::call_once(once, [] { google::protobuf::SetLogHandler(Log); });
}

void MendTexts(Message& message);

void MendField(Message& message, const FieldDescriptor* field) {
  const google::protobuf::Reflection& fields = *message.GetReflection();
  // Bytes fields have a type of their own and are left alone, as any content is valid there.
  const bool isMessage = field->type() == FieldDescriptor::TYPE_MESSAGE;
  if (!isMessage && field->type() != FieldDescriptor::TYPE_STRING) {
    return;
  }
  if (!field->is_repeated()) {
    isMessage ? MendTexts(*fields.MutableMessage(&message, field))
              : fields.SetString(&message, field, text::ToValidUtf8(fields.GetString(message, field)));
    return;
  }
  // Map fields appear here as repeated entry messages, so their keys and values are mended like
  // other strings.
  for (int i = 0; i < fields.FieldSize(message, field); i++) {
    isMessage
        ? MendTexts(*fields.MutableRepeatedMessage(&message, field, i))
        : fields.SetRepeatedString(&message, field, i, text::ToValidUtf8(fields.GetRepeatedString(message, field, i)));
  }
}

void MendTexts(Message& message) {
  std::vector<const FieldDescriptor*> present;
  // Lists just the fields that are set. Asking for a mutable message that is absent would create
  // it and change the encoding.
  message.GetReflection()->ListFields(message, &present);
  for (const FieldDescriptor* field : present) {
    MendField(message, field);
  }
}

Result<std::string> Write(const Message& message) {
  // This also caches the sizes of nested messages, on which SerializeWithCachedSizesToArray
  // relies; the message must not change in between.
  const size_t size = message.ByteSizeLong();
  if (size > MaxSize) {
    return errors::Format("protobuf: %s of %d bytes: %w", message.GetTypeName(), size, Error(io::ErrTooLarge));
  }
  std::string bytes;
  os::ReserveToFill(bytes, size);
  bytes.resize_and_overwrite(size, [&](char* room, size_t /*roomSize*/) {
    message.SerializeWithCachedSizesToArray(reinterpret_cast<uint8_t*>(room));
    return size;
  });
  return bytes;
}

}  // namespace

// Bad bytes are rare, so only a message that has some pays for a copy and a search.
Result<std::string> Marshal(const Message& message) {
  TakeOverTheLog();
  {
    Complaints complaints;
    // The flag is read after Write has run. A message that is too large raises no complaint, so
    // its error is returned here.
    if (Result<std::string> bytes = Write(message); !complaints.Any) {
      return bytes;
    }
  }
  const std::unique_ptr<Message> mended(message.New());
  mended->CopyFrom(message);
  MendTexts(*mended);
  // Sizes are computed afresh, for U+FFFD takes three bytes and may replace a single one; the
  // mended message can thus exceed the limit where the first didn't.
  return Write(*mended);
}

Result<> Unmarshal(std::string_view bytes, Message& message) {
  TakeOverTheLog();
  // The size is checked first because the library takes an int, which a larger size would
  // overflow.
  if (bytes.size() > MaxSize || !message.ParseFromArray(bytes.data(), static_cast<int>(bytes.size()))) {
    return errors::Format("protobuf: the bytes are no valid %s", message.GetTypeName());
  }
  return {};
}

}  // namespace lumeris::protobuf
