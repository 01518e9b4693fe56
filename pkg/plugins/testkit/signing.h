#pragma once

#include <filesystem>
#include <map>
#include <string>

#include "base/crypto/hash.h"
#include "base/json/json.h"
#include "base/openpgp/testkit/signer.h"
#include "base/os/file.h"
#include "base/text/strings.h"
#include "base/zip/testkit/write.h"

namespace lumeris::plugins::testkit {

/// The members of a manifest, each as its JSON text.
using Manifest = std::map<std::string, std::string>;

/// The manifest that fits the files in a plug-in's folder.
inline Manifest ManifestOf(const std::string& folder, const std::string& id, const std::string& version) {
  std::map<std::string, std::string> files;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    if (entry.is_regular_file() && !entry.is_symlink() && entry.path().filename() != "MANIFEST.txt") {
      files[entry.path().lexically_relative(folder)] = crypto::Sha256Hex(MUST(os::ReadFile(entry.path().native())));
    }
  }
  return {{"manifestVersion", R"("2.0.0")"},
          {"signatureType", R"("private")"},
          {"signedByOrg", R"("acme")"},
          {"signedByOrgName", R"("Acme Ltd")"},
          {"plugin", text::Format("%q", id)},
          {"version", text::Format("%q", version)},
          {"keyId", R"("1")"},
          {"time", "1"},
          {"files", MUST(json::Marshal(files))}};
}

/// Writes the signed manifest into the plug-in's folder.
inline void Sign(const openpgp::testkit::Signer& signer, const std::string& folder, const Manifest& manifest) {
  std::string text;
  for (const auto& [name, value] : manifest) {
    text += text::Format("%s%q: %s", text.empty() ? "{\n" : ",\n", name, value);
  }
  MUST(os::WriteFile(folder + "/MANIFEST.txt", signer.ClearSign(text + "\n}\n")));
}

/// The files of a folder as members of an archive.
inline std::vector<zip::testkit::Entry> Packed(const std::string& folder) {
  std::vector<zip::testkit::Entry> entries;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    if (entry.is_regular_file()) {
      entries.push_back({.Name = "top/" + entry.path().lexically_relative(folder).native(),
                         .Content = MUST(os::ReadFile(entry.path().native()))});
    }
  }
  return entries;
}

}  // namespace lumeris::plugins::testkit
