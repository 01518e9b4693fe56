/*
 * Checks what initial data and a stream sender let through, with the fixture as the packet sender
 * that records what arrives and returns a chosen outcome.
 */
#include "plugin-sdk/backend/stream.h"

#include "base/testkit/expect.h"
#include "plugin-sdk/data/frame_json.h"

namespace lumeris::backend {
namespace {

class Streams : public testing::Test, private StreamPacketSender {
 protected:
  std::vector<std::string> sent;
  Result<> outcome;
  StreamSender sender{*this};

 private:
  Result<> Send(const StreamPacket& packet) override {
    sent.push_back(packet.Data);
    return outcome;
  }
};

TEST_F(Streams, CarryOnlyWholeJSONValuesUnlessTheyAreBytes) {
  // Nothing, white space alone, an unfinished value, and two ways to have something left over
  // after a complete value.
  for (const std::string bad : {"", " ", "{", "1 2", "{}}"}) {
    EXPECT_FAILS(NewInitialData(bad), "invalid JSON data");
    EXPECT_FAILS(sender.SendJSON(bad), "invalid JSON data");
  }
  EXPECT_EQ(MUST(NewInitialData(" {} ")).Data(), " {} ");
  EXPECT_OK(sender.SendJSON(" [1, 2] "));
  EXPECT_OK(sender.SendBytes("{"));
  EXPECT_THAT(sent, testing::ElementsAre(" [1, 2] ", "{"));

  // From here on the packet sender fails, and its error must come back unchanged through SendJSON.
  outcome = ErrCanceled;
  EXPECT_FAILS(sender.SendJSON("1"), ErrCanceled);
}

TEST_F(Streams, CarryTheChosenPartOfAFrame) {
  data::Frame frame{.Fields = {data::NewField<bool>("up", {}, {true})}};
  EXPECT_EQ(MUST(NewInitialFrame(frame, data::IncludeSchemaPart)).Data(),
            R"({"schema":{"fields":[{"name":"up","type":"boolean","typeInfo":{"frame":"bool"}}]}})");
  EXPECT_OK(sender.SendFrame(frame, data::IncludeDataPart));

  // The new field has no rows while "up" has one. Both ways must report the same error as the
  // frame's own count of rows.
  frame.Fields.push_back(data::NewField<bool>("short"));
  const std::string reason = testkit::ErrorText(frame.RowLen());
  EXPECT_FAILS(NewInitialFrame(frame, data::IncludeBothParts), reason);
  EXPECT_FAILS(sender.SendFrame(frame, data::IncludeBothParts), reason);
  // Just the data part sent earlier: the failed frame left no packet behind.
  EXPECT_THAT(sent, testing::ElementsAre(R"({"data":{"values":[[true]]}})"));
}

}  // namespace
}  // namespace lumeris::backend
