/*
 * Turns an operation's Reply into HTTP: the headers that are filled, then the status, then the
 * body, since the head of a response precedes its body.
 */
#include "launch-service/restapi/reply.h"

#include "base/json/writer.h"

namespace lumeris::restapi {

Reply Reply::Failure(int status, std::string_view message) {
  json::Writer json({.Escape = json::Escaping::Unicode});
  json.BeginObject().Key("message").String(message).EndObject();
  return {.Status = status, .ContentType = "application/json", .Body = MUST(json.Finish()) + "\n"};
}

void Reply::WriteResponse(http::ResponseWriter& writer) const {
  // An empty field leaves its header out.
  if (!Location.empty()) {
    writer.Header().Set("Location", Location);
  }
  if (!ContentType.empty()) {
    writer.Header().Set("Content-Type", ContentType);
  }
  writer.WriteHeader(Status);
  writer.Write(Body).Ignore();  // Whoever has left needs no answer.
}

}  // namespace lumeris::restapi
