#include "pkg/services/ngalert/sender/senderimpl/label_names.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/errors/result.h"
#include "base/logging/logger.h"
#include "base/text/ascii.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "base/text/utf8.h"

namespace lumeris::ngalert::sender {
namespace {

bool IsNameByte(char byte) {
  return text::IsAsciiAlphanumeric(byte) || byte == '_';
}

Result<std::string> SanitizeLabelName(const logging::Logger& logger, std::string_view name) {
  if (name.empty()) {
    return errors::New("label name cannot be empty");
  }
  if (std::ranges::all_of(name, IsNameByte) && !text::IsAsciiDigit(name.front())) {
    return std::string(name);
  }
  logger.Warn("alert sending to external Alertmanager(s) contains label/annotation name with invalid characters",
              "name", name);
  std::string sanitized;
  for (const char32_t rune : text::Runes(name)) {
    if (text::IsSpace(rune)) {
      continue;
    }
    if (rune >= 0x80) {
      sanitized += text::Format("%s0x%x", sanitized.empty() ? "_" : "", static_cast<uint32_t>(rune));
    } else {
      const char byte = static_cast<char>(rune);
      sanitized += IsNameByte(byte) && !(sanitized.empty() && text::IsAsciiDigit(byte)) ? byte : '_';
    }
  }
  if (sanitized.empty()) {
    return errors::New("label name is empty after removing invalids chars");
  }
  return sanitized;
}

}  // namespace

alertmanager::types::LabelSet SanitizeLabelSet(const logging::Logger& logger,
                                               const alertmanager::types::LabelSet& labels) {
  alertmanager::types::LabelSet sanitized;
  for (const auto& [name, value] : labels) {
    const Result<std::string> newName = SanitizeLabelName(logger, name);
    if (!newName) {
      logger.Error(
          "alert sending to external Alertmanager(s) contains an invalid label/annotation name that failed to "
          "sanitize, skipping",
          "name", name, "err", newName.Err());
      continue;
    }
    if (!sanitized.emplace(*newName, value).second) {
      const std::string uniqueName = text::Concat(*newName, "_", crypto::Md5Hex(name).substr(0, 6));
      logger.Warn("alert contains duplicate label/annotation name after sanitization, appending unique suffix", "name",
                  name, "new_name", uniqueName);
      sanitized.emplace(uniqueName, value);
    }
  }
  return sanitized;
}

}  // namespace lumeris::ngalert::sender
