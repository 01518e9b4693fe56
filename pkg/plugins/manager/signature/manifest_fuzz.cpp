/*
 * Feeds arbitrary bytes to the manifest reader in two ways. As a signed document, an input may be
 * accepted only if it names the one plug-in ever signed for. As plain JSON, it skips the signature
 * and reaches the field reader and `URLMatch`.
 */
#include <cstdint>

#include "base/json/json.h"
#include "base/openpgp/openpgp.h"
#include "pkg/plugins/manager/signature/manifest.h"

namespace lumeris::plugins::signature {
namespace {

/// Its private half is gone: nobody will ever sign another text than that of the seeds.
constexpr std::string_view PublicKey = R"(-----BEGIN PGP PUBLIC KEY BLOCK-----

mJMEXgvhABMFK4EEACMEIwQBa01y8wIYGoAFMgR5aqshImRx3FrDr4jgLul8U7Ke
CPijNKvl+YAC9aoFcWD5B01yZoJS4WjS8HE307WAQEs4HE8Al0hV+Us7kgxZKKFp
OAqEBlBDYgVyMKzg4Ta4/jPb3vmNjDg5twOZF/wn5g6RGKGQezl9uHFI+Frxuh72
aAhINmG0BkZ1enplcojSBBMTCgA4FiEEM5lb6hUDgEGDCW+nVhROY1ARv8IFAl4L
4QACGyMFCwkIBwIGFQoJCAsCBBYCAwECHgECF4AACgkQVhROY1ARv8JOAAIHb/A3
ATAGLTiFbCH9OPMOxv5oDbQ1z80UPip+S4Pe5gMOpcWHBuXVs/UITbLeWLT1ATQF
ZSBLv5WXRC/FySy12KgCB38JHMtNv82yMyJaVhe9qzeocsvAcltFifGTYdQc4icr
h6qvoUYYDCFDGdHwQzqsRzXQU7WkPV0qCXKko4UYoFyw
=JARN
-----END PGP PUBLIC KEY BLOCK-----
)";

// A manifest that passes the check with any other id means that unsigned text got through.
constexpr std::string_view OnlySignedPlugin = "p";

}  // namespace
}  // namespace lumeris::plugins::signature

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  using namespace lumeris::plugins::signature;
  // Being static, the key ring is parsed on the first input only and reused for the rest.
  static const openpgp::Keyring keys = MUST(openpgp::Keyring::Read(PublicKey));
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  if (const Result<PluginManifest> manifest = ReadPluginManifest(input, keys);
      manifest && manifest->Plugin != OnlySignedPlugin) {
    errors::Fail("accepted what nobody has signed");
  }
  // Random bytes hardly ever carry a good signature, so without this second way the code behind
  // the check would seldom run.
  if (const Result<PluginManifest> manifest = json::Unmarshal<PluginManifest>(input)) {
    // Errors are expected for odd URLs and patterns; what counts is that the call returns.
    URLMatch(manifest->RootURLs, "https://b.a.org/", manifest->SignatureType).Ignore();
  }
  return 0;
}
