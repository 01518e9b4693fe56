#include <cstdint>

#include "base/net/pem.h"
#include "base/net/tls_config.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  for (const lumeris::net::PEMBlock& block : lumeris::net::SplitPEM({reinterpret_cast<const char*>(data), size})) {
    lumeris::net::CertPool().AppendCertsFromPEM(block.Text);
  }
  return 0;
}
