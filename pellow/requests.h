#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "pellow/buffer.h"

namespace lumeris::pellow {

/// B_VARCHAR, for up to 255 UTF-16 units, and US_VARCHAR, for up to 65,535. A longer text adds nothing and fails.
Result<> AppendBVarChar(std::string& out, std::string_view text);
Result<> AppendUsVarChar(std::string& out, std::string_view text);

/// One of the headers with which every request after the login begins.
struct HeaderStruct {
  enum Type : uint16_t { QueryNotification = 1, TransactionDescriptor = 2 };

  uint16_t HdrType = 0;
  std::string Data;
};

/// The ALL_HEADERS block.
void AppendAllHeaders(std::string& out, std::span<const HeaderStruct> headers);

/// Subscribes to changes of what a statement reads.
struct QueryNotifHdr {
  std::string NotifyId;
  std::string SsbDeployment;
  uint32_t NotifyTimeout = 0;

  /// The data of the header. Fails when a text is longer than 32,767 UTF-16 units.
  Result<std::string> Pack() const;
};

Result<> SendSqlBatch72(const Context& ctx, TdsBuffer& buffer, std::string_view text,
                        std::span<const HeaderStruct> headers, bool reset);

/// Asks the server to stop what it is doing.
Result<> SendAttention(const Context& ctx, TdsBuffer& buffer);

}  // namespace lumeris::pellow
