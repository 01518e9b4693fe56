/*
 * Maps the silence records to their protobuf fields and turns them into streams and back. A stream
 * is a row of records without a header, so streams can be joined end to end, and one silence is
 * written in the same form as a whole state.
 */
#include "alertmanager/silence/silencepb/silence.h"

namespace lumeris::alertmanager::silencepb {

// The numbers identify the fields in stored files and in messages, so changing one makes existing
// data unreadable.
DESCRIBE(Matcher, FIELD(Type, .protobuf = 1), FIELD(Name, .protobuf = 2), FIELD(Pattern, .protobuf = 3),
         FIELD(Unknown));

DESCRIBE(Comment, FIELD(Author, .protobuf = 1), FIELD(Comment, .protobuf = 2), FIELD(Timestamp, .protobuf = 3),
         FIELD(Unknown));

DESCRIBE(Silence, FIELD(Id, .protobuf = 1), FIELD(Matchers, .protobuf = 2), FIELD(StartsAt, .protobuf = 3),
         FIELD(EndsAt, .protobuf = 4), FIELD(UpdatedAt, .protobuf = 5), FIELD(Comments, .protobuf = 7),
         FIELD(CreatedBy, .protobuf = 8), FIELD(Comment, .protobuf = 9), FIELD(Unknown));

DESCRIBE(MeshSilence, FIELD(Silence, .protobuf = 1), FIELD(ExpiresAt, .protobuf = 2), FIELD(Unknown));

namespace {

constexpr errors::Named ErrInvalidState{"invalid state"};

}  // namespace

std::string String(MatcherType type) {
  switch (type) {
    case MatcherType::EQUAL:
      return "EQUAL";
    case MatcherType::REGEXP:
      return "REGEXP";
    case MatcherType::NOT_EQUAL:
      return "NOT_EQUAL";
    case MatcherType::NOT_REGEXP:
      return "NOT_REGEXP";
  }
  // Reached by numbers outside the enum, such as 7, which gives "7".
  return std::to_string(static_cast<int32_t>(type));
}

void MeshSilence::MoveLegacyComments() {
  if (Silence && !Silence->Comments.empty()) {
    Silence->Comment = std::move(Silence->Comments.front().Comment);
    Silence->CreatedBy = std::move(Silence->Comments.front().Author);
    // Makes a second call harmless, as it finds no comments and leaves the text alone.
    Silence->Comments.clear();
  }
}

Result<std::string> MarshalMeshSilence(const MeshSilence& silence) {
  std::string stream;
  TRY(protobuf::AppendToStream(stream, silence));
  return stream;
}

Result<std::string> MarshalState(const State& state) {
  std::string stream;
  // The map runs in the order of the ids, so equal states give equal bytes.
  for (const auto& [id, silence] : state) {
    TRY(protobuf::AppendToStream(stream, silence));
  }
  return stream;
}

Result<State> DecodeState(std::string_view stream) {
  State state;
  protobuf::StreamReader reader(stream);
  while (std::optional<MeshSilence> record = TRY(reader.Next<MeshSilence>())) {
    // Without a silence there is no id to file the record under. The records read so far are
    // dropped too.
    if (!record->Silence) {
      return ErrInvalidState;
    }
    // Copied, not moved, because the stored record must keep its own id.
    std::string id = record->Silence->Id;
    state.insert_or_assign(std::move(id), std::move(*record));
  }
  return state;
}

}  // namespace lumeris::alertmanager::silencepb
