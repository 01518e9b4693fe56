/*
 * Sets the names that a listed channel's fields have in JSON.
 */
#include "pkg/services/live/managedstream/managedstream.h"

namespace lumeris::managedstream {

DESCRIBE(ManagedChannel, FIELD(Channel, .json = "channel"), FIELD(MinuteRate, .json = "minute_rate"),
         FIELD(Data, .json = "data"));

}  // namespace lumeris::managedstream
