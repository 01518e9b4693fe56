#include "pkg/util/strings.h"

#include "base/tasks/clock.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "base/text/utf8.h"
#include "base/time/time.h"

namespace lumeris::util {
namespace {

struct AgeUnit {
  std::string_view Name;
  std::chrono::minutes Length;
};

constexpr AgeUnit AgeUnits[] = {{"year", 525600min}, {"month", 43800min}, {"day", 24h}, {"hour", 1h}, {"minute", 1min}};

}  // namespace

std::string StringsFallback2(std::string_view first, std::string_view second) {
  return std::string(first.empty() ? second : first);
}

std::string StringsFallback3(std::string_view first, std::string_view second, std::string_view third) {
  return StringsFallback2(first.empty() ? second : first, third);
}

std::vector<std::string> SplitString(std::string_view list) {
  return text::Fields(text::ReplaceAll(list, ",", " "));
}

std::vector<std::string> SplitAtCommas(std::string_view list) {
  std::vector<std::string> items;
  for (const std::string_view piece : text::SplitViews(list, ",")) {
    if (const std::string_view item = text::TrimSpace(piece); !item.empty()) {
      items.emplace_back(item);
    }
  }
  return items;
}

std::string ToCamelCase(std::string_view name) {
  std::string camel;
  bool startsPiece = false;
  for (const char32_t rune : text::Runes(name)) {
    const bool separates = rune == '_' || rune == '-';
    if (!separates) {
      text::AppendRune(camel, startsPiece ? text::ToUpper(rune) : rune);
    }
    startsPiece = separates;
  }
  return camel;
}

std::string GetAgeString(const Time& then, const Time& now) {
  if (then.IsZero()) {
    return "?";
  }
  for (const AgeUnit& unit : AgeUnits) {
    if (const int64_t count = (now - then) / unit.Length; count >= 1) {
      return text::Format("%d %s%s", count, unit.Name, count == 1 ? "" : "s");
    }
  }
  return "< 1 minute";
}

std::string GetAgeString(const Time& then) {
  return GetAgeString(then, tasks::Clock::System().Now());
}

std::string ByteCountSI(int64_t count) {
  constexpr int64_t Step = 1000;
  if (count < Step) {
    return text::Format("%d B", count);
  }
  std::string_view prefixes = "kMGTPE";
  int64_t divisor = Step;
  for (; count / divisor >= Step; divisor *= Step) {
    prefixes.remove_prefix(1);
  }
  return text::Format("%.1f %cB", static_cast<double>(count) / static_cast<double>(divisor), prefixes.front());
}

}  // namespace lumeris::util
