/*
 * Pins the wire bytes of the cluster messages and the error texts for malformed input, so that a
 * change to the encoding that other instances couldn't read fails here.
 */
#include "alertmanager/cluster/clusterpb/cluster.h"

#include "base/testkit/expect.h"

namespace lumeris::alertmanager::clusterpb {
namespace {

using namespace std::string_literals;

TEST(ClusterMessages, HaveTheBytesThatOtherInstancesExpect) {
  // A tag byte is the field number times 8 plus the wire type: 0x0a is field 1 with type 2, a
  // length and its bytes.
  EXPECT_EQ(MUST(protobuf::Marshal(Part{"k", "\1\2\3", ""})), "\x0a\1k\x12\3\1\2\3"s);
  // The empty second part is still written, with length 0, so the number of parts survives.
  EXPECT_EQ(MUST(protobuf::Marshal(FullState{{{"k", "", ""}, {}}, ""})), "\x0a\3\x0a\1k\x0a\0"s);
  EXPECT_EQ(MUST(protobuf::Marshal(MemberlistMessage{"v", MessageKind::STREAM, "", "", ""})), "\x0a\1v"s);
  EXPECT_EQ(MUST(protobuf::Marshal(MemberlistMessage{"v", MessageKind::PACKET, "a", "m", ""})),
            "\x0a\1v\x10\1\x1a\1a\x22\1m"s);
  EXPECT_EQ(MUST(protobuf::Unmarshal<FullState>("\x0a\3\x0a\1k\x0a\0"s)).Parts, (std::vector<Part>{{"k", "", ""}, {}}));
  // Tag 0x28 is field 5, which `Part` doesn't know; it is written back after the known fields.
  EXPECT_EQ(MUST(protobuf::Marshal(MUST(protobuf::Unmarshal<Part>("\x28\7\x0a\1k"s)))), "\x0a\1k\x28\7"s)
      << "fields of later versions are kept";
}

TEST(ClusterMessages, AreRefusedWithTheReason) {
  EXPECT_FAILS(protobuf::Unmarshal<Part>("\x0a\5k"), "unexpected EOF");
  EXPECT_FAILS(protobuf::Unmarshal<Part>("\2"), "proto: Part: illegal tag 0 (wire type 2)");
  EXPECT_FAILS(protobuf::Unmarshal<Part>("\x08\1"), "proto: wrong wireType = 0 for field Key");
  EXPECT_FAILS(protobuf::Unmarshal<FullState>("\x0a\2\x10\1"), "proto: wrong wireType = 0 for field Data");
  EXPECT_FAILS(protobuf::Unmarshal<MemberlistMessage>("\4"),
               "proto: MemberlistMessage: wiretype end group for non-group");
}

}  // namespace
}  // namespace lumeris::alertmanager::clusterpb
