#pragma once

#include <string>
#include <string_view>

#include "base/records/records.h"

// XML from and to described types, which go by their JSON tags: an element for each field or entry of a map, named by
// its key, and one for each item of a list. At the top, or directly in another list, the items are elements called
// "item". Attributes count for nothing.

namespace lumeris::xml {

/// The document of a value. Its root is called `root`. Fails on a key that can't be an element's name, and on a
/// character that XML can't hold.
Result<std::string> Marshal(records::ConstRef value);

/// Reads a document whose root may have any name. What it does not mention stays as it is; what the target does not
/// know is skipped.
Result<> Unmarshal(std::string_view document, records::Ref target);

}  // namespace lumeris::xml
