/*
 * Maps file extensions to media types with a linear search through a constant table, without
 * asking the system.
 */
#include "base/http/content/media_types.h"

#include "base/text/strings.h"

namespace lumeris::http {
namespace {

struct Entry {
  std::string_view extension;
  std::string_view type;
};

// The first match wins, so a second entry for an extension would have no effect. The type is
// returned just as written, so a charset belongs in the entry itself. Order doesn't matter
// otherwise.
constexpr Entry Table[] = {
    {".avif", "image/avif"},
    {".bmp", "image/bmp"},
    {".css", "text/css; charset=utf-8"},
    {".csv", "text/csv; charset=utf-8"},
    {".eot", "application/vnd.ms-fontobject"},
    {".geojson", "application/geo+json"},
    {".gif", "image/gif"},
    {".gz", "application/gzip"},
    {".htm", "text/html; charset=utf-8"},
    {".html", "text/html; charset=utf-8"},
    {".ico", "image/vnd.microsoft.icon"},
    {".jpeg", "image/jpeg"},
    {".jpg", "image/jpeg"},
    {".js", "text/javascript; charset=utf-8"},
    {".json", "application/json"},
    {".map", "application/json"},
    {".md", "text/markdown; charset=utf-8"},
    {".mjs", "text/javascript; charset=utf-8"},
    {".mp3", "audio/mpeg"},
    {".mp4", "video/mp4"},
    {".otf", "font/otf"},
    {".pdf", "application/pdf"},
    {".png", "image/png"},
    {".svg", "image/svg+xml"},
    {".tar", "application/x-tar"},
    {".ttf", "font/ttf"},
    {".txt", "text/plain; charset=utf-8"},
    {".wasm", "application/wasm"},
    {".webm", "video/webm"},
    {".webmanifest", "application/manifest+json"},
    {".webp", "image/webp"},
    {".woff", "font/woff"},
    {".woff2", "font/woff2"},
    {".xml", "text/xml; charset=utf-8"},
    {".yaml", "application/yaml"},
    {".yml", "application/yaml"},
    {".zip", "application/zip"},
};

}  // namespace

// Compares without regard to letter case, so ".JS" finds ".js". The dot is part of the key, and
// "js" finds nothing. The returned view points to a literal and stays valid.
std::string_view TypeByExtension(std::string_view extension) {
  for (const Entry& entry : Table) {
    if (text::AsciiEqualFold(entry.extension, extension)) {
      return entry.type;
    }
  }
  // Empty rather than a default type, so that the caller can tell an unknown extension and look at
  // the bytes instead.
  return {};
}

}  // namespace lumeris::http
