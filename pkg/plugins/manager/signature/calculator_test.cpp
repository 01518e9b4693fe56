/*
 * Runs the calculator on real folders with manifests signed during the test, and checks `URLMatch`
 * on its own. `Installed` lays out a small plug-in, and `SignatureTest` supplies a signer and a
 * configuration that trusts its key. The main table takes a good manifest, applies one change to
 * the plug-in or the manifest, then signs and calculates. Other tests cover foreign or altered
 * manifests, links that lead out, and unreadable keys.
 */
#include "pkg/plugins/manager/signature/calculator.h"

#include <filesystem>

#include "base/testkit/expect.h"
#include "base/text/unicode.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/plugins/manager/signature/manifest.h"
#include "pkg/plugins/testkit/back_end.h"
#include "pkg/plugins/testkit/signing.h"
#include "pkg/setting/cfg.h"

namespace lumeris::plugins::signature {
namespace {

using openpgp::testkit::Signer;
using plugins::testkit::Manifest;

/// A plug-in "acme" of version 1.2, in a folder of its own.
struct Installed {
  Installed() {
    files.Write("acme/plugin.json", "{}");
    files.Write("acme/module.js", "run()");
    files.Write("acme/img/logo.svg", "<svg/>");
    // This file lies next to the plug-in's folder, as the target for a link that leads out.
    files.Write("beside", "");
    plugin->PluginDir = folder;
    plugin->Class = ClassExternal;
    plugin->Info.Version = "1.2";
  }

  const lumeris::testkit::TempFolder files;
  // It is built from `files`, so it has to be declared after it.
  const std::string folder = files / "acme";
  const std::shared_ptr<Plugin> plugin = plugins::testkit::NewPlugin("acme", TypePanel);
};

class SignatureTest : public testing::Test {
 protected:
  SignatureTest() {
    cfg.AppURL = "https://console.example.org:3000/sub/";
    // Only the public half is written to disk; the tests sign with the `signer` member itself.
    cfg.PluginSigningKeyFile = keys.Write("key.asc", signer.PublicKey());
  }

