#include "pkg/web/error_body.h"

#include "base/http/status.h"
#include "pkg/setting/process.h"

namespace lumeris::web {

json::Value ErrorBody(int status, std::string_view message, const std::optional<Error>& error) {
  json::Value body = json::Value::Object();
  if (!message.empty()) {
    body.Set("message", message);
  } else if (status == http::StatusNotFound || status == http::StatusInternalServerError) {
    body.Set("message", http::StatusText(status));
  }
  if (error && setting::Process().Env != setting::Prod) {
    body.Set("error", error->Text());
  }
  return body;
}

}  // namespace lumeris::web
