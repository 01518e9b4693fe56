/*
 * Decodes arbitrary bytes into a Sample. Whatever is accepted must also survive being encoded and
 * decoded again; the two samples are not compared with each other.
 */
#include <cstdint>

#include "pkg/infra/remotecache/remotecacheimpl/codec.h"
#include "pkg/infra/remotecache/remotecacheimpl/testkit/sample.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  using remotecache::testkit::Sample;
  Sample sample;
  if (remotecache::Decode({reinterpret_cast<const char*>(data), size}, records::Ref::To(sample))) {
    Sample again;
    MUST(remotecache::Decode(MUST(remotecache::Encode(records::ConstRef::To(sample))), records::Ref::To(again)));
  }
  return 0;
}
