/*
 * Sends header, status and body in that order; the status is 200 even when marshalling failed, so
 * the client can tell only by the empty body.
 */
#include "pkg/tsdb/testdatasource/reply_json.h"

namespace lumeris::testdatasource {

void ReplyJSON(http::ResponseWriter& writer, const Result<std::string>& body, const log::Logger& logger) {
  if (!body) {
    logger.Error("Failed to marshal response body to JSON", "error", body.Err());
  }
  writer.Header().Set("Content-Type", "application/json");
  writer.WriteHeader(http::StatusOK);
  if (const Result<> written = writer.Write(body.Or("")); !written) {
    logger.Error("Failed to write response", "error", written.Err());
  }
}

}  // namespace lumeris::testdatasource
