/*
 * Judges a plug-in by the files in its folder and turns them into a `Signature`. `NewCalculator`
 * reads the key ring once and wraps a `ManifestCalculator` in a function. A call lists the folder,
 * reads the manifest, checks who signed it and hands it to `Compare`, which goes from id and
 * version over root URLs to the digests. Files are matched both ways: a listed file must be there
 * unchanged, and a file found must be listed. A status is a verdict on the plug-in, while an error
 * means that no verdict could be reached.
 */
#include "pkg/plugins/manager/signature/calculator.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/openpgp/openpgp.h"
#include "base/os/file.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/plugins/manager/signature/manifest.h"
#include "pkg/setting/cfg.h"

namespace lumeris::plugins::signature {
namespace {

constexpr std::string_view ManifestName = "MANIFEST.txt";
// A text of 9 bytes counts as no manifest at all and gives "unsigned"; from 10 bytes on it has to
// pass the signature check or is invalid.
constexpr size_t ShortestManifest = 10;

/// The files below a plug-in's folder that its manifest has to list.
class FilesToVerify {
 public:
  static Result<std::vector<std::string>> Of(const std::string& directory) {
    // The root is resolved first because link targets are compared with it in resolved form. If
    // the plug-in's folder were itself reached through a link, an unresolved root would make links
    // within the plug-in look as if they led out.
    FilesToVerify files(TRY(os::RealPath(directory)));
    TRY(files.Collect(directory, ""));
    return std::move(files.found);
  }

 private:
  explicit FilesToVerify(std::string root) : root(std::move(root)) {}

  /// `below` is the folder's relative path, with a "/" at its end unless it is empty.
  Result<> Collect(const std::string& folder, const std::string& below) {
    const std::vector<os::FileInfo> entries = TRY(os::ReadDirectory(folder));
    for (const os::FileInfo& entry : entries) {
      const std::string path = path::Join(folder, entry.Name);
      if (entry.IsDirectory()) {
        // The prefix grows with the depth, so "img/" and "logo.svg" become "img/logo.svg", the
        // notation in which manifests name files.
        TRY(Collect(path, text::Concat(below, entry.Name, "/")));
      } else if ((entry.Kind != os::FileInfo::Type::Link || TRY(LeadsToFile(path))) && entry.Name != ManifestName) {
        // Links are resolved before the name is looked at, so one that leads out fails the walk
        // whatever it is called. The name is compared without its folder, which leaves out
        // "img/MANIFEST.txt" as well.
        found.push_back(below + entry.Name);
      }
    }
    return {};
  }

  /// Fails when the link leads out of the plug-in.
  Result<bool> LeadsToFile(const std::string& link) const {
    const std::string target = TRY(os::RealPath(link));
    // The "/" keeps siblings apart: with the root "/p/acme", the target "/p/acme2/x" shares the
    // prefix "/p/acme" but not "/p/acme/".
    if (target != root && !target.starts_with(root + "/")) {
      return errors::Format("file '%s' not inside of plugin directory", target);
    }
    // A link to a folder is neither listed nor entered. Its target lies within the root, so the
    // walk meets those files at their own place, and links can't send it in circles.
    return !TRY(os::Stat(target)).IsDirectory();
  }

  const std::string root;
  std::vector<std::string> found;
};

class ManifestCalculator {
 public:
  ManifestCalculator(const setting::Cfg& cfg, std::optional<openpgp::Keyring> keys) : cfg(cfg), keys(std::move(keys)) {}

  // The order of the checks decides the status. Core plug-ins return before the disk is touched,
  // and the missing key matters only once there is a manifest to check.
  Result<Signature> Calculate(const Plugin& plugin) const {
    if (plugin.IsCorePlugin()) {
      return Signature{.Status = SignatureInternal};
    }
    // Listing comes before the manifest is read, so a link out of the folder is an error even for
    // an unsigned plug-in.
    const Result<std::vector<std::string>> files = FilesToVerify::Of(plugin.PluginDir);
    if (!files) {
      logger.Warn("Could not collect plugin file information in directory", "pluginID", plugin.ID, "dir",
                  plugin.PluginDir);
      return files.Err();
    }
    // A manifest that can't be read is treated like an absent one.
    const std::string document = os::ReadFile(path::Join(plugin.PluginDir, ManifestName)).Or("");
    if (document.size() < ShortestManifest) {
      logger.Debug("Plugin is unsigned", "id", plugin.ID);
      return Signature{.Status = SignatureUnsigned};
    }
    if (!keys) {
      logger.Warn("Plugin signature can't be checked without [plugins] signing_key_file", "id", plugin.ID);
      return Signature{.Status = SignatureInvalid};
    }
    // Wrong signer, broken JSON and missing fields all end as the same status; only the debug log
    // tells them apart.
    Result<PluginManifest> manifest = ReadPluginManifest(document, *keys);
    if (!manifest) {
      logger.Debug("Plugin signature invalid", "id", plugin.ID, "err", manifest.Err());
      return Signature{.Status = SignatureInvalid};
    }
    return Compare(plugin, *manifest, *files);
  }

