/*
 * Helpers with which handlers read path parameters, paging and bodies, turning unusable ids and
 * bodies into 400 answers that the handler can return.
 */
#include "pkg/api/request/request.h"

#include "base/regex/allowance.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/web/binding.h"

namespace lumeris::request {

// The name includes its marker, as in ":orgId", or is "*" for the wildcard.
const std::string& Param(const web::Context& c, std::string_view name) {
  return web::Params(c.Req())[name];
}

response::OrAnswer<int64_t> IDParam(const web::Context& c, std::string_view name, std::string_view message) {
  const Result<int64_t> id = text::ParseInt(Param(c, name));
  if (id) {
    return *id;
  }
  // Kept in a local because the message passed on may be a view of it.
  const std::string usual = text::Concat(text::TrimPrefix(name, ":"), " is invalid");
  return response::Error(http::StatusBadRequest, message.empty() ? usual : message, id.Err());
}

// Absent, zero or negative numbers leave Page's own defaults in place.
Page RequestedPage(const web::Context& c) {
  Page page;
  if (const int64_t number = c.QueryInt("page"); number > 0) {
    page.Number = number;
  }
  if (const int64_t size = c.QueryInt("perpage"); size > 0) {
    page.Size = size;
  }
  return page;
}

response::NormalResponse Unreadable(const Error& error, std::string_view message) {
  return response::Error(http::StatusBadRequest,
                         error.Is(regex::ErrTooLargeTogether) ? regex::ErrTooLargeTogether.Text : message, error);
}

response::OrAnswer<> BindInto(models::ReqContext& c, json::Target target, std::string_view message) {
  TRY_OR(web::Bind(c.Req(), target), Unreadable(error, message));
  return {};
}

}  // namespace lumeris::request
