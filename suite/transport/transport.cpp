/*
 * Turns two environment variables into the transports of a process. InitTransport decides whether
 * certificates are verified; if so, LoadFolder hands one pool to LoadCertificates for each name in
 * the folder, and the filled pool becomes the RootCAs. An unreadable file ends the loading, while
 * a certificate that can't be parsed is reported and left out.
 */
#include "suite/transport/transport.h"

#include "base/http/transport.h"
#include "base/net/pem.h"
#include "base/os/environment.h"
#include "base/os/file.h"
#include "base/text/path.h"
#include "base/text/strings.h"

namespace lumeris::transport {
namespace {

using linelog::Level;

Error Failure(std::string_view message, const std::string& path, const Error& cause) {
  return errors::New(text::Format(message, path), cause);
}

/// Adds the certificates of one file to the pool, and returns how many there were.
Result<int> LoadCertificates(const std::string& path, net::CertPool& pool, const linelog::Report& report,
                             const Messages& messages) {
  const std::string content = TRY_OR(os::ReadFile(path), Failure(messages.UnreadableFile, path, error));
  const std::string_view name = path::Base(path);
  int count = 0;
  for (const net::PEMBlock& block : net::SplitPEM(content)) {
    // Passes over private keys, so a file with a key and its certificate counts as 1.
    if (block.Type != "CERTIFICATE" || block.HasHeaders) {
      continue;
    }
    if (pool.AppendCertsFromPEM(block.Text)) {
      ++count;
    } else {
      report(Level::Error, text::Format("Failed to parse cert file %s.", name));
    }
  }
  report(Level::Info, text::Format("Loaded %d certificates from file %s", count, name));
  return count;
}

// A folder that is missing or is no directory leaves the total at 0 and fails with NoCertificate;
// UnreadableFolder is for a directory whose names can't be read.
Result<net::CertPool> LoadFolder(const std::string& folder, const linelog::Report& report, const Messages& messages) {
  net::CertPool pool;
  int total = 0;
  const Result<os::FileInfo> info = os::Stat(folder);
  if (info && info->IsDirectory()) {
    for (const std::string& name : TRY_OR(os::ReadNames(folder), Failure(messages.UnreadableFolder, folder, error))) {
      const int count = TRY(LoadCertificates(path::Join(folder, name), pool, report, messages));
      if (count > 0) {
        report(Level::Info, text::Format("Added %s to Root CAs.", name));
      }
      total += count;
    }
  }
  if (total == 0) {
    return errors::New(std::string(messages.NoCertificate));
  }
  return pool;
}

}  // namespace

Result<Transports> InitTransport(const linelog::Report& report, const Messages& messages) {
  // A variable that is set to nothing counts as set and gets no warning.
  for (const std::string_view key : {SkipVerificationKey, CertificateFolderKey}) {
    if (!os::LookupEnv(key)) {
      report(Level::Warn, text::Format("Environment variable: %s is not set.", key));
      break;
    }
  }
  net::TLSConfig tls{.InsecureSkipVerify = os::GetEnv(SkipVerificationKey) == "true"};
  // When verification is skipped the folder isn't looked at, so a missing one is no failure.
  if (!tls.InsecureSkipVerify) {
    tls.RootCAs = TRY(LoadFolder(os::GetEnv(CertificateFolderKey), report, messages));
  }
  // `tls` goes into both DefaultTransport and the TLS field, so that other clients can trust the
  // same certificates. Neither variable changes LocalAccessTransport.
  return Transports{.DefaultTransport = http::NewTransport({.TLS = tls}),
                    .LocalAccessTransport = http::NewTransport({.TLS = {.InsecureSkipVerify = true}}),
                    .TLS = tls};
}

}  // namespace lumeris::transport
