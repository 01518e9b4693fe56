/*
 * Turns messages made of cards into JSON for Google Chat. The descriptions tie the fields of the
 * records to their JSON names, while the functions marshal one widget each in advance, as raw JSON
 * to be put into a section.
 */
#include "pkg/services/notifications/google_chat.h"

#include "base/json/json.h"

namespace lumeris::notifications::googlechat {
DESCRIBE(Section, FIELD(Widgets, .json = "widgets"));

DESCRIBE(Header, FIELD(Title, .json = "title"));

DESCRIBE(Card, FIELD(Header, .json = "header"), FIELD(Sections, .json = "sections"));

DESCRIBE(Message, FIELD(PreviewText, .json = "previewText"), FIELD(FallbackText, .json = "fallbackText"),
         FIELD(Cards, .json = "cards"));

json::Raw TextParagraph(std::string_view text) {
  const json::Value content = json::Value::Object({{"text", text}});
  return {MUST(json::Marshal(json::Value::Object({{"textParagraph", content}})))};
}

json::Raw Image(std::string_view url) {
  const json::Value content = json::Value::Object({{"imageUrl", url}});
  return {MUST(json::Marshal(json::Value::Object({{"image", content}})))};
}

json::Raw LinkButton(std::string_view text, std::string_view url) {
  json::Writer writer;
  writer.BeginObject().Key("buttons").BeginArray().BeginObject();
  writer.Key("textButton").BeginObject().Key("text").String(text);
  // The click belongs inside textButton, beside its text. This line closes openLink and onClick;
  // the next closes textButton, the button, the array and the widget, in that order.
  writer.Key("onClick").BeginObject().Key("openLink").BeginObject().Key("url").String(url).EndObject().EndObject();
  writer.EndObject().EndObject().EndArray().EndObject();
  return {MUST(writer.Finish())};
}

}  // namespace lumeris::notifications::googlechat
