/*
 * Checks a request against its operation and collects the parameters that the operation knows.
 * BindRequest first runs CheckMediaTypes, then CheckValue on the parameters in the order of the
 * table. The first Fault found is the one answered through ServeError, and the caller then gets
 * nothing.
 */
#include "launch-service/restapi/binding.h"

#include <algorithm>

#include "base/http/content/content_type.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::restapi {
namespace {

constexpr int InvalidTypeCode = 601;
constexpr int RequiredCode = 602;

constexpr std::string_view JSONType = "application/json";

struct Fault {
  int Code;
  std::string Message;
};

bool AdmitsJSON(std::string_view accepted) {
  return std::ranges::any_of(text::SplitViews(accepted, ","), [](std::string_view entry) {
    const Result<http::MediaType> range = http::ParseMediaType(entry);
    // An entry that does not parse is passed over. A missing or unreadable q counts as 1, so
    // "application/json" is admitted and "application/json;q=0" is not.
    return range && (range->Type == JSONType || range->Type == "application/*" || range->Type == "*/*") &&
           text::ParseFloat(range->Param("q")).Or(1) > 0;
  });
}

std::optional<Fault> CheckMediaTypes(const http::Request& request) {
  // Without a body the Content-Type does not matter. With one, a missing type is taken as
  // application/octet-stream and so ends in a 415.
  if (request.ContentLength != 0) {
    constexpr std::string_view Field = "Content-Type";
    const std::string_view value =
        request.Header.Get(Field).empty() ? "application/octet-stream" : request.Header.Get(Field);
    const Result<http::MediaType> type = http::ParseMediaType(value);
    if (!type) {
      return Fault{http::StatusBadRequest,
                   text::Format("parsing %s header from %q failed, because %s", Field, value, type.Err().Text())};
    }
    if (type->Type != JSONType) {
      return Fault{http::StatusUnsupportedMediaType,
                   text::Format("unsupported media type %q, only [%s] are allowed", type->Type, JSONType)};
    }
  }
  // A client may spread Accept over several header lines; joined they read as one list. A request
  // without Accept takes JSON too.
  const std::string accepted = text::Join(request.Header.Values("Accept"), ",");
  if (!accepted.empty() && !AdmitsJSON(accepted)) {
    return Fault{http::StatusNotAcceptable,
                 text::Format("unsupported media type requested, only [%s] are available", JSONType)};
  }
  return std::nullopt;
}

std::optional<Fault> CheckValue(const Parameter& parameter, std::string_view value) {
  if (parameter.Required && value.empty()) {
    return Fault{RequiredCode, text::Format("%s in query is required", parameter.Name)};
  }
  if (parameter.IsInteger && !text::ParseInt(value)) {
    return Fault{InvalidTypeCode, text::Format("%s in query must be of type int64: %q", parameter.Name, value)};
  }
  return std::nullopt;
}

}  // namespace

std::optional<url::Values> BindRequest(const Operation& operation, http::ResponseWriter& writer,
                                       const http::Request& request) {
  std::optional<Fault> fault = CheckMediaTypes(request);
  const url::Values query = request.URL.Query();
  url::Values bound;
  for (const Parameter& parameter : operation.Parameters) {
    // The last value wins, even an empty one: "a" followed by "" counts as missing. Parameters
    // that were not sent are bound as "".
    const std::string value = query.Has(parameter.Name) ? query.GetAll(parameter.Name).back() : "";
    if (!fault) {
      fault = CheckValue(parameter, value);
    }
    bound.Set(parameter.Name, value);
  }
  if (fault) {
    ServeError(writer, fault->Code, fault->Message);
    return std::nullopt;
  }
  return bound;
}

}  // namespace lumeris::restapi
