#include "pkg/services/live/hub/notice.h"

// Whatever lies in Redis, a notice that can be read says the same when it is passed on.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const Result<hub::Notice> notice = hub::ParseNotice({reinterpret_cast<const char*>(data), size});
  if (!notice) {
    return 0;
  }
  const std::string text = MUST(hub::FormatNotice(*notice));
  const hub::Notice again = MUST(hub::ParseNotice(text));
  const auto parts = [](const hub::Notice& each) {
    return std::tie(each.Event, each.Client, each.User, each.Message.Schema, each.Message.Data);
  };
  if (parts(again) != parts(*notice)) {
    errors::Fail("another notice: %s", text);
  }
  return 0;
}
