#include <cstddef>
#include <cstdint>

#include "pellow/dial.h"
#include "pellow/ntlm.h"
#include "pellow/prelogin.h"

// What servers say before anybody is logged in.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris::pellow;
  const std::string_view answer(reinterpret_cast<const char*>(data), size);
  ParsePrelogin(answer).Ignore();
  ParseInstances(answer);
  static const auto auth = NTLMAuth::GetAuth("DOMAIN\\ann", "secret", "workstation");
  auth->NextBytes(answer).Ignore();
  return 0;
}
