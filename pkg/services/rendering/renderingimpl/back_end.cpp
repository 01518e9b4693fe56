#include "pkg/services/rendering/renderingimpl/back_end.h"

#include "base/os/file.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "pkg/util/encoding.h"

namespace lumeris::rendering {

std::string Callback::GetURL(std::string_view path) const {
  return text::Concat(Root, path, "&render=1");
}

Result<std::string> NewFilePath(std::string_view folder, std::string_view extension) {
  constexpr size_t NameLength = 20;
  return os::AbsolutePath(path::Join(folder, text::Concat(util::GetRandomString(NameLength), ".", extension)));
}

Duration RequestTimeout(Duration timeout, Duration multiplier) {
  return SpanOf(timeout.count(), multiplier == Duration::zero() ? 2ns : multiplier);
}

std::string IsoTimeOffsetToPosixTz(const std::string& timezone) {
  std::string_view offset = timezone;
  if (text::ConsumePrefix(offset, "UTC+")) {
    return text::Concat("UTC-", offset);
  }
  if (text::ConsumePrefix(offset, "UTC-")) {
    return text::Concat("UTC+", offset);
  }
  return timezone;
}

}  // namespace lumeris::rendering
