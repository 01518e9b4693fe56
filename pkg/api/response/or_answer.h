#pragma once

#include <utility>
#include <variant>

#include "pkg/api/response/response.h"

namespace lumeris::response {

/// What a step of a handler gives: its value, or the answer that ends the request. `TRY` returns that answer, from a
/// handler or from another such step.
///
///   response::OrAnswer<Crew> CrewAPI::CrewOfPath(models::ReqContext& c) {
///     const int64_t id = TRY(request::IDParam(c, ":id"));
///     return TRY_OR(crews.Get(c.Ctx(), id), response::For(error, "Failed to get crew"));
///   }
///
/// A `Result` is no answer, so a handler can't pass on a service's failure without saying what the caller is told.
template <class T = std::monostate>
class [[nodiscard]] OrAnswer {
 public:
  OrAnswer() = default;
  OrAnswer(T value) : outcome(std::move(value)) {}
  OrAnswer(NormalResponse answer) : outcome(std::move(answer)) {}

  bool Ok() const { return outcome.index() == 0; }
  NormalResponse Err() { return std::get<1>(std::move(outcome)); }
  T Take() && { return std::get<0>(std::move(outcome)); }

 private:
  std::variant<T, NormalResponse> outcome;
};

}  // namespace lumeris::response
