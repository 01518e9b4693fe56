/*
 * Compares the records with protoc as an independent reader and writer. Text is encoded by protoc
 * and read here, then written here and decoded by protoc, and must come out unchanged.
 */
#include "alertmanager/nflog/nflogpb/entry.h"

#include "base/testkit/expect.h"
#include "base/testkit/process.h"

namespace lumeris::alertmanager::nflogpb {
namespace {

// The direction is encode or decode and becomes protoc's flag. A failed run is reported with its
// output, but the test goes on.
std::string Protoc(std::string_view direction, std::string input) {
  const testkit::Outcome outcome =
      testkit::Run({.Arguments = {"protoc", text::Format("--%s=nflogpb.MeshEntry", direction), "nflog.proto"},
                    .Input = std::move(input),
                    .Directory = "alertmanager/nflog/nflogpb/testdata"});
  EXPECT_EQ(outcome.Status, 0) << outcome.Output;
  return outcome.Output;
}

TEST(MeshEntry, IsTheSameToOtherReadersAndWriters) {
  // Has to be laid out just as protoc prints it, since the result is compared as text. The numbers
  // include the largest of 32 and 64 bits, and the empty expires_at checks that a zero time is
  // still written.
  const std::string text = R"(entry {
  group_key: "{}:{a=\"b\"}"
  receiver {
    group_name: "team"
    integration: "email"
    idx: 4294967295
  }
  group_hash: "\000\001"
  resolved: true
  timestamp {
    seconds: 1700000000
  }
  firing_alerts: 18446744073709551615
  firing_alerts: 1
  resolved_alerts: 300
}
expires_at {
}
)";
  const auto entry = MUST(protobuf::Unmarshal<MeshEntry>(Protoc("encode", text)));
  EXPECT_EQ(AsText(entry.Entry->GroupKey), R"({}:{a="b"})");
  EXPECT_EQ(entry.Entry->Receiver->Idx, 4294967295);
  EXPECT_THAT(entry.Entry->FiringAlerts, testing::ElementsAre(18446744073709551615U, 1));
  EXPECT_EQ(Protoc("decode", MUST(protobuf::Marshal(entry))), text);
}

}  // namespace
}  // namespace lumeris::alertmanager::nflogpb
