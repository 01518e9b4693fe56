#pragma once

#include "base/time/time.h"
#include "pkg/util/errutil/errutil.h"

namespace lumeris::models {

struct DeleteShortUrlCommand {
  Time OlderThan;
};

// The kinds of failure of the short-URL service.
inline constexpr auto ErrShortURLBadRequest = errutil::NewBase(errutil::StatusBadRequest, "shorturl.bad-request");
inline constexpr auto ErrShortURLNotFound = errutil::NewBase(errutil::StatusNotFound, "shorturl.not-found");
inline constexpr auto ErrShortURLAbsolutePath = errutil::NewBase(
    errutil::StatusValidationFailed, "shorturl.absolute-path", errutil::WithPublicMessage("Path should be relative"));
inline constexpr auto ErrShortURLInvalidPath = errutil::NewBase(
    errutil::StatusValidationFailed, "shorturl.invalid-path", errutil::WithPublicMessage("Invalid short URL path"));
inline constexpr auto ErrShortURLInternal = errutil::NewBase(errutil::StatusInternal, "shorturl.internal");

}  // namespace lumeris::models
