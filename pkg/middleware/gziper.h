#pragma once

#include "pkg/web/handler.h"

namespace lumeris::middleware {

/// Compresses answers for clients that accept gzip. Left as they are: what is relayed from data sources and plug-ins,
/// live and metrics endpoints, partial answers, answers without a body and those that are encoded already.
web::Middleware Gziper();

}  // namespace lumeris::middleware
