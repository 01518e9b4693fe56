#pragma once

#include <string>

#include "base/records/records.h"

namespace lumeris::records {

/// The printed form of a value, with the names of fields: "{Name:ops Members:[1 2] Lead:<nil>}". It shows every field,
/// so it is not for records that hold secrets.
std::string Print(ConstRef value);

}  // namespace lumeris::records
