/*
 * Reads signed manifests and matches their root URLs with the server's address.
 * `ReadPluginManifest` passes a document through three stages: the signature check yields the
 * signed text, the JSON reader fills a `PluginManifest` by the field names described here, and
 * `CheckFields` refuses gaps. `URLMatch` is separate and works on values of a manifest already
 * read.
 */
#include "pkg/plugins/manager/signature/manifest.h"

#include "base/json/json.h"
#include "base/openpgp/openpgp.h"
#include "base/text/glob.h"
#include "base/text/path.h"
#include "base/url/url.h"

namespace lumeris::plugins::signature {
namespace {

// Stops at the first missing field. Absent and empty look alike here: a "time" of 0 is refused
// just as if it weren't given.
Result<> CheckFields(const PluginManifest& manifest) {
  const auto require = [](std::string_view field, bool present) -> Result<> {
    return present ? Result<>() : errors::Format("valid manifest field %s is required", field);
  };
  TRY(require("plugin", !manifest.Plugin.empty()));
  TRY(require("version", !manifest.Version.empty()));
  TRY(require("keyId", !manifest.KeyID.empty()));
  TRY(require("time", manifest.Time != 0));
  TRY(require("files", !manifest.Files.empty()));
  // Older manifests lack these fields, so they pass here and are left to the caller to judge by
  // `IsV2`.
  if (manifest.IsV2()) {
    TRY(require("signedByOrg", !manifest.SignedByOrg.empty()));
    TRY(require("signedByOrgName", !manifest.SignedByOrgName.empty()));
    if (!manifest.SignatureType.IsValid()) {
      return errors::Format("%s is not a valid signature type", manifest.SignatureType);
    }
  }
  return {};
}

}  // namespace

DESCRIBE(PluginManifest, FIELD(Plugin, .json = "plugin"), FIELD(Version, .json = "version"),
         FIELD(KeyID, .json = "keyId"), FIELD(Time, .json = "time"), FIELD(Files, .json = "files"),
         FIELD(ManifestVersion, .json = "manifestVersion"), FIELD(SignatureType, .json = "signatureType"),
         FIELD(SignedByOrg, .json = "signedByOrg"), FIELD(SignedByOrgName, .json = "signedByOrgName"),
         FIELD(RootURLs, .json = "rootUrls"));

Result<PluginManifest> ReadPluginManifest(std::string_view document, const openpgp::Keyring& keys) {
  // From here on only the text returned by the check is used, never `document`, so anything around
  // the signed part has no effect.
  const std::string text = TRY_OR(keys.Verify(document), error.Is(openpgp::ErrNoMessage)
                                                             ? errors::New("unable to decode manifest")
                                                             : errors::Format("failed to check signature: %w", error));
  PluginManifest manifest;
  TRY_OR(json::Unmarshal(text, manifest), errors::Format("Error parsing manifest JSON: %w", error));
  TRY(CheckFields(manifest));
  return manifest;
}

// Goes through the URLs in order and returns at the first match, so a malformed entry causes an
// error only if none before it matched.
Result<bool> URLMatch(const std::vector<std::string>& rootURLs, std::string_view appURL,
                      const SignatureType& signatureType) {
  const url::URL app = TRY(url::Parse(appURL));
  for (const std::string& rootURL : rootURLs) {
    // Patterns must parse as URLs too, since this comes before the type is considered.
    const url::URL root = TRY(url::Parse(rootURL));
    // The request URI includes the query, and cleaning drops a final slash: "/sub/" equals "/sub".
    if (root.Scheme == app.Scheme && root.Host == app.Host &&
        path::Clean(root.RequestURI()) == path::Clean(app.RequestURI())) {
      return true;
    }
    if (signatureType.String() == "private-glob" && TRY(text::Glob::Compile(rootURL, "/.")).Matches(appURL)) {
      return true;
    }
  }
  return false;
}

}  // namespace lumeris::plugins::signature
