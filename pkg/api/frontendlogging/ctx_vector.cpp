#include "pkg/api/frontendlogging/ctx_vector.h"

#include "base/text/strings.h"
#include "base/text/utf8.h"

namespace lumeris::frontendlogging {
namespace {

/// Nested objects repeat their keys, so that a small report could fill a huge record.
constexpr size_t MaxSize = size_t{4} << 20;

constexpr bool IsControl(char32_t rune) {
  return rune < ' ' || (rune >= 0x7F && rune < 0xA0);
}

std::string Replace(std::string_view text, char replacement, auto isUnwanted) {
  std::string clean;
  for (const char32_t rune : text::Runes(text)) {
    if (isUnwanted(rune)) {
      clean += replacement;
    } else {
      text::AppendRune(clean, rune);
    }
  }
  return clean;
}

/// Not all of the log's formats quote a key.
std::string CleanKey(std::string_view key) {
  const auto isDelimiter = [](char32_t rune) {
    return IsControl(rune) || rune == ' ' || rune == '=' || rune == '"' || rune == text::ReplacementRune;
  };
  std::string clean = Replace(key, '_', isDelimiter);
  const bool isReserved = clean.empty() || clean == "t" || clean == "level" || clean == "msg" || clean == "logger";
  return isReserved ? "value_" + clean : clean;
}

/// The formats escape line breaks and tabs, but not what else moves a terminal.
std::string CleanValue(std::string_view value) {
  return Replace(value, ' ',
                 [](char32_t rune) { return IsControl(rune) && rune != '\n' && rune != '\r' && rune != '\t'; });
}

}  // namespace

void CtxVector::Add(std::string_view key, Value value) {
  if (IsFull()) {
    return;
  }
  if (auto* text = std::get_if<std::string>(&value)) {
    *text = CleanValue(*text);
    size += text->size();
  }
  size += key.size();
  pairs.emplace_back(CleanKey(key), std::move(value));
}

bool CtxVector::IsFull() const {
  return size >= MaxSize;
}

void CtxVector::Log(const log::Logger& logger, logging::Level level, std::string_view message) const {
  if (!logger.Enabled(level)) {
    return;
  }
  std::vector<text::Arg> args;
  args.reserve(2 * pairs.size());
  for (const auto& [key, value] : pairs) {
    args.emplace_back(key);
    args.push_back(std::visit([](const auto& held) { return text::Arg(held); }, value));
  }
  logger.Write(level, Replace(message, ' ', IsControl), args);
}

}  // namespace lumeris::frontendlogging
