/*
 * Parses a document with pugixml and copies the elements and their texts into a tree of its own,
 * with which callers can search by name. Errors carry the byte at which they occurred.
 */
#include "base/xml/xml.h"

#include <pugixml.hpp>

#include <algorithm>

#include "base/text/strings.h"

namespace lumeris::xml {
namespace {

constexpr int MaxDepth = 1000;

std::string_view LocalName(std::string_view name) {
  const text::Halves halves = text::Cut(name, ":");
  return halves.Found ? halves.After : name;
}

// The root has depth 1. The limit is checked before descending further, which bounds the recursion
// here and in later walks of the tree.
Result<> Fill(Element& element, pugi::xml_node node, int depth) {
  if (depth > MaxDepth) {
    return errors::Format("xml: nested more than %d deep at byte %d", MaxDepth, node.offset_debug());
  }
  element.Name = LocalName(node.name());
  for (const pugi::xml_node child : node.children()) {
    if (child.type() == pugi::node_element) {
      // The reference to the new child stays valid, as the recursion adds only to that child's own
      // list.
      TRY(Fill(element.Children.emplace_back(), child, depth + 1));
    } else {
      // Text and CDATA sections are joined, even when elements stand between them.
      element.Text += child.value();
    }
  }
  return {};
}

}  // namespace

std::string_view Element::ChildText(std::string_view name) const {
  const auto child = std::ranges::find(Children, name, &Element::Name);
  return child == Children.end() ? std::string_view() : child->Text;
}

// Searches depth first, so a match deep inside an earlier child precedes a later direct child.
const Element* Element::Find(std::string_view name) const {
  if (Name == name) {
    return this;
  }
  for (const Element& child : Children) {
    if (const Element* found = child.Find(name)) {
      return found;
    }
  }
  return nullptr;
}

Result<Element> Parse(std::string_view document) {
  pugi::xml_document tree;
  // The extra flag keeps white space that is the sole content of an element.
  const pugi::xml_parse_result outcome =
      tree.load_buffer(document.data(), document.size(), pugi::parse_default | pugi::parse_ws_pcdata_single);
  if (!outcome) {
    return errors::Format("xml: %s at byte %d", text::AsciiLower(outcome.description()), outcome.offset);
  }
  Element root;
  TRY(Fill(root, tree.document_element(), 1));
  return root;
}

}  // namespace lumeris::xml
