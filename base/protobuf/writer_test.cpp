/*
 * Has protoc decode a message from Writer without a schema, so the expected text shows raw wire
 * values: -1 appears as 2^64 - 1, and fields 2 and 3 are missing because they were zero.
 */
#include "base/protobuf/writer.h"

#include "base/testkit/expect.h"
#include "base/testkit/process.h"

namespace lumeris::protobuf {
namespace {

TEST(Writer, IsReadByTheReferenceDecoder) {
  Writer writer;
  writer.Int(1, -1);
  writer.Int(2, 0);
  writer.String(3, "");
  writer.Bool(4, false, IfZero::Write);
  writer.Double(5, -0.0);
  writer.String(6, "a\xff");
  writer.Bytes(7, "a\xff");
  writer.Message(8, [] {});
  // The 128 bytes need a two-byte length, which both enclosing lengths must count.
  writer.Message(300, [&] { writer.Message(1, [&] { writer.Bytes(2, std::string(128, '~')); }); });

  const testkit::Outcome decoded =
      testkit::Run({.Arguments = {"protoc", "--decode_raw"}, .Input = std::move(writer).Finish()});
  EXPECT_EQ(decoded.Output, R"(1: 18446744073709551615
4: 0
5: 0x8000000000000000
6: "a\357\277\275"
7: "a\377"
8: ""
300 {
  1 {
    2: ")" + std::string(128, '~') +
                                R"("
  }
}
)");
}

}  // namespace
}  // namespace lumeris::protobuf
