#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "pellow/buffer.h"

namespace lumeris::pellow {

/// What both sides say about encryption before the login.
enum class Encryption : uint8_t {
  Off = 0,  ///< Only the login is encrypted.
  On = 1,
  NotSupported = 2,
  Required = 3,
};

/// The message with which a connection begins.
std::string MakePrelogin(Encryption encryption, std::string_view instance);

/// What the server answers about encryption: any value, not only the known ones.
Result<Encryption> ParsePrelogin(std::string_view answer);

/// Sends the client's pre-login message and reads the server's answer.
Result<Encryption> ExchangePrelogin(const Context& ctx, TdsBuffer& buffer, Encryption encryption,
                                    std::string_view instance);

}  // namespace lumeris::pellow
