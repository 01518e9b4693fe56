/*
 * Feeds arbitrary bytes to the parser of token answers, as JSON and as plain text, and fails when
 * an accepted token is unusable or when an error still shows the secret.
 */
#include <cstdint>

#include "base/oauth2/endpoint.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const std::string_view body(reinterpret_cast<const char*>(data), size);
  const std::string secrets[] = {"s3cr3t", ""};
  for (const std::string_view type : {"application/json", "text/plain"}) {
    const Result<oauth2::Token> token =
        oauth2::ParseTokenAnswer({200, type, body}, Time::FromUnix(1700000000), secrets);
    if (token ? token->AccessToken.empty() || token->Expiry.Year() > 9999 : token.Err().Text().contains(secrets[0])) {
      errors::Fail("an unusable token, or an error that shows a secret");
    }
  }
  return 0;
}
