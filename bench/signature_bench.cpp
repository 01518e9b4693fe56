// Checking the signature of a plug-in of 200 MiB, beside `openssl dgst -sha256` over its files. It should take at most
// 1.3 times as long, in constant memory.

#include <sys/resource.h>

#include <cstdio>

#include "base/tasks/clock.h"
#include "base/testkit/process.h"
#include "bench/lib/timing.h"
#include "pkg/infra/log/output.h"
#include "pkg/plugins/manager/signature/calculator.h"
#include "pkg/plugins/testkit/back_end.h"
#include "pkg/plugins/testkit/signing.h"
#include "pkg/setting/cfg.h"

namespace lumeris::plugins::signature {
namespace {

// Writes 50 files of 4 MiB each into a temporary folder and signs them as one plug-in. The
// settings then name the signer's public key file, and the calculator is made from those settings.
// In each round openssl and the calculator go over the same files in turn, and the best times of
// the two give the ratio.
constexpr int Files = 50;
constexpr size_t FileSize = size_t{4} << 20;
constexpr int Rounds = 10;

// On Linux `ru_maxrss` is in KiB and is a high-water mark that does not fall. A difference of two
// readings therefore shows only how far the peak rose in between. RUSAGE_SELF leaves out the
// openssl processes.
int64_t PeakKiB() {
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  return usage.ru_maxrss;
}

void Run() {
  log::SetOutputs({});
  const openpgp::testkit::Signer signer;
  const lumeris::testkit::TempFolder folder;
  lumeris::testkit::Command digest{.Arguments = {"openssl", "dgst", "-sha256"}};
  for (int number = 0; number < Files; ++number) {
    // The path that is written also becomes an argument of openssl, so both sides cover the same
    // files. The letters repeat after 26: files 0 and 26 are both filled with 'a'.
    digest.Arguments.push_back(
        folder.Write("plugin/" + std::to_string(number), std::string(FileSize, static_cast<char>('a' + number % 26))));
  }
  const auto plugin = plugins::testkit::NewPlugin("acme", TypePanel);
  plugin->PluginDir = folder / "plugin";
  plugin->Class = ClassExternal;
  plugin->Info.Version = "1";
  plugins::testkit::Sign(signer, plugin->PluginDir, plugins::testkit::ManifestOf(plugin->PluginDir, "acme", "1"));
  setting::Cfg cfg;
  cfg.PluginSigningKeyFile = folder.Write("key.asc", signer.PublicKey());
  const Calculator calculate = MUST(NewCalculator(cfg));

  Timing ours, theirs;
  // Read after the files are written and signed, so that the memory for this set-up is not counted
  // as growth.
  const int64_t before = PeakKiB();
  for (int round = 0; round < Rounds; ++round) {
    theirs.Run([&] { lumeris::testkit::Run(digest); });
    ours.Run([&] {
      if (MUST(calculate(*plugin)).Status != SignatureValid) {
        errors::Fail("the signature is not valid");
      }
    });
  }
  std::printf("Signature of 200 MiB: %.0f ms, openssl %.0f ms, ratio %.2f (at most 1.3), %lld KiB more memory\n",
              ours.Best, theirs.Best, ours.Best / theirs.Best, static_cast<long long>(PeakKiB() - before));
}

}  // namespace
}  // namespace lumeris::plugins::signature

int main() {
  lumeris::plugins::signature::Run();
}
