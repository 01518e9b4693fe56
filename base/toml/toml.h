#pragma once

// TOML into described types (base/records). A record has one set of keys for the files that people write, so the keys
// are those of its `yaml` tags; without one, the field's name in lower case.
//
// What the input does not mention stays as it is. Keys match exactly; unknown ones are skipped. Nothing is converted
// but an integer into a float, and no hook is asked. Lists are replaced, maps added to. The first value that does not
// fit ends the reading. An error gives the place but never the text there, which may be a secret.

#include <string_view>

#include "base/errors/result.h"
#include "base/json/json.h"

namespace lumeris::toml {

Result<> Unmarshal(std::string_view text, json::Target target);

}  // namespace lumeris::toml
