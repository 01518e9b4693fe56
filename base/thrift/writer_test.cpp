/*
 * Compares the bytes of StructWriter with those of Thrift's Python library, which a script run by
 * the test uses to write the same struct. Both sides write both protocols as hex, so Sample and
 * Reference must keep the same fields, values and order.
 */
#include "base/thrift/writer.h"

#include "base/crypto/encoding.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"

namespace lumeris::thrift {
namespace {

/// Writes the same struct as `Sample` with Debian's library.
constexpr std::string_view Reference = R"(
from thrift.protocol.TBinaryProtocol import TBinaryProtocol
from thrift.protocol.TCompactProtocol import TCompactProtocol
from thrift.Thrift import TType
from thrift.transport.TTransport import TMemoryBuffer

for kind in TBinaryProtocol, TCompactProtocol:
    out = kind(TMemoryBuffer())

    def field(number, kind, write, value):
        out.writeFieldBegin("", kind, number)
        write(value)
        out.writeFieldEnd()

    def empty_structs(count):
        out.writeListBegin(TType.STRUCT, count)
        for _ in range(count):
            out.writeStructBegin("")
            out.writeFieldStop()
            out.writeStructEnd()
        out.writeListEnd()

    out.writeStructBegin("")
    field(1, TType.BOOL, out.writeBool, False)
    field(16, TType.I32, out.writeI32, -2**31)
    field(32, TType.I64, out.writeI64, -2**63)
    field(2, TType.DOUBLE, out.writeDouble, 0.1)
    field(3, TType.STRING, out.writeString, "a\ufffd")
    field(4, TType.LIST, empty_structs, 14)
    field(5, TType.LIST, empty_structs, 15)
    field(300, TType.BOOL, out.writeBool, True)
    out.writeFieldStop()
    print(out.trans.getvalue().hex())
)";

// The numbers probe the compact header: 1 to 16 is the largest short delta, 16 to 32 the first
// that is too long, and 32 to 2 goes backwards.
std::string Sample(Protocol protocol) {
  StructWriter writer(protocol);
  writer.Bool(1, false);
  writer.I32(16, INT32_MIN);
  writer.I64(32, INT64_MIN);
  writer.Double(2, 0.1);
  // The script writes U+FFFD itself, so this passes only if the bad byte is replaced.
  writer.String(3, "a\xff");
  // Finished without fields, an element is just its stop byte. Sizes 14 and 15 lie on both sides
  // of the short list form.
  writer.StructList(4, std::vector<std::string>(14, StructWriter(protocol).Finish()));
  writer.StructList(5, std::vector<std::string>(15, StructWriter(protocol).Finish()));
  writer.Bool(300, true);
  // The line break matches the one that Python's print adds.
  return crypto::HexEncode(std::move(writer).Finish()) + "\n";
}

TEST(StructWriter, WritesWhatTheReferenceLibraryWrites) {
  EXPECT_EQ(Sample(Protocol::Binary) + Sample(Protocol::Compact),
            testkit::Run({.Arguments = {"/usr/bin/python3", "-c", std::string(Reference)}}).Output);
}

}  // namespace
}  // namespace lumeris::thrift
