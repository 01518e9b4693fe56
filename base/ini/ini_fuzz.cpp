/*
 * Parses arbitrary bytes as a document and, when that succeeds, puts each key through reads that
 * must cope with any value.
 */
#include "base/ini/ini.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const auto document = lumeris::ini::Document::Parse({reinterpret_cast<const char*>(data), size});
  if (!document) {
    return 0;
  }
  for (const auto& section : document->Sections()) {
    for (const auto& key : section.Keys()) {
      key.Bool();
      key.MustInt();
      key.MustDuration({});
    }
  }
  return 0;
}
