#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/ini/ini.h"

namespace lumeris::setting {

/// Replaces `${NAME}` and `$__env{NAME}` by that environment variable, and after that `$__file{PATH}` by the contents
/// of that file without the white space around them. Other references stay as they are.
///
/// `rest` may replace more: it is given what is left of the text itself, never what a reference has put in.
Result<std::string> ExpandVar(std::string_view text, const std::function<std::string(std::string_view)>& rest = {});

/// Applies `ExpandVar` to every value of a document. Only the `${file}` of the WebDAV image store's public_url stays.
Result<> ExpandConfig(const ini::Document& document);

}  // namespace lumeris::setting
