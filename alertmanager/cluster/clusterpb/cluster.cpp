/*
 * Gives the fields of the cluster's messages their protobuf numbers, which have to be the same on
 * all instances for them to understand each other.
 */
#include "alertmanager/cluster/clusterpb/cluster.h"

namespace lumeris::alertmanager::clusterpb {

DESCRIBE(Part, FIELD(Key, .protobuf = 1), FIELD(Data, .protobuf = 2), FIELD(Unknown));
DESCRIBE(FullState, FIELD(Parts, .protobuf = 1), FIELD(Unknown));
DESCRIBE(MemberlistMessage, FIELD(Version, .protobuf = 1), FIELD(Kind, .protobuf = 2), FIELD(FromAddr, .protobuf = 3),
         FIELD(Msg, .protobuf = 4), FIELD(Unknown));

}  // namespace lumeris::alertmanager::clusterpb
