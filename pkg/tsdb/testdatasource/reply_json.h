#pragma once

#include "base/http/handler.h"
#include "pkg/infra/log/log.h"

namespace lumeris::testdatasource {

/// Answers a resource call. A failure is logged, and leaves the body empty.
void ReplyJSON(http::ResponseWriter& writer, const Result<std::string>& body, const log::Logger& logger);

}  // namespace lumeris::testdatasource
