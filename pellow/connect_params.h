#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/time/duration.h"

namespace lumeris::pellow {

struct ConnectParams {
  uint64_t LogFlags = 0;
  uint16_t Port = 0;  ///< 0 is the port of the instance, or 1433.
  std::string Host;
  std::string Instance;
  std::string Database;
  std::string User;
  std::string Password;
  Duration DialTimeout = std::chrono::seconds(15);  ///< 0 is no limit, here and below.
  Duration ConnTimeout{};                           ///< For each read and write.
  Duration KeepAlive = std::chrono::seconds(30);
  bool Encrypt = false;
  bool DisableEncryption = false;
  bool TrustServerCertificate = false;
  std::string Certificate;  ///< The path of a PEM file with the certificates to trust.
  std::string HostInCertificate;
  bool HostInCertificateProvided = false;
  std::string Workstation;
  std::string AppName = "pellow";
  uint8_t TypeFlags = 0;
  std::string FailOverPartner;
  uint16_t FailOverPort = 0;
  uint16_t PacketSize = 4096;
};

/// Reads a connection string in one of its three forms: "key=value;...", "odbc:key={value};..." and
/// "sqlserver://user:password@host:port/instance?key=value". Its errors never repeat the string.
Result<ConnectParams> ParseConnectParams(std::string_view text);

}  // namespace lumeris::pellow
