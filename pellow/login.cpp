#include "pellow/login.h"

#include <limits>

#include "base/text/byte_order.h"
#include "base/text/utf16.h"

namespace lumeris::pellow {
namespace {

constexpr uint32_t TDS74 = 0x74000004;
constexpr size_t LengthSize = 4;
constexpr size_t ClientIDSize = 6;

/// As the protocol hides passwords, which protects from nothing but a glance.
std::string ManglePassword(std::string_view password) {
  std::string mangled = text::ToUTF16LE(password);
  for (char& byte : mangled) {
    const auto bits = static_cast<unsigned char>(byte);
    byte = static_cast<char>((bits << 4 | bits >> 4) ^ 0xA5);
  }
  return mangled;
}

/// The fields of the message and, behind them, the texts that they point at.
class Layout {
 public:
  template <class... Numbers>
  void Add(Numbers... numbers) {
    (text::AppendLittleEndian(fields, numbers), ...);
  }
  void AddZeros(size_t count) { fields.append(count, '\0'); }

  void AddText(std::string_view text) { AddEncoded(text::ToUTF16LE(text), sizeof(char16_t)); }
  void AddEncoded(std::string_view bytes, size_t unitSize) {
    constexpr size_t HeaderSize = 94;
    Add(static_cast<uint16_t>(HeaderSize + texts.size()), static_cast<uint16_t>(bytes.size() / unitSize));
    texts += bytes;
  }

  Result<std::string> Finish() const {
    const size_t length = LengthSize + fields.size() + texts.size();
    if (length > std::numeric_limits<uint16_t>::max()) {
      return errors::New("the names and credentials of the login are too long");
    }
    std::string message;
    text::AppendLittleEndian(message, static_cast<uint32_t>(length));
    return message + fields + texts;
  }

 private:
  std::string fields;
  std::string texts;
};

}  // namespace

Result<std::string> MakeLogin(const LoginRecord& record) {
  Layout message;
  message.Add(TDS74, record.PacketSize);
  message.AddZeros(12);  // Versions and numbers of the client.
  message.Add(uint8_t{0}, record.OptionFlags2, record.TypeFlags, uint8_t{0});
  message.AddZeros(8);  // Time zone and language.

  message.AddText(record.HostName);
  message.AddText(record.UserName);
  message.AddEncoded(ManglePassword(record.Password), sizeof(char16_t));
  message.AddText(record.AppName);
  message.AddText(record.ServerName);
  message.AddZeros(4);  // No extension.
  message.AddText("");  // The name of the client's interface.
  message.AddText("");  // The language.
  message.AddText(record.Database);
  message.AddZeros(ClientIDSize);
  message.AddEncoded(record.SSPI, 1);
  message.AddText("");  // A database file to attach.
  message.AddText("");  // A new password.
  message.AddZeros(4);  // The length of a longer SSPI.
  return message.Finish();
}

Result<> SendLogin(const Context& ctx, TdsBuffer& buffer, const LoginRecord& record) {
  const std::string message = TRY(MakeLogin(record));
  buffer.BeginPacket(PacketType::Login, false);
  TRY(buffer.Write(ctx, message));
  return buffer.FinishPacket(ctx);
}

}  // namespace lumeris::pellow
