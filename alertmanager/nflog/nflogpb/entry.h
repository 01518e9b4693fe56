#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/protobuf/records.h"
#include "base/text/bytes.h"
#include "base/time/time.h"

/// The records in which the notification log is stored and exchanged between instances. They travel as a stream (see
/// base/protobuf/records.h) of `MeshEntry`.
namespace lumeris::alertmanager::nflogpb {

/// One integration of a receiver.
struct Receiver {
  std::string GroupName;  ///< The receiver's name.
  std::string Integration;
  uint32_t Idx = 0;  ///< The integration's place in its receiver.
  protobuf::UnknownFields Unknown;
};
RECORD(Receiver);

/// One notification of one group of alerts to one integration. Alerts appear as their hashes.
struct Entry {
  Bytes GroupKey;
  std::optional<nflogpb::Receiver> Receiver;
  Bytes GroupHash;        ///< Not used here, but kept.
  bool Resolved = false;  ///< Not used here, but kept.
  Time Timestamp;
  std::vector<uint64_t> FiringAlerts;
  std::vector<uint64_t> ResolvedAlerts;
  protobuf::UnknownFields Unknown;
};
RECORD(Entry);

/// An entry with the instant after which it is dropped.
struct MeshEntry {
  std::optional<nflogpb::Entry> Entry;
  Time ExpiresAt;
  protobuf::UnknownFields Unknown;
};
RECORD(MeshEntry);

}  // namespace lumeris::alertmanager::nflogpb
