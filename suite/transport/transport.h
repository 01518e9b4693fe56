#pragma once

#include <string>
#include <string_view>

#include "base/http/round_tripper.h"
#include "base/net/tls_config.h"
#include "suite/linelog/line_writer.h"

/// How the programs of the suite reach other servers, and whose certificates they trust.
namespace lumeris::transport {

/// The name under which a program reaches servers on its own machine, compared exactly.
inline constexpr std::string_view LocalHost = "localhost";

/// The variables that `InitTransport` reads, in its order.
inline constexpr std::string_view SkipVerificationKey = "QZT_QJ_SKIP_CA_CERT_VERIFICATION";
inline constexpr std::string_view CertificateFolderKey = "QZT_QJ_CA_CERT_DIR";

/// How a program words the failures of `InitTransport`. "%s" is the folder, or the path of the file.
struct Messages {
  std::string_view UnreadableFolder;
  std::string_view UnreadableFile;
  std::string_view NoCertificate;
};

inline constexpr Messages ServiceMessages{
    .UnreadableFolder = "Failed to read cert files in %s.",
    .UnreadableFile = "Failed to read cert file %s.",
    .NoCertificate = "certificate verification is enable but no certificate is loaded",
};

inline constexpr Messages ToolMessages{
    .UnreadableFolder = "TZRM61052-E Failed to read certificate files in %s.",
    .UnreadableFile = "TZRM61054-E Failed to read certtificate file %s.",
    .NoCertificate = "TZRM61053-E Verification is enabled but no certificate is registered.",
};

/// The transports that a process shares. Each has a pool of connections of its own; one that is not used costs nothing.
struct Transports {
  http::Sender DefaultTransport;
  /// Verifies no certificate, so it is only for servers on this machine.
  http::Sender LocalAccessTransport;
  /// The TLS settings of `DefaultTransport`, for clients that need another transport.
  net::TLSConfig TLS;

  /// `LocalAccessTransport` for "localhost", and `DefaultTransport` for any other host, which has no port here.
  const http::Sender& For(std::string_view host) const {
    return host == LocalHost ? LocalAccessTransport : DefaultTransport;
  }
};

/// Makes new transports that trust the certificates in the folder of QZT_QJ_CA_CERT_DIR and no others, or anybody when
/// QZT_QJ_SKIP_CA_CERT_VERIFICATION is exactly "true". Fails when a certificate file can't be read, or there is nobody
/// to trust.
///
/// `report` hears of each file, and of the first variable that is missing. The latter is a warning, which a log without
/// warnings shows as information.
Result<Transports> InitTransport(const linelog::Report& report, const Messages& messages = ServiceMessages);

}  // namespace lumeris::transport
