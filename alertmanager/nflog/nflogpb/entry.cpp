/*
 * Ties the fields of the records to their protobuf numbers. The binary form holds these numbers
 * and not the names, so changing one would make entries that are already stored, or sent by other
 * instances, read wrongly.
 */
#include "alertmanager/nflog/nflogpb/entry.h"

namespace lumeris::alertmanager::nflogpb {

DESCRIBE(Receiver, FIELD(GroupName, .protobuf = 1), FIELD(Integration, .protobuf = 2), FIELD(Idx, .protobuf = 3),
         FIELD(Unknown));

DESCRIBE(Entry, FIELD(GroupKey, .protobuf = 1), FIELD(Receiver, .protobuf = 2), FIELD(GroupHash, .protobuf = 3),
         FIELD(Resolved, .protobuf = 4), FIELD(Timestamp, .protobuf = 5), FIELD(FiringAlerts, .protobuf = 6),
         FIELD(ResolvedAlerts, .protobuf = 7), FIELD(Unknown));

DESCRIBE(MeshEntry, FIELD(Entry, .protobuf = 1), FIELD(ExpiresAt, .protobuf = 2), FIELD(Unknown));

}  // namespace lumeris::alertmanager::nflogpb
