/*
 * Pins down what the XML parser keeps, refuses and limits, and how the two searches by name
 * differ. Trees are compared through a one-line outline.
 */
#include "base/xml/xml.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::xml {
namespace {

/// name"text"(children)
std::string Outline(const Element& element) {
  // Recurses through Join, which applies this function to each child.
  return text::Format("%s%q(%s)", element.Name, element.Text, text::Join(element.Children, " ", Outline));
}

TEST(XML, ReadsElementsAndTheirTexts) {
  // The cases cover a byte order mark with space between tags, prefixes, references beside CDATA,
  // another encoding, and declared entities, which stay as written.
  const struct {
    std::string_view Document;
    std::string_view Want;
  } cases[] = {
      {"\xEF\xBB\xBF<?xml version='1.0'?>\n<a k='v'>\n <b>1</b>\n <c/><b> </b></a>", R"(a""(b"1"() c""() b" "()))"},
      {"<n:a xmlns:n='urn:n'><n:b> x </n:b></n:a>", R"(a""(b" x "()))"},
      {"<a>&lt;&amp;&#x20AC;<!-- no --><![CDATA[&lt;]]><?no no?><b/>z</a>", R"(a"<&€&lt;z"(b""()))"},
      {"<?xml version='1.0' encoding='ISO-8859-1'?><a>\xE9</a>", R"(a"é"())"},
      {"<!DOCTYPE a [<!ENTITY i 'x'><!ENTITY e SYSTEM 'file:///etc/passwd'>]><a>&i;&e;</a>", R"(a"&i;&e;"())"},
  };
  for (const auto& [document, want] : cases) {
    EXPECT_EQ(Outline(MUST(Parse(document))), want);
  }
}

TEST(XML, RefusesWhatIsNoDocument) {
  for (const std::string_view document : {"", "Bad Gateway", R"({"a":1})", "<a>", "<a><b></a>", "<a b></a>"}) {
    EXPECT_FAILS(Parse(document), testing::ContainsRegex("^xml: .+ at byte [0-9]+$")) << document;
  }
}

TEST(XML, BoundsTheNesting) {
  const auto nested = [](size_t depth) { return text::Repeat("<a>", depth) + text::Repeat("</a>", depth); };
  EXPECT_OK(Parse(nested(1000)));
  // The first 1000 tags take three bytes each, 0 to 2999. The next one opens at 3000, and its
  // name, where the node is located, at 3001.
  EXPECT_FAILS(Parse(nested(200000)), "xml: nested more than 1000 deep at byte 3001");
}

TEST(XML, LooksAmongChildrenOrAtAnyDepth) {
  const Element root = MUST(Parse("<a><b><c>deep</c><d/></b><c>first</c><c>second</c></a>"));
  EXPECT_EQ(root.ChildText("c"), "first");
  EXPECT_EQ(root.ChildText("C"), "");
  // The c inside b comes first in the document, though ChildText finds the direct child.
  EXPECT_EQ(root.Find("c")->Text, "deep");
  EXPECT_EQ(root.Find("a"), &root);
  EXPECT_EQ(root.Find("e"), nullptr);
}

}  // namespace
}  // namespace lumeris::xml
