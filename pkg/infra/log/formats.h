#pragma once

#include <string>

#include "base/logging/forms.h"
#include "pkg/infra/log/output.h"

namespace lumeris::log {

/// Turns a record into one line, with its line break.
using Formatter = Result<std::string> (*)(Record record);

/// For people at a terminal, in colour: `INFO [03-05|07:08:09] Connecting to DB    logger=sqlstore dbtype=sqlite3`.
Result<std::string> FormatConsole(Record record);

/// logfmt: `logger=sqlstore t=... level=info msg="Connecting to DB"`. Fails on a key that is absent or empty.
Result<std::string> FormatText(Record record);

using logging::FormatJSON;

/// "json"; "console", if standard output is a terminal; for anything else the text format.
Formatter FormatterNamed(std::string_view name);

}  // namespace lumeris::log
