/*
 * Runs a Python script as a process of its own and returns its answer. Arguments and answer travel
 * as hex, so that arbitrary bytes survive the command line. The script's path is relative, so the
 * working directory must be the one that holds pkg.
 */
#include "pkg/services/secrets/testkit/peer.h"

#include "base/crypto/encoding.h"
#include "base/testkit/process.h"

namespace lumeris::secrets::testkit {

std::string AskPeer(std::string_view command, std::initializer_list<std::string_view> arguments) {
  lumeris::testkit::Command peer{
      .Arguments = {"/usr/bin/python3", "-B", "pkg/services/secrets/testkit/testdata/peer.py", std::string(command)}};
  for (const std::string_view argument : arguments) {
    peer.Arguments.push_back(crypto::HexEncode(argument));
  }
  const lumeris::testkit::Outcome outcome = lumeris::testkit::Run(peer);
  if (outcome.Status != 0) {
    errors::Fail("the peer failed: %s", outcome.Output);
  }
  return MUST(crypto::HexDecode(outcome.Output));
}

}  // namespace lumeris::secrets::testkit
