#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/protobuf/records.h"
#include "base/time/time.h"

/// The records in which silences are stored and exchanged between instances.
namespace lumeris::alertmanager::silencepb {

/// Their numbers differ from those of `labels::MatchType`.
enum class MatcherType : int32_t { EQUAL = 0, REGEXP = 1, NOT_EQUAL = 2, NOT_REGEXP = 3 };

/// "EQUAL" and so on; a number that has no name is written in digits.
std::string String(MatcherType type);

struct Matcher {
  MatcherType Type = MatcherType::EQUAL;
  std::string Name;
  std::string Pattern;
  protobuf::UnknownFields Unknown;

  bool operator==(const Matcher&) const = default;
};
RECORD(Matcher);

/// Only in old records: see `MoveLegacyComments`.
struct Comment {
  std::string Author;
  std::string Comment;
  Time Timestamp;
  protobuf::UnknownFields Unknown;
};
RECORD(Comment);

struct Silence {
  std::string Id;
  std::vector<Matcher> Matchers;
  Time StartsAt;
  Time EndsAt;
  Time UpdatedAt;  ///< Decides between versions of one silence.
  std::vector<silencepb::Comment> Comments;
  std::string CreatedBy;
  std::string Comment;
  protobuf::UnknownFields Unknown;
};
RECORD(Silence);

/// A silence with the instant after which it is dropped.
struct MeshSilence {
  std::optional<silencepb::Silence> Silence;
  Time ExpiresAt;
  protobuf::UnknownFields Unknown;

  /// Gives the silence the author and text of its first legacy comment, if it has any, and drops them all.
  void MoveLegacyComments();
};
RECORD(MeshSilence);

/// Silences by their ids. Each of them has a `Silence`.
using State = std::map<std::string, MeshSilence>;

/// The stream that holds one silence, or all of them: what is broadcast, exchanged and kept in files.
Result<std::string> MarshalMeshSilence(const MeshSilence& silence);
Result<std::string> MarshalState(const State& state);

/// Fails as a whole. Of several records with one id the last holds.
Result<State> DecodeState(std::string_view stream);

}  // namespace lumeris::alertmanager::silencepb
