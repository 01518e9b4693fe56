#include "base/net/pem.h"

#include "base/text/strings.h"

namespace lumeris::net {

std::vector<PEMBlock> SplitPEM(std::string_view text) {
  constexpr std::string_view Begin = "-----BEGIN ";
  constexpr std::string_view Dashes = "-----";
  std::vector<PEMBlock> blocks;
  size_t start = 0;
  while ((start = text.find(Begin, start)) != std::string_view::npos) {
    const size_t afterMark = start + Begin.size();
    const bool opensLine = start == 0 || text[start - 1] == '\n';
    const auto [firstLine, content, hasMore] = text::Cut(text.substr(afterMark), "\n");
    std::string_view type = text::TrimRightSpace(firstLine);
    const std::string closing = text::Concat("\n-----END ", text::TrimSuffix(type, Dashes), Dashes);
    const size_t end = text.find(closing, afterMark);
    if (!opensLine || !text::ConsumeSuffix(type, Dashes) || end == std::string_view::npos) {
      start = afterMark;
      continue;
    }
    const size_t next = end + closing.size();
    blocks.push_back({.Type = type,
                      .HasHeaders = text::Cut(content, "\n").Before.contains(':'),
                      .Text = text.substr(start, next - start)});
    start = next;
  }
  return blocks;
}

}  // namespace lumeris::net
