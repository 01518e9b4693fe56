#pragma once

#include <string>
#include <vector>

#include "base/protobuf/records.h"

/// What the instances of a cluster send to each other.
namespace lumeris::alertmanager::clusterpb {

/// A state or a change of one, under the key of the state.
struct Part {
  std::string Key;
  std::string Data;
  protobuf::UnknownFields Unknown;

  bool operator==(const Part&) const = default;
};
RECORD(Part);

/// All states of an instance.
struct FullState {
  std::vector<Part> Parts;
  protobuf::UnknownFields Unknown;
};
RECORD(FullState);

enum class MessageKind : int32_t { STREAM = 0, PACKET = 1 };

/// What a TLS connection between two instances carries.
struct MemberlistMessage {
  std::string Version;
  MessageKind Kind = MessageKind::STREAM;
  std::string FromAddr;  ///< Of a packet.
  std::string Msg;       ///< Of a packet.
  protobuf::UnknownFields Unknown;
};
RECORD(MemberlistMessage);

}  // namespace lumeris::alertmanager::clusterpb
