#pragma once

#include "base/http/header.h"

namespace lumeris::grpc {

/// What travels beside the messages of a call. A name that ends in "-bin" has values of any bytes, the others of
/// printable ASCII. The fields that the protocol itself uses are neither sent from here nor shown here.
using Metadata = http::Header;

}  // namespace lumeris::grpc
