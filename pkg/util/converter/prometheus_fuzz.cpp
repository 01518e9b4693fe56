#include <cstdlib>

#include "base/io/io.h"
#include "base/json/json.h"
#include "pkg/util/converter/prometheus.h"

namespace lumeris::converter {
namespace {

/// Hands out one byte at a time.
class SlowReader final : public io::Reader {
 public:
  explicit SlowReader(std::string_view text) : whole(std::string(text)) {}

  Result<size_t> Read(std::span<char> buffer) override { return whole.Read(buffer.first(1)); }

 private:
  io::StringReader whole;
};

/// The response as JSON, which needs columns of equal length.
std::string Read(json::Reader& tokenizer, Options options) {
  const std::optional<backend::DataResponse> response = ReadPrometheusStyleResult(tokenizer, options);
  for (const data::FramePtr& frame : response && response->Frames ? *response->Frames : data::Frames()) {
    MUST(frame->RowLen());
  }
  const Result<> status = tokenizer.Status();
  if (!status) {
    return std::string(status.Err().Text());
  }
  // The log lines' labels are JSON of our own making, so nothing can fail.
  return response ? MUST(response->MarshalJSON()) : "";
}

void Exercise(std::string_view text) {
  for (const bool wide : {false, true}) {
    const Options options{.WideMatrix = wide, .WideVector = wide};
    json::Reader whole(text, json::Numbers::Double);
    SlowReader source(text);
    json::Reader streamed(source, json::Numbers::Double);
    if (Read(whole, options) != Read(streamed, options)) {
      std::abort();
    }
  }
}

}  // namespace
}  // namespace lumeris::converter

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::converter::Exercise({reinterpret_cast<const char*>(data), size});
  return 0;
}
