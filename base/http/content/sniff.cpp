/*
 * Guesses a content type from the first bytes of some data. DetectContentType tries HTML and XML
 * after leading blanks, then MP4 and the fixed signatures on the unshifted data, and returns the
 * first match. What remains is told apart as text or binary by its control bytes.
 */
#include "base/http/content/sniff.h"

#include <algorithm>
#include <cstdint>

#include "base/text/strings.h"

namespace lumeris::http {
namespace {

using namespace std::string_view_literals;

constexpr std::string_view HtmlOpenings[] = {
    "<!DOCTYPE HTML", "<HTML",  "<HEAD", "<SCRIPT", "<IFRAME", "<H1", "<DIV", "<FONT", "<TABLE", "<A",
    "<STYLE",         "<TITLE", "<B",    "<BODY",   "<BR",     "<P",  "<!--",
};

/// Bytes with which a kind of file begins, and for containers further bytes at an offset.
struct Signature {
  std::string_view contentType;
  std::string_view start;
  size_t offset = 0;
  std::string_view atOffset = {};
};

// Searched from the top, so the first match wins. Literals with a zero byte need the "sv" suffix,
// since without it the view would end at the first zero.
constexpr Signature Signatures[] = {
    {"application/pdf", "%PDF-"},
    {"application/postscript", "%!PS-Adobe-"},
    {"text/plain; charset=utf-16be", "\xFE\xFF"},
    {"text/plain; charset=utf-16le", "\xFF\xFE"},
    {"text/plain; charset=utf-8", "\xEF\xBB\xBF"},
    {"image/x-icon", "\0\0\1\0"sv},
    {"image/x-icon", "\0\0\2\0"sv},
    {"image/bmp", "BM"},
    {"image/gif", "GIF87a"},
    {"image/gif", "GIF89a"},
    {"image/webp", "RIFF", 8, "WEBPVP"},
    {"image/png", "\x89PNG\r\n\x1A\n"},
    {"image/jpeg", "\xFF\xD8\xFF"},
    {"audio/aiff", "FORM", 8, "AIFF"},
    {"audio/mpeg", "ID3"},
    {"application/ogg", "OggS\0"sv},
    {"audio/midi", "MThd\0\0\0\6"sv},
    {"video/avi", "RIFF", 8, "AVI "},
    {"audio/wave", "RIFF", 8, "WAVE"},
    {"video/webm", "\x1A\x45\xDF\xA3"},
    {"application/vnd.ms-fontobject", "", 34, "LP"},
    {"font/ttf", "\0\1\0\0"sv},
    {"font/otf", "OTTO"},
    {"font/collection", "ttcf"},
    {"font/woff", "wOFF"},
    {"font/woff2", "wOF2"},
    {"application/x-gzip", "\x1F\x8B\x08"},
    {"application/zip", "PK\3\4"},
    {"application/x-rar-compressed", "Rar!\x1A\x07\0"sv},
    {"application/x-rar-compressed", "Rar!\x1A\x07\1\0"sv},
    {"application/wasm", "\0asm"sv},
};

// The opening must be followed by a space or ">", so "<B" doesn't match "<BLOCK>". Asking for more
// bytes than the opening has keeps the look at that next byte in range.
bool IsHtml(std::string_view markup) {
  return std::any_of(std::begin(HtmlOpenings), std::end(HtmlOpenings), [markup](std::string_view opening) {
    return markup.size() > opening.size() && text::AsciiEqualFold(markup.substr(0, opening.size()), opening) &&
           (markup[opening.size()] == ' ' || markup[opening.size()] == '>');
  });
}

// The data begins with a box: four bytes of size with the highest first, "ftyp", then names of
// four bytes each. One that starts with "mp4" decides.
bool IsMp4(std::string_view data) {
  if (data.size() < 12 || data.substr(4, 4) != "ftyp") {
    return false;
  }
  size_t boxSize = 0;
  for (const char byte : data.substr(0, 4)) {
    // Without the cast, bytes from 0x80 up would be negative where char is signed.
    boxSize = boxSize * 256 + static_cast<uint8_t>(byte);
  }
  // The box must fit into the data at hand, which keeps the reads below in range.
  if (boxSize > data.size() || boxSize % 4 != 0) {
    return false;
  }
  constexpr size_t VersionOffset = 12;
  // In a box of 24 bytes this looks at 8, 16 and 20; the four bytes at 12 are a version, not a
  // brand.
  for (size_t brand = 8; brand < boxSize; brand += 4) {
    if (brand != VersionOffset && data.substr(brand, 3) == "mp4") {
      return true;
    }
  }
  return false;
}

bool IsBinaryByte(char byte) {
  // The cast keeps UTF-8 bytes from looking like control bytes where char is signed.
  return static_cast<uint8_t>(byte) < ' ' && !"\t\n\f\r\x1B"sv.contains(byte);
}

}  // namespace

std::string_view DetectContentType(std::string_view start) {
  const std::string_view data = start.substr(0, SniffLength);
  // Data of nothing but blanks gives npos, which substr would answer with an exception; the
  // minimum turns it into an empty view.
  const std::string_view markup = data.substr(std::min(data.find_first_not_of("\t\n\f\r "), data.size()));
  if (IsHtml(markup)) {
    return "text/html; charset=utf-8";
  }
  if (markup.starts_with("<?xml")) {
    return "text/xml; charset=utf-8";
  }
  if (IsMp4(data)) {
    return "video/mp4";
  }
  for (const Signature& signature : Signatures) {
    // The size is checked first because substr throws when the offset lies past the end.
    if (data.starts_with(signature.start) && data.size() >= signature.offset &&
        data.substr(signature.offset).starts_with(signature.atOffset)) {
      return signature.contentType;
    }
  }
  // Empty data has no binary byte and so counts as plain text.
  return std::any_of(data.begin(), data.end(), IsBinaryByte) ? "application/octet-stream" : "text/plain; charset=utf-8";
}

}  // namespace lumeris::http
