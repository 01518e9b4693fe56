#pragma once

#include "base/regex/allowance.h"
#include "pkg/api/request/request.h"
#include "pkg/web/input_observer.h"

namespace lumeris::ngalert::api {

/// The JSON body as a new record that has not been validated yet. For a handler that first completes it, or that says
/// what is wrong with it.
template <class Record>
response::OrAnswer<Record> UncheckedBody(lumeris::models::ReqContext& c) {
  const auto body = TRY(request::Bound<json::Raw>(c));
  Record record{};
  if (const web::InputObserver* observer = c.Ctx().Value(web::InputObserverKey)) {
    observer->Body(records::TypeOf<Record>());
  }
  if (!body.IsZero()) {
    const regex::Allowance patterns(c.Ctx());
    TRY_OR(json::Unmarshal(body.Text, record), request::Unreadable(error));
  }
  return record;
}

}  // namespace lumeris::ngalert::api
