/*
 * Checks the silence records against `protoc` as an independent reader and writer, and the streams
 * against themselves. The protobuf test needs `protoc` to be installed and the schema in
 * `testdata`.
 */
#include "alertmanager/silence/silencepb/silence.h"

#include "base/testkit/expect.h"
#include "base/testkit/process.h"

namespace lumeris::alertmanager::silencepb {
namespace {

using testing::ElementsAre;
using testing::Key;

/// What protoc says to a `MeshSilence`: `--encode` makes it of a text, and `--decode` a text of it.
std::string Protoc(std::string_view direction, std::string input) {
  // A failed run fails the test and shows the output, but the output is still returned.
  const testkit::Outcome outcome =
      testkit::Run({.Arguments = {"protoc", text::Format("--%s=silencepb.MeshSilence", direction), "silence.proto"},
                    .Input = std::move(input),
                    .Directory = "alertmanager/silence/silencepb/testdata"});
  EXPECT_EQ(outcome.Status, 0) << outcome.Output;
  return outcome.Output;
}

TEST(MeshSilence, IsTheSameToOtherReadersAndWriters) {
  // Compared word for word with what `protoc` prints, so it must keep that layout and field order.
  // The matcher and the `updated_at` without content check that empty messages are not lost, and
  // `ends_at` holds the seconds of the zero time.
  const std::string text = R"(silence {
  id: "a"
  matchers {
    type: NOT_REGEXP
    name: "job"
    pattern: "a|b"
  }
  matchers {
  }
  starts_at {
    seconds: 1700000000
    nanos: 5
  }
  ends_at {
    seconds: -62135596800
  }
  updated_at {
  }
  comments {
    author: "ann"
    comment: "old"
    timestamp {
      seconds: 1
    }
  }
  created_by: "bob"
  comment: "new"
}
expires_at {
  seconds: 253402300799
  nanos: 999999999
}
)";
  const auto silence = MUST(protobuf::Unmarshal<MeshSilence>(Protoc("encode", text)));
  // Has to stop the test, as the next line reads the first element.
  ASSERT_EQ(silence.Silence->Matchers.size(), 2);
  EXPECT_EQ(silence.Silence->Matchers[0], (Matcher{MatcherType::NOT_REGEXP, "job", "a|b", {}}));
  EXPECT_EQ(silence.Silence->StartsAt, Time::FromUnix(1700000000, 5));
  EXPECT_TRUE(silence.Silence->EndsAt.IsZero());
  EXPECT_EQ(silence.Silence->CreatedBy, "bob");
  EXPECT_EQ(Protoc("decode", MUST(protobuf::Marshal(silence))), text);
}

TEST(MeshSilence, GetsItsTextFromTheFirstLegacyComment) {
  MeshSilence silence{.Silence = Silence{.Comments = {{"ann", "first", {}, {}}, {"bob", "second", {}, {}}}}};
  silence.MoveLegacyComments();
  EXPECT_EQ(silence.Silence->CreatedBy, "ann");
  EXPECT_EQ(silence.Silence->Comment, "first");
  EXPECT_TRUE(silence.Silence->Comments.empty());

  // No comments are left, so the text taken over before must stay.
  silence.MoveLegacyComments();
  EXPECT_EQ(silence.Silence->Comment, "first");
}

TEST(State, HoldsEachSilenceOnceAndComesWholeOrNotAtAll) {
  const auto record = [](std::string id, std::string comment) {
    return MUST(MarshalMeshSilence({.Silence = Silence{.Id = std::move(id), .Comment = std::move(comment)}}));
  };
  // Joined streams form one stream. Of the two records for "a" the later one wins, and "b" keeps
  // its place after it when written.
  const State state = MUST(DecodeState(record("a", "old") + record("b", "") + record("a", "new")));
  EXPECT_THAT(state, ElementsAre(Key("a"), Key("b")));
  EXPECT_EQ(state.at("a").Silence->Comment, "new");
  EXPECT_EQ(MUST(MarshalState(state)), record("a", "new") + record("b", ""));
  EXPECT_EQ(MUST(MarshalState({})), "");

  // The added byte reads as an empty record, which has no silence. The valid record before it must
  // not be returned either.
  EXPECT_FAILS(DecodeState(record("a", "") + std::string(1, '\0')), "invalid state");
}

TEST(MatcherType, IsPrintedByItsName) {
  EXPECT_EQ(String(MatcherType::NOT_EQUAL), "NOT_EQUAL");
  EXPECT_EQ(String(static_cast<MatcherType>(7)), "7");
}

}  // namespace
}  // namespace lumeris::alertmanager::silencepb
