#pragma once

// YAML into described types (base/records). Tags are "key", ",inline" and "-"; without one, the key is the field's name
// in lower case. Base classes are inline.
//
// What the input does not mention stays as it is, and so does what it sets to null, which hooks never see. Keys match
// exactly; unknown ones are skipped. A text takes any scalar as it was written. Lists are replaced, maps added to. A
// duration is a text like "1m30s" or a number of nanoseconds; a `json::Value` takes any node. The first value that does
// not fit ends the reading, with an error that gives its line but never its text, which may be a secret.
//
// A type with `Result<> ReadYAML(const Node&)` reads itself; its error is handed on unchanged.

#include <string_view>

#include "base/errors/result.h"
#include "base/json/json.h"
#include "base/yaml/node.h"

namespace lumeris::yaml {

using Target = json::Target;

/// Reads the first document of a text. An empty one changes nothing.
Result<> Unmarshal(std::string_view text, Target target);

Result<> Read(const Node& node, Target target);

/// For hooks: reads as if the target's own type had no hook.
Result<> ReadWithoutHook(const Node& node, Target target);

}  // namespace lumeris::yaml