 private:
  Result<Signature> Compare(const Plugin& plugin, const PluginManifest& manifest,
                            const std::vector<std::string>& files) const {
    if (!manifest.IsV2()) {
      return Signature{.Status = SignatureInvalid};
    }
    if (manifest.Plugin != plugin.ID || manifest.Version != plugin.Info.Version) {
      return Signature{.Status = SignatureModified};
    }
    if (!manifest.RootURLs.empty()) {
      const Result<bool> matches = URLMatch(manifest.RootURLs, cfg.AppURL, manifest.SignatureType);
      // A root URL that can't be parsed is passed on as an error, unlike one that merely differs,
      // which makes the signature invalid.
      if (!matches.Ok()) {
        logger.Warn("Could not verify if root URLs match", "plugin", plugin.ID, "rootUrls", manifest.RootURLs);
        return matches.Err();
      }
      if (!*matches) {
        logger.Warn("Could not find root URL that matches running application URL", "plugin", plugin.ID, "appUrl",
                    cfg.AppURL, "rootUrls", manifest.RootURLs);
        return Signature{.Status = SignatureInvalid};
      }
    }

    // `Files` starts as an empty set rather than absent, since the loop below inserts through it.
    // The failing branches return a fresh `Signature` and so leave it absent.
    Signature valid{.Status = SignatureValid,
                    .Type = manifest.SignatureType,
                    .SigningOrg = manifest.SignedByOrgName,
                    .Files = std::set<std::string, std::less<>>()};
    for (const auto& [name, digest] : manifest.Files) {
      if (!VerifyHash(plugin.ID, path::Join(plugin.PluginDir, name), digest)) {
        return Signature{.Status = SignatureModified};
      }
      // The name is kept exactly as the manifest spells it. "./module.js" opens the right file but
      // doesn't cover the "module.js" found by the walk, which then counts as unlisted.
      valid.Files->insert(name);
    }
    std::vector<std::string> unlisted;
    std::ranges::copy_if(files, std::back_inserter(unlisted),
                         [&](const std::string& file) { return !valid.Files->contains(file); });
    if (!unlisted.empty()) {
      logger.Warn("The following files were not included in the signature", "plugin", plugin.ID, "files", unlisted);
      return Signature{.Status = SignatureModified};
    }
    logger.Debug("Plugin signature valid", "id", plugin.ID);
    return valid;
  }

  /// Whether the file is there and has that digest.
  bool VerifyHash(const std::string& pluginID, const std::string& path, std::string_view digest) const {
    Result<os::File> file = os::File::Open(path);
    if (!file) {
      logger.Warn("Plugin file listed in the manifest was not found", "plugin", pluginID, "path", path);
      return false;
    }
    crypto::Hasher hasher(crypto::Algorithm::Sha256);
    std::vector<char> buffer(256 << 10);
    // The count starts at 1 only to enter the loop, and each block is hashed in the loop's last
    // clause. If reads fill the buffer, a file of 300 KiB gives 262144, 45056 and 0 bytes; the
    // empty block changes nothing and ends the loop. A failed read counts as a mismatch.
    for (size_t count = 1; count > 0; hasher.Update({buffer.data(), count})) {
      count = TRY_OR(file->Read(buffer), false);
    }
    if (crypto::HexEncode(hasher.Sum()) != digest) {
      logger.Warn("Plugin file checksum does not match signature checksum", "plugin", pluginID, "path", path);
      return false;
    }
    return true;
  }

  const setting::Cfg& cfg;
  const std::optional<openpgp::Keyring> keys;
  const log::Logger logger = log::New("plugin.loader");
};

}  // namespace

// Without a configured key file this still succeeds, and plug-ins that carry a manifest then come
// out as invalid.
Result<Calculator> NewCalculator(const setting::Cfg& cfg) {
  std::optional<openpgp::Keyring> keys;
  if (!cfg.PluginSigningKeyFile.empty()) {
    const auto refuse = [&](const Error& error) {
      return errors::Format("[plugins] signing_key_file: failed to parse public key: %w", error);
    };
    // Reading the file and parsing the key share one message prefix; the cause stays wrapped, so
    // callers can still test for it.
    keys = TRY_OR(openpgp::Keyring::Read(TRY_OR(os::ReadFile(cfg.PluginSigningKeyFile), refuse(error))), refuse(error));
  }
  auto calculator = std::make_shared<const ManifestCalculator>(cfg, std::move(keys));
  // `std::function` needs a target that can be copied, so the copies share one calculator and its
  // key ring through the pointer.
  return Calculator([calculator](const Plugin& plugin) { return calculator->Calculate(plugin); });
}

}  // namespace lumeris::plugins::signature
