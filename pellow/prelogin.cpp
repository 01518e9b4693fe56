/*
 * Agrees on encryption with the server before the login. Both directions use the same form: a
 * table of options closed by an end mark, then the values that the table points at.
 * ExchangePrelogin sends what MakePrelogin builds, joins the payloads of the answering packets and
 * hands them to ParsePrelogin, which takes only the encryption value from them.
 */
#include "pellow/prelogin.h"

#include <optional>
#include <utility>

#include "base/text/byte_order.h"
#include "pellow/errors.h"

namespace lumeris::pellow {
namespace {

enum class Option : uint8_t { Version = 0, Encryption = 1, Instance = 2, ThreadID = 3, MARS = 4, End = 0xFF };

// In the table of options, each has its number, and the offset and length of its data as big-endian numbers.
constexpr size_t EntrySize = 5;

/// More than all options together can point at.
constexpr size_t LongestAnswer = 2 * 0xFFFF;

Error BadAnswer() {
  return errors::Of(StreamError{"Invalid pre-login response"});
}

}  // namespace

std::string MakePrelogin(Encryption encryption, std::string_view instance) {
  const std::pair<Option, std::string> options[] = {
      {Option::Version, std::string(6, '\0')},
      {Option::Encryption, std::string(1, static_cast<char>(encryption))},
      {Option::Instance, std::string(instance) + '\0'},
      {Option::ThreadID, std::string(4, '\0')},
      {Option::MARS, std::string(1, '\0')},
  };
  std::string message;
  std::string values;
  // Offsets count from the start of the message, so the values begin behind five entries and the
  // end mark: 5 * 5 + 1 = 26. The six version bytes lie at 26 and the encryption byte at 32.
  const size_t valuesAt = EntrySize * std::size(options) + 1;
  for (const auto& [option, value] : options) {
    message += static_cast<char>(option);
    text::AppendBigEndian(message, static_cast<uint16_t>(valuesAt + values.size()));
    text::AppendBigEndian(message, static_cast<uint16_t>(value.size()));
    values += value;
  }
  message += static_cast<char>(Option::End);
  return message + values;
}

Result<Encryption> ParsePrelogin(std::string_view answer) {
  std::optional<Encryption> encryption;
  for (std::string_view table = answer;; table.remove_prefix(EntrySize)) {
    // The table ran out before its end mark.
    if (table.empty()) {
      return BadAnswer();
    }
    const auto option = static_cast<Option>(table.front());
    if (option == Option::End) {
      break;
    }
    if (table.size() < EntrySize) {
      return BadAnswer();
    }
    const size_t offset = text::ReadBigEndian<uint16_t>(table.substr(1));
    const size_t length = text::ReadBigEndian<uint16_t>(table.substr(3));
    // Neither number exceeds 65,535, so the sum can't overflow. Together with the check for a zero
    // length, this keeps `answer[offset]` inside the answer.
    if (offset + length > answer.size()) {
      return BadAnswer();
    }
    if (option == Option::Encryption) {
      if (length == 0) {
        return BadAnswer();
      }
      encryption = static_cast<Encryption>(answer[offset]);
    }
  }
  if (!encryption) {
    return errors::New("Encrypt negotiation failed");
  }
  return *encryption;
}

Result<Encryption> ExchangePrelogin(const Context& ctx, TdsBuffer& buffer, Encryption encryption,
                                    std::string_view instance) {
  buffer.BeginPacket(PacketType::Prelogin, false);
  TRY(buffer.Write(ctx, MakePrelogin(encryption, instance)));
  TRY(buffer.FinishPacket(ctx));

  std::string answer;
  for (bool final = false; !final;) {
    const Packet packet = TRY(buffer.ReadPacket(ctx));
    if (packet.Type != PacketType::Reply) {
      return errors::New("Invalid respones, expected packet type 4, PRELOGIN RESPONSE");
    }
    answer += packet.Payload;
    final = packet.Final;
    // Checked after each packet, so that a server that marks no packet as final can't make the
    // answer grow without end.
    if (answer.size() > LongestAnswer) {
      return BadAnswer();
    }
  }
  return ParsePrelogin(answer);
}

}  // namespace lumeris::pellow
