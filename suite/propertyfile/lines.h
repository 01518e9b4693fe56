#pragma once

// What property files hold, as text.

#include "suite/propertyfile/property_file.h"

namespace lumeris::propertyfile {

Result<Properties> Parse(std::string_view content);

/// The content with every line of these keys given its new value, and lines for the keys that had none.
Result<std::string> Update(std::string_view content, const Properties& newValues);

/// The content without the lines of the key.
Result<std::string> Delete(std::string_view content, std::string_view key);

}  // namespace lumeris::propertyfile
