#include "pkg/services/ngalert/api/testing/instant_query.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::ngalert::api::InstantQueryResults({reinterpret_cast<const char*>(data), size}).Ignore();
  return 0;
}
