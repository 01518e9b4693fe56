#pragma once

#include <rapidjson/document.h>
#include <rapidjson/writer.h>

#include <string>

namespace lumeris {

/// Parses the document and writes it again. Returns the size of what is written.
inline size_t ThroughRapidJson(const std::string& text) {
  rapidjson::Document document;
  document.Parse(text.c_str());
  rapidjson::StringBuffer buffer;
  rapidjson::Writer writer(buffer);
  document.Accept(writer);
  return buffer.GetSize();
}

}  // namespace lumeris
