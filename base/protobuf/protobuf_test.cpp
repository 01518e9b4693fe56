/*
 * Sends messages through Marshal and Unmarshal and checks what happens to bad bytes. Strings must
 * come back mended, whether they are map keys, nested values or repeated fields, while bytes
 * fields and the message that was passed in stay as they were. Parsing must refuse bad input
 * without showing its content in the log.
 */
#include "base/protobuf/protobuf.h"

#include <google/protobuf/struct.pb.h>
#include <google/protobuf/type.pb.h>

#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/text/utf8.h"

namespace lumeris::protobuf {
namespace {

using testing::HasSubstr;

template <class T>
T AfterTheWire(const T& message) {
  T read;
  MUST(Unmarshal(MUST(Marshal(message)), read));
  return read;
}

TEST(Marshal, MendsTextsAtAnyDepthAndLeavesBytesAndTheOriginalAlone) {
  // A stray byte, a surrogate, an overlong form, a code point beyond U+10FFFF and a sequence cut
  // short.
  for (const std::string bad : {"a\xff", "\xed\xa0\x80", "\xc0\xaf", "\xf4\x90\x80\x80", "cut \xe2\x82"}) {
    const std::string good = text::ToValidUtf8(bad);
    google::protobuf::Struct map;
    (*map.mutable_fields())[bad].mutable_list_value()->add_values()->set_string_value(bad);
    EXPECT_EQ(AfterTheWire(map).fields().at(good).list_value().values(0).string_value(), good);
    EXPECT_TRUE(map.fields().contains(bad));

    google::protobuf::Type type;
    type.add_oneofs("fine");
    type.add_oneofs(bad);
    // This value is a bytes field, so the same bad text must survive unchanged.
    type.add_options()->mutable_value()->set_value(bad);
    const google::protobuf::Type read = AfterTheWire(type);
    EXPECT_THAT(read.oneofs(), testing::ElementsAre("fine", good));
    EXPECT_EQ(read.options(0).value().value(), bad);
  }
}

TEST(Unmarshal, RefusesBadBytesAndLogsNoneOfThem) {
  const logging::Logger& before = logging::Default();
  const testkit::CapturedLog log;
  logging::SetDefault(log);
  google::protobuf::Type type;
  // The length says nine bytes but five follow. This failure logs nothing; the one line expected
  // below comes from the second call.
  EXPECT_FAILS(Unmarshal("\x0a\x09short", type), "protobuf: the bytes are no valid google.protobuf.Type");
  // The length is right here, and the last of the seven bytes spoils the string.
  EXPECT_FALSE(Unmarshal("\x0a\x07secret\xff", type).Ok());
  logging::SetDefault(before);
  EXPECT_THAT(log.Lines(), testing::ElementsAre(AllOf(HasSubstr("invalid UTF-8"), Not(HasSubstr("secret")))));
}

}  // namespace
}  // namespace lumeris::protobuf
