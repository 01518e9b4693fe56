#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "pellow/buffer.h"

namespace lumeris::pellow {

struct LoginRecord {
  enum Option2 : uint8_t { ODBC = 0x02, IntegratedSecurity = 0x80 };

  uint32_t PacketSize = 0;
  uint8_t OptionFlags2 = ODBC;
  uint8_t TypeFlags = 0;
  std::string HostName;
  std::string UserName;
  std::string Password;
  std::string AppName;
  std::string ServerName;
  std::string Database;
  std::string SSPI;  ///< In place of a user name and password.
};

/// The whole LOGIN7 message. Fails when it would be longer than its 16-bit offsets reach.
Result<std::string> MakeLogin(const LoginRecord& record);

Result<> SendLogin(const Context& ctx, TdsBuffer& buffer, const LoginRecord& record);

}  // namespace lumeris::pellow
