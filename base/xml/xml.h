#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"

/// A reader for the small XML documents with which services answer.
namespace lumeris::xml {

/// An element with all that lies in it. Attributes, comments and processing instructions are not kept.
struct Element {
  /// Without the prefix of a namespace.
  std::string Name;
  /// The character data directly inside it, as UTF-8. White space that only stands between tags is left out.
  std::string Text;
  std::vector<Element> Children;

  /// The text of the first child of that name; "" when there is none.
  std::string_view ChildText(std::string_view name) const;

  /// The first element of that name in the order of the document, this one included; null when there is none.
  const Element* Find(std::string_view name) const;
};

/// The root element of a document that nests at most 1,000 deep. Only character references and the five predefined
/// entities are replaced: a document type is skipped, so nothing is ever fetched or multiplied.
Result<Element> Parse(std::string_view document);

}  // namespace lumeris::xml
