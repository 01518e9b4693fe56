#pragma once

// The steps that the uploaders share.

#include <string>

#include "base/http/response.h"
#include "base/logging/logger.h"
#include "base/os/file.h"

namespace lumeris::imguploader {

/// All that the file holds. A failure to close it costs none of that, and is only logged.
Result<std::string> ReadAndClose(os::File file, const logging::Logger& log);

/// Whether the status is one of 200 to 299. A redirect has stored nothing.
bool IsAccepted(const http::Response& response);

/// The body in which a store explains its refusal, cut off after 1 MiB.
Result<std::string> ReadRefusal(const http::Response& response);

}  // namespace lumeris::imguploader
