#pragma once

#include <string>

#include "pkg/web/handler.h"

namespace lumeris::web {

/// Gives each request the HTML templates below `directory`, for `Context::HTML`. They are the files that end in
/// ".html" or ".tmpl", each named by its path from there without that ending: "a/b.html" is "a/b".
///
/// They are compiled here, and a faulty one throws. In development mode every request compiles them afresh.
Middleware Renderer(std::string directory, std::string leftDelimiter, std::string rightDelimiter);

}  // namespace lumeris::web
