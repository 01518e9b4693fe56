/*
 * Keeps fields as pairs of views into text blocks that the header owns, and searches them one
 * after the other without regard to letter case. Additions end in `Append`, which copies name and
 * value side by side into the newest block; `Add` then corrects the letter case of that copy.
 * Removing a field drops its views but not its text, which stays until the header is cleared,
 * assigned to or destroyed. That is why views handed out earlier survive later changes.
 */
#include "base/http/header.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

#include "base/text/strings.h"

namespace lumeris::http {
namespace {

// Enough for most messages, so that a header costs one block and one list of fields.
constexpr size_t BlockSize = 1000;
constexpr size_t UsualFieldCount = 16;

constexpr std::array<bool, 256> TokenBytes = [] {
  std::array<bool, 256> table{};
  for (const char byte :
       std::string_view("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789!#$%&'*+-.^_`|~")) {
    table[static_cast<uint8_t>(byte)] = true;
  }
  return table;
}();

// Changes letters in place, as the length stays the same. The first letter and those after a
// hyphen become upper case, the rest lower case: "x-real-IP" turns into "X-Real-Ip".
void Canonicalize(std::span<char> name) {
  if (!IsToken({name.data(), name.size()})) {
    return;
  }
  bool startsWord = true;
  for (char& byte : name) {
    byte = startsWord ? text::AsciiUpper(byte) : text::AsciiLower(byte);
    startsWord = byte == '-';
  }
}

// The predicate holds a view of the name, so it must not outlive the caller's text.
auto Named(std::string_view name) {
  return [name](const Header::Field& field) {
    return field.Name.size() == name.size() && text::AsciiEqualFold(field.Name, name);
  };
}

}  // namespace

Header::Header(std::initializer_list<Field> initial) {
  for (const Field& field : initial) {
    Add(field.Name, field.Value);
  }
}

Header::Header(const Header& other) {
  for (const Field& field : other) {
    // A plain copy of the views would point into the other header's blocks. `Append` rather than
    // `Add` keeps names that were added verbatim as they are.
    Append(field.Name, field.Value);
  }
}

Header& Header::operator=(const Header& other) {
  // The copy is complete before the old fields go, so a header can be assigned to itself.
  return *this = Header(other);
}

std::string_view Header::Get(std::string_view name) const {
  const auto found = std::find_if(begin(), end(), Named(name));
  // A field with an empty value gives the same answer as a missing one; `Has` tells them apart.
  return found == end() ? std::string_view() : found->Value;
}

std::vector<std::string_view> Header::Values(std::string_view name) const {
  std::vector<std::string_view> values;
  for (const Field& field : fields) {
    if (Named(name)(field)) {
      values.push_back(field.Value);
    }
  }
  return values;
}

bool Header::Has(std::string_view name) const {
  return std::any_of(begin(), end(), Named(name));
}

bool Header::HasToken(std::string_view name, std::string_view token) const {
  for (const std::string_view list : Values(name)) {
    for (const std::string_view element : text::SplitViews(list, ",")) {
      if (text::AsciiEqualFold(TrimBlanks(element), token)) {
        return true;
      }
    }
  }
  return false;
}

void Header::Add(std::string_view name, std::string_view value) {
  // `Append` returns the place of the stored name, so the header's copy is changed and not the
  // caller's text.
  Canonicalize({Append(name, value), name.size()});
}

void Header::AddVerbatim(std::string_view name, std::string_view value) {
  Append(name, value);
}

void Header::Set(std::string_view name, std::string_view value) {
  // `value` may be a view into this very header, even of the field removed here: its text stays in
  // its block.
  Del(name);
  Add(name, value);
}

void Header::SetAll(const Header& other) {
  if (&other == this) {
    // Otherwise fields would be erased from the same list that is being searched.
    return;
  }
  // The old values go before the first new one is added, so that several values of one name in
  // `other` are all kept.
  std::erase_if(fields, [&other](const Field& field) { return other.Has(field.Name); });
  for (const Field& field : other) {
    Append(field.Name, field.Value);
  }
}

void Header::Del(std::string_view name) {
  std::erase_if(fields, Named(name));
}

void Header::Clear() {
  // What an unusually large message took is given back: a connection may idle for a long time.
  if (blocks.empty() || std::next(blocks.begin()) != blocks.end() || blocks.front().capacity() > BlockSize) {
    *this = Header();
    return;
  }
  fields.clear();
  // The string keeps its capacity, so the next message fills the same block.
  blocks.front().clear();
}

char* Header::Append(std::string_view name, std::string_view value) {
  const size_t needed = name.size() + value.size();
  // A field never spans two blocks. With 990 of 1000 bytes taken, one of 20 bytes opens a new
  // block and the last 10 bytes stay unused; one of 5000 bytes gets a block of at least that size.
  if (blocks.empty() || blocks.front().capacity() - blocks.front().size() < needed) {
    blocks.emplace_front().reserve(std::max(needed, BlockSize));
    fields.reserve(UsualFieldCount);
  }
  std::string& block = blocks.front();
  // Taken before the text is added, and still right afterwards: the text fits into the capacity,
  // so the block does not move.
  char* const start = block.data() + block.size();
  block.append(name).append(value);
  fields.push_back({{start, name.size()}, {start + name.size(), value.size()}});
  return start;
}

std::string CanonicalHeaderKey(std::string_view name) {
  std::string canonical(name);
  Canonicalize(canonical);
  return canonical;
}

bool IsTokenByte(char byte) {
  // Where `char` is signed, a byte above 127 would be a negative index without the cast.
  return TokenBytes[static_cast<uint8_t>(byte)];
}

bool IsToken(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, [](char byte) { return IsTokenByte(byte); });
}

std::string_view TrimBlanks(std::string_view text) {
  while (text.starts_with(' ') || text.starts_with('\t')) {
    text.remove_prefix(1);
  }
  while (text.ends_with(' ') || text.ends_with('\t')) {
    text.remove_suffix(1);
  }
  return text;
}

}  // namespace lumeris::http
