#pragma once

// YAML from and to described types (base/records). Tags are "key", "key,omitempty", "key,flow", ",inline" and "-".
// Without a key in its tag, a field goes by its name in lower case. Base classes are inline.
//
// Reading. What the input does not mention stays as it is, and so does what it sets to null, which hooks never see.
// Keys match exactly; unknown ones are skipped, or refused on request. A text takes any scalar as it was written. Lists
// are replaced, maps added to. A duration is a text like "1m30s" or a number of nanoseconds; a `json::Value` takes any
// node. The first value that does not fit ends the reading, with an error that gives its line but never its text, which
// may be a secret.
//
// Writing. Fields come in their declared order, map keys in ascending byte order. "omitempty" leaves out whatever is
// zero or empty, records and times too, but an optional only when it is absent. Otherwise an absent optional is null.
// "flow", the last option, puts a list, map or record on one line. Durations are texts, times RFC 3339.
//
// Hooks. A type with `Result<> ReadYAML(const Node&)` or `Result<> WriteYAML(Writer&) const` reads or writes exactly
// one value itself; its error is handed on unchanged.

#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/json/json.h"
#include "base/yaml/node.h"
#include "base/yaml/writer.h"

namespace lumeris::yaml {

using Source = json::Source;
using Target = json::Target;

/// Reads the first document of a text. An empty one changes nothing.
Result<> Unmarshal(std::string_view text, Target target, UnknownKeys unknownKeys = UnknownKeys::Skip);

Result<> Read(const Node& node, Target target);

/// For hooks: reads as if the target's own type had no hook.
Result<> ReadWithoutHook(const Node& node, Target target);

/// The YAML text of a value, with a final line feed.
Result<std::string> Marshal(Source source);

/// For hooks: one value within a larger text.
Result<> Write(Writer& writer, Source source);

}  // namespace lumeris::yaml
