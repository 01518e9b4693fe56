#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json/value.h"

/// Messages to Google Chat, which are cards.
namespace lumeris::notifications::googlechat {

struct Section {
  std::vector<json::Raw> Widgets;  ///< Made by the functions below.
};
RECORD(Section);

struct Header {
  std::string Title;
};
RECORD(Header);

struct Card {
  googlechat::Header Header;
  std::vector<Section> Sections;
};
RECORD(Card);

struct Message {
  std::string PreviewText;
  std::string FallbackText;
  std::vector<Card> Cards;
};
RECORD(Message);

json::Raw TextParagraph(std::string_view text);
json::Raw Image(std::string_view url);
/// A button that opens a page.
json::Raw LinkButton(std::string_view text, std::string_view url);

}  // namespace lumeris::notifications::googlechat
