/*
 * Looks up reason phrases in a fixed table that pairs the constants of the header with their
 * texts. The table is built at compile time and never changes, so lookups need no lock and may
 * come from any thread.
 */
#include "base/http/status.h"

#include <algorithm>
#include <iterator>

namespace lumeris::http {
namespace {

// One row of the table. The text is a view of a string literal, which lives as long as the
// program.
struct Reason {
  int status;
  std::string_view text;
};

// A status added to the header needs a row here as well, or StatusText returns "" for it and
// nothing reports the gap. The rows follow the order of the codes for the reader's sake; the
// search doesn't depend on it. If a status stood here twice, the first row would win.
constexpr Reason Reasons[] = {
    {StatusContinue, "Continue"},
    {StatusSwitchingProtocols, "Switching Protocols"},
    {StatusProcessing, "Processing"},
    {StatusEarlyHints, "Early Hints"},
    {StatusOK, "OK"},
    {StatusCreated, "Created"},
    {StatusAccepted, "Accepted"},
    {StatusNonAuthoritativeInformation, "Non-Authoritative Information"},
    {StatusNoContent, "No Content"},
    {StatusResetContent, "Reset Content"},
    {StatusPartialContent, "Partial Content"},
    {StatusMultiStatus, "Multi-Status"},
    {StatusAlreadyReported, "Already Reported"},
    {StatusIMUsed, "IM Used"},
    {StatusMultipleChoices, "Multiple Choices"},
    {StatusMovedPermanently, "Moved Permanently"},
    {StatusFound, "Found"},
    {StatusSeeOther, "See Other"},
    {StatusNotModified, "Not Modified"},
    {StatusUseProxy, "Use Proxy"},
    {StatusTemporaryRedirect, "Temporary Redirect"},
    {StatusPermanentRedirect, "Permanent Redirect"},
    {StatusBadRequest, "Bad Request"},
    {StatusUnauthorized, "Unauthorized"},
    {StatusPaymentRequired, "Payment Required"},
    {StatusForbidden, "Forbidden"},
    {StatusNotFound, "Not Found"},
    {StatusMethodNotAllowed, "Method Not Allowed"},
    {StatusNotAcceptable, "Not Acceptable"},
    {StatusProxyAuthenticationRequired, "Proxy Authentication Required"},
    {StatusRequestTimeout, "Request Timeout"},
    {StatusConflict, "Conflict"},
    {StatusGone, "Gone"},
    {StatusLengthRequired, "Length Required"},
    {StatusPreconditionFailed, "Precondition Failed"},
    {StatusRequestEntityTooLarge, "Request Entity Too Large"},
    {StatusRequestURITooLong, "Request URI Too Long"},
    {StatusUnsupportedMediaType, "Unsupported Media Type"},
    {StatusRequestedRangeNotSatisfiable, "Requested Range Not Satisfiable"},
    {StatusExpectationFailed, "Expectation Failed"},
    {StatusMisdirectedRequest, "Misdirected Request"},
    {StatusUnprocessableEntity, "Unprocessable Entity"},
    {StatusLocked, "Locked"},
    {StatusFailedDependency, "Failed Dependency"},
    {StatusTooEarly, "Too Early"},
    {StatusUpgradeRequired, "Upgrade Required"},
    {StatusPreconditionRequired, "Precondition Required"},
    {StatusTooManyRequests, "Too Many Requests"},
    {StatusRequestHeaderFieldsTooLarge, "Request Header Fields Too Large"},
    {StatusUnavailableForLegalReasons, "Unavailable For Legal Reasons"},
    {StatusInternalServerError, "Internal Server Error"},
    {StatusNotImplemented, "Not Implemented"},
    {StatusBadGateway, "Bad Gateway"},
    {StatusServiceUnavailable, "Service Unavailable"},
    {StatusGatewayTimeout, "Gateway Timeout"},
    {StatusHTTPVersionNotSupported, "HTTP Version Not Supported"},
    {StatusVariantAlsoNegotiates, "Variant Also Negotiates"},
    {StatusInsufficientStorage, "Insufficient Storage"},
    {StatusLoopDetected, "Loop Detected"},
    {StatusNotExtended, "Not Extended"},
    {StatusNetworkAuthenticationRequired, "Network Authentication Required"},
};

}  // namespace

// The view returned stays valid for good, as it points into a literal or is empty. So 404 gives
// "Not Found", while 299, which has no row, gives "". A caller that builds a status line must
// expect that: "%d %s" then yields "299 " with a space at the end.
std::string_view StatusText(int status) {
  // A linear search is enough for a few dozen rows.
  const auto* found = std::find_if(std::begin(Reasons), std::end(Reasons),
                                   [status](const Reason& reason) { return reason.status == status; });
  // The end of the table is no row and must not be read, hence the test before the access.
  return found == std::end(Reasons) ? std::string_view() : found->text;
}

}  // namespace lumeris::http
