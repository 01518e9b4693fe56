#pragma once

#include <cstdint>
#include <string>

#include "base/records/records.h"
#include "base/time/time.h"
#include "pkg/util/errutil/errutil.h"

namespace lumeris::models {

/// A row of the table "short_url". The times are Unix seconds.
struct ShortUrl {
  int64_t Id = 0;
  int64_t OrgId = 0;
  std::string Uid;
  std::string Path;  ///< Relative to the root of the console.
  int64_t CreatedBy = 0;
  int64_t CreatedAt = 0;
  int64_t LastSeenAt = 0;  ///< Of the last visit; 0 without one.
};
RECORD(ShortUrl);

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
