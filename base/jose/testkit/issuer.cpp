/*
 * Leaves key generation and signing to runs of the program `jose`, which share the key through a
 * file in a temporary folder.
 */
#include "base/jose/testkit/issuer.h"

#include "base/errors/error.h"
#include "base/testkit/process.h"

namespace lumeris::jose::testkit {
namespace {

std::string OutputOf(const lumeris::testkit::Command& command) {
  const lumeris::testkit::Outcome outcome = lumeris::testkit::Run(command);
  if (outcome.Status != 0) {
    errors::Fail("jose failed: %s", outcome.Output);
  }
  return outcome.Output;
}

}  // namespace

// Each member is built from those declared before it, so their order in the class matters:
// `header` describes the key, and `publicKey` is drawn from `keyFile`.
Issuer::Issuer(std::string_view keyID)
    : header(keyID.empty() ? R"({"alg":"ES256"})" : text::Format(R"({"alg":"ES256","kid":%q})", keyID)),
      keyFile(folder.Write("key", OutputOf({.Arguments = {"jose", "jwk", "gen", "-i", header}}))),
      publicKey(OutputOf({.Arguments = {"jose", "jwk", "pub", "-i", keyFile}})) {}

std::string Issuer::Sign(std::string_view claims) const {
  return OutputOf(
      {.Arguments = {"jose", "jws", "sig", "-c", "-I", "-", "-k", keyFile, "-s", R"({"protected":)" + header + "}"},
       .Input = std::string(claims)});
}

}  // namespace lumeris::jose::testkit
