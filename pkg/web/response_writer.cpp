#include "pkg/web/response_writer.h"

#include "base/net/conn.h"

namespace lumeris::web {

void RecordingWriter::WriteHeader(int newStatus) {
  for (const BeforeFunc& hook : hooks) {
    hook(*this);
  }
  status = newStatus >= 100 && newStatus <= 999 ? newStatus : http::StatusInternalServerError;
  target.WriteHeader(status);
}

Result<> RecordingWriter::Write(std::string_view data) {
  if (!Written()) {
    WriteHeader(http::StatusOK);
  }
  if (!dropsBody) {
    TRY(target.Write(data));
    size += static_cast<int64_t>(data.size());
  }
  return {};
}

void RecordingWriter::Flush() {
  // Flushing sends the header, which must not get past the hooks.
  if (!Written()) {
    WriteHeader(http::StatusOK);
  }
  target.Flush();
}

Result<std::unique_ptr<net::Conn>> RecordingWriter::Hijack() {
  auto connection = TRY(target.Hijack());
  status = StatusHijacked;
  return connection;
}

// Every middleware of a chain comes here, nearly always with a recording writer, which is far quicker to recognise.
Rw::Rw(http::ResponseWriter& writer, const http::Request& request)
    : recording(typeid(writer) == typeid(RecordingWriter) ? static_cast<RecordingWriter*>(&writer)
                                                          : dynamic_cast<ResponseWriter*>(&writer)) {
  if (recording == nullptr) {
    recording = &own.emplace(request.Method, writer);
  }
}

}  // namespace lumeris::web
