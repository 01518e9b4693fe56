#pragma once

#include <cstdint>
#include <string_view>

#include "pkg/api/response/or_answer.h"
#include "pkg/models/req_context.h"

/// What handlers read from their request. What can't be read is answered with 400 and the cause.
///
///   response::Response CrewAPI::Rename(models::ReqContext& c) {
///     const auto command = TRY(request::Bound<RenameCrewCommand>(c));
///     const int64_t id = TRY(request::IDParam(c, ":crewId"));
///     TRY_OR(crews.Rename(c.Ctx(), c.OrgID, id, command.Name),
///            response::For(error, "Failed to rename crew", {{ErrCrewNotFound, 404, "Crew not found"}}));
///     return response::Success("Crew renamed");
///   }
namespace lumeris::request {

inline constexpr std::string_view BadRequestData = "bad request data";

/// What a wildcard of the route, such as ":uid", matched.
const std::string& Param(const web::Context& c, std::string_view name);

/// A wildcard of the route as a decimal number. Without a `message`, ":crewId" is refused with "crewId is invalid".
response::OrAnswer<int64_t> IDParam(const web::Context& c, std::string_view name, std::string_view message = {});

/// The part of a list that the caller asks for with "page" and "perpage".
struct Page {
  int64_t Number = 1;
  int64_t Size = 1000;
};
Page RequestedPage(const web::Context& c);

/// The answer to a body that can't be read. It says `message`, unless the caller couldn't guess the reason.
response::NormalResponse Unreadable(const Error& error, std::string_view message = BadRequestData);

/// Reads the JSON body over what `target` holds, and validates it, as `web::Bind` does.
response::OrAnswer<> BindInto(models::ReqContext& c, json::Target target, std::string_view message = BadRequestData);

/// The JSON body as a new record.
template <class Record>
response::OrAnswer<Record> Bound(models::ReqContext& c, std::string_view message = BadRequestData) {
  Record record{};
  TRY(BindInto(c, record, message));
  return record;
}

}  // namespace lumeris::request
