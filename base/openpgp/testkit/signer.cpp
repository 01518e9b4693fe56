/*
 * Drives gpg in a temporary home folder. The constructor generates a key there without a
 * passphrase, and the other methods run their commands on the same folder through Run, which
 * throws when gpg fails.
 */
#include "base/openpgp/testkit/signer.h"

#include "base/errors/error.h"
#include "base/os/file.h"
#include "base/testkit/process.h"

namespace lumeris::openpgp::testkit {

Signer::Signer() {
  // gpg warns about a home folder that others can enter.
  MUST(os::ChangePermissions(home.Path(), 0700));
  // Long ago, so that it can sign in the past too.
  Run({"--faked-system-time", "20200101T000000", "--gen-key"}, R"(
%no-protection
Key-Type: ECDSA
Key-Curve: nistp521
Subkey-Type: ECDH
Subkey-Curve: nistp521
Name-Real: Tester
Expire-Date: 0
)");
}

Signer::~Signer() {
  // gpg leaves an agent running in the background for this folder. It has to end before the
  // folder, a member, is destroyed after this body.
  lumeris::testkit::Run({.Arguments = {"gpgconf", "--homedir", home.Path(), "--kill", "all"}});
}

std::string Signer::PublicKey() const {
  return Run({"--armor", "--export"});
}

std::string Signer::ClearSign(const std::string& text, const std::vector<std::string>& options) const {
  std::vector<std::string> arguments = options;
  // gpg expects its options before the command.
  arguments.emplace_back("--clearsign");
  return Run(arguments, text);
}

std::string Signer::Run(const std::vector<std::string>& arguments, const std::string& input) const {
  // With "--batch" gpg asks no questions, and key generation reads its parameters from the input.
  lumeris::testkit::Command command{.Arguments = {"gpg", "--homedir", home.Path(), "--batch", "--quiet"},
                                    .Input = input};
  command.Arguments.insert(command.Arguments.end(), arguments.begin(), arguments.end());
  lumeris::testkit::Outcome outcome = lumeris::testkit::Run(command);
  if (outcome.Status != 0) {
    errors::Fail("gpg: %s", outcome.Output);
  }
  return std::move(outcome.Output);
}

}  // namespace lumeris::openpgp::testkit