  const Signer signer;
  const lumeris::testkit::TempFolder keys;
  setting::Cfg cfg;
};

TEST_F(SignatureTest, ComparesThePluginWithItsManifest) {
  using Change = std::function<void(const Installed&, Manifest&)>;
  // Values are raw JSON, hence the inner quotes in the table. The bare x given for "time" makes
  // the whole text unparsable.
  const auto set = [](const char* name, const char* value) -> Change {
    return [=](const Installed&, Manifest& manifest) { manifest[name] = value; };
  };
  // Writes "new" after the digests were taken, so "module.js" no longer fits its digest and
  // "img/more.svg" isn't listed.
  const auto write = [](const char* name) -> Change {
    return [=](const Installed& it, Manifest&) { it.files.Write(std::string("acme/") + name, "new"); };
  };
  // Edits the JSON text of the file list, so it can change a path or a digest while the files on
  // disk stay as they are.
  const auto inFiles = [](const std::string& from, const std::string& to) -> Change {
    return [=](const Installed&, Manifest& manifest) {
      manifest["files"] = text::ReplaceAll(manifest["files"], from, to);
    };
  };
  // A relative target is resolved from the link's own folder: "img" leads to "acme/img".
  const auto link = [](const char* target) -> Change {
    return [=](const Installed& it, Manifest&) { std::filesystem::create_symlink(target, it.folder + "/link"); };
  };
  const std::string moduleDigest = crypto::Sha256Hex("run()");
  // Each row is one change and its status. Faults in the manifest's form or server give "invalid",
  // while a difference in id, version or files gives "modified".
  const std::tuple<const char*, Change, SignatureStatus> cases[] = {
      {"nothing", [](const Installed&, Manifest&) {}, SignatureValid},
      {"an inner manifest", write("img/MANIFEST.txt"), SignatureValid},
      {"a link to a folder", link("img"), SignatureValid},
      {"version 1 of the format", set("manifestVersion", R"("1.0")"), SignatureInvalid},
      {"a short version of the format", set("manifestVersion", R"("2")"), SignatureInvalid},
      {"no key id", set("keyId", R"("")"), SignatureInvalid},
      {"no time", set("time", "0"), SignatureInvalid},
      {"no files", set("files", "{}"), SignatureInvalid},
      {"no name of who signed", set("signedByOrgName", R"("")"), SignatureInvalid},
      {"an unknown type", set("signatureType", R"("Private")"), SignatureInvalid},
      {"no JSON", set("time", "x"), SignatureInvalid},
      {"another server", set("rootUrls", R"(["https://console.example.org/sub"])"), SignatureInvalid},
      {"this server", set("rootUrls", R"(["http://x","HTTPS://console.example.org:3000/sub"])"), SignatureValid},
      {"another id", set("plugin", R"("Acme")"), SignatureModified},
      {"another version", set("version", R"("1.2.0")"), SignatureModified},
      {"a new file", write("img/more.svg"), SignatureModified},
      {"a changed file", write("module.js"), SignatureModified},
      {"a link to a file", link("module.js"), SignatureModified},
      {"a missing file", inFiles("module.js", "other.js"), SignatureModified},
      {"another notation of a path", inFiles("module.js", "./module.js"), SignatureModified},
      {"capitals in a digest", inFiles(moduleDigest, text::ToUpper(moduleDigest)), SignatureModified},
  };
  const Calculator calculate = MUST(NewCalculator(cfg));
  for (const auto& [name, change, status] : cases) {
    // Each case gets a new folder, so no change leaks into the next one.
    const Installed it;
    Manifest manifest = plugins::testkit::ManifestOf(it.folder, "acme", "1.2");
    // The change has to come between these two steps: later than the digests, so that changed
    // files differ from them, and before signing, so that the signature itself holds and only the
    // comparison can fail.
    change(it, manifest);
    plugins::testkit::Sign(signer, it.folder, manifest);
    const Signature signature = MUST(calculate(*it.plugin));
    EXPECT_EQ(signature.Status, status) << name;
    if (status == SignatureValid) {
      EXPECT_EQ(signature.Type.String(), "private");
      EXPECT_EQ(signature.SigningOrg, "Acme Ltd");
      // The set is the same for all valid rows, which shows that an inner manifest and a link to a
      // folder are not reported as files.
      EXPECT_EQ(signature.Files, (std::set<std::string, std::less<>>{"plugin.json", "module.js", "img/logo.svg"}));
    } else {
      EXPECT_EQ(signature.Files, std::nullopt);
    }
  }
}

TEST_F(SignatureTest, AcceptsNobodyElsesManifest) {
  const Calculator calculate = MUST(NewCalculator(cfg));
  const Installed it;
  const auto statusWith = [&](const std::string& manifest) {
    it.files.Write("acme/MANIFEST.txt", manifest);
    return MUST(calculate(*it.plugin)).Status;
  };
  // No manifest has been written yet. The next two lines probe the length limit with 9 and 10
  // characters.
  EXPECT_EQ(MUST(calculate(*it.plugin)).Status, SignatureUnsigned);
  EXPECT_EQ(statusWith("123456789"), SignatureUnsigned);
  EXPECT_EQ(statusWith("1234567890"), SignatureInvalid);

  const Manifest manifest = plugins::testkit::ManifestOf(it.folder, "acme", "1.2");
  // A new `Signer` has a key of its own, so the same manifest is refused until the trusted signer
  // signs it.
  plugins::testkit::Sign(Signer(), it.folder, manifest);
  EXPECT_EQ(MUST(calculate(*it.plugin)).Status, SignatureInvalid);
  plugins::testkit::Sign(signer, it.folder, manifest);
  EXPECT_EQ(MUST(calculate(*it.plugin)).Status, SignatureValid);
  const std::string good = MUST(os::ReadFile(it.folder + "/MANIFEST.txt"));
  // The name is altered after signing. The text is still well formed, so only the signature check
  // can notice.
  EXPECT_EQ(statusWith(text::ReplaceAll(good, "Acme Ltd", "Acme Inc")), SignatureInvalid);

  // Without a key nobody can vouch for anything.
  it.files.Write("acme/MANIFEST.txt", good);
  const lumeris::testkit::LogCapture log;
  EXPECT_EQ(MUST(MUST(NewCalculator(setting::Cfg()))(*it.plugin)).Status, SignatureInvalid);
  EXPECT_EQ(log.Find("Plugin signature can't be checked without [plugins] signing_key_file").size(), 1);

  // The good manifest is still in place, but the class is looked at first.
  it.plugin->Class = ClassCore;
  EXPECT_EQ(MUST(calculate(*it.plugin)).Status, SignatureInternal);
}

TEST_F(SignatureTest, FailsForWhatLiesOutsideAndWithoutAReadableKey) {
  const Installed it;
  // From "acme/link" this leads to "beside", outside of the plug-in. There is no manifest here, so
  // the error comes from listing the files.
  std::filesystem::create_symlink("../beside", it.folder + "/link");
  EXPECT_FAILS(MUST(NewCalculator(cfg))(*it.plugin), testing::HasSubstr("not inside of plugin directory"));

  // The calculator reads the key when it is made, so these failures appear without any plug-in.
  // The wrapped cause lets the first be recognized as a missing file.
  cfg.PluginSigningKeyFile = keys / "missing";
  EXPECT_FAILS(NewCalculator(cfg), os::ErrNotExist);
  cfg.PluginSigningKeyFile = keys.Write("junk.asc", "junk");
  EXPECT_FAILS(NewCalculator(cfg), testing::StartsWith("[plugins] signing_key_file: failed to parse public key: "));
}

TEST(SignatureManifest, RootURLsAreTheServersAddressOrPatternsOfIt) {
  // Paths are cleaned, so "//x/y/.." equals "/x/". The host's case, an explicit port 443 and a
  // query each prevent a match. Patterns count only for "private-glob", where "*" covers one
  // label, as in "b.a.org", and "**" also covers "c.b".
  const std::tuple<const char*, const char*, const char*, bool> cases[] = {
      {"https://a.org/", "https://a.org", "private", true},
      {"https://a.org/x/", "HTTPS://a.org//x/y/..", "private", true},
      {"https://a.org/", "https://A.org/", "private", false},
      {"https://a.org/", "https://a.org:443/", "private", false},
      {"https://a.org/", "https://a.org/?q", "private", false},
      {"https://b.a.org/", "https://*.a.org/", "private", false},
      {"https://b.a.org/", "https://*.a.org/", "private-glob", true},
      {"https://c.b.a.org/", "https://*.a.org/", "private-glob", false},
      {"https://c.b.a.org/x/", "https://**.a.org/{x,y}/", "private-glob", true},
  };
  for (const auto& [app, root, type, matches] : cases) {
    // The address comes second in the list, so a mismatch in the first entry must not end the
    // search.
    EXPECT_EQ(MUST(URLMatch({"http://other", root}, app, SignatureType(type))), matches) << app << " " << root;
  }
  // An address that can't be parsed is an error, not just a mismatch.
  EXPECT_FALSE(URLMatch({"https://a b/%"}, "https://a.org", SignatureType("private")).Ok());
}

}  // namespace
}  // namespace lumeris::plugins::signature
