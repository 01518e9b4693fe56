#pragma once

#include "base/records/records.h"

/// Fields that have one key in YAML and JSON: one that is always written, and one that is left out while it is empty.
#define KEY(Member, key) FIELD(Member, .json = key, .yaml = key)
#define KEY_IF_SET(Member, key) FIELD(Member, .json = key ",omitempty", .yaml = key ",omitempty")
