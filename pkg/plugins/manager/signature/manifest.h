#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/plugins/models.h"

namespace lumeris::openpgp {
class Keyring;
}

namespace lumeris::plugins::signature {

/// The signed text of a MANIFEST.txt.
struct PluginManifest {
  std::string Plugin;
  std::string Version;
  std::string KeyID;
  int64_t Time = 0;
  std::map<std::string, std::string> Files;  ///< SHA-256 digests by path, in lower-case hexadecimal digits.

  // Since version 2 of the format.
  std::string ManifestVersion;
  plugins::SignatureType SignatureType;
  std::string SignedByOrg;
  std::string SignedByOrgName;
  std::vector<std::string> RootURLs;  ///< The servers that may use the plug-in; empty: all.

  bool IsV2() const { return ManifestVersion.starts_with("2."); }
};
RECORD(PluginManifest);

/// Only what one of the keys has signed is read.
Result<PluginManifest> ReadPluginManifest(std::string_view document, const openpgp::Keyring& keys);

/// Whether one of the root URLs is the server's address. For the type "private-glob" they may be patterns.
Result<bool> URLMatch(const std::vector<std::string>& rootURLs, std::string_view appURL,
                      const SignatureType& signatureType);

}  // namespace lumeris::plugins::signature
