/*
 * Reads one mailbox from text and writes names back in a form that fits a header. ParseAddress
 * checks the bytes once, then a Parser moves a single cursor forward through the text, looking
 * ahead on a copy to tell a bare address from a bracketed one. Quotes and escapes are removed
 * while reading and put back only where the result needs them. In the other direction,
 * Mailbox::String leaves a name as it is, quotes it or turns it into encoded words.
 */
#include "base/mail/address.h"

#include <algorithm>
#include <optional>

#include "base/crypto/encoding.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"

namespace lumeris::mail {
namespace {

constexpr std::string_view Blanks = " \t";

bool IsControl(char byte) {
  // The ASCII test comes first because `char` may be signed, and UTF-8 bytes would then be
  // negative and count as less than a space.
  return text::IsAscii(byte) && (byte < ' ' || byte == '\x7f');
}

// Bytes beyond ASCII are allowed, which lets UTF-8 names and addresses through. The dot is not, so
// callers treat it on their own.
bool IsAtomByte(char byte) {
  return !IsControl(byte) && !std::string_view(R"( ()<>[]:;@\,.")").contains(byte);
}

/// Atoms with a single `separator` between each two.
bool IsAtoms(std::string_view text, std::string_view separator) {
  // An empty atom fails, so with "." as the separator "a.b" passes, but "a..b" and ".a" do not.
  return std::ranges::all_of(text::SplitViews(text, separator), [](std::string_view atom) {
    return !atom.empty() && std::ranges::all_of(atom, IsAtomByte);
  });
}

/// Whether it can stand in a header as it is, where nobody would take it for an encoded word.
bool IsPlain(std::string_view text) {
  return text::IsAscii(text) && std::ranges::none_of(text, IsControl) && !text.contains("=?");
}

std::string Quote(std::string_view text) {
  // Backslashes go first; otherwise those added before the quotes would be doubled.
  return text::Concat("\"", text::ReplaceAll(text::ReplaceAll(text, "\\", "\\\\"), "\"", "\\\""), "\"");
}

std::optional<std::string> DecodeQ(std::string_view encoded) {
  std::string bytes;
  for (size_t at = 0; at < encoded.size(); ++at) {
    if (encoded[at] != '=') {
      bytes += encoded[at] == '_' ? ' ' : encoded[at];
      continue;
    }
    // A '=' without a valid hex byte behind it makes the whole word undecodable, and the word then
    // stays as written.
    const std::string byte = crypto::HexDecode(encoded.substr(at + 1, 2)).Or("");
    if (byte.empty()) {
      return std::nullopt;
    }
    bytes += byte;
    at += 2;
  }
  return bytes;
}

// `charset` must be in lower case. Latin-1 bytes equal their code points, so 0xE9 becomes U+00E9,
// two bytes in UTF-8.
std::optional<std::string> ToUtf8(std::string_view bytes, std::string_view charset) {
  if (charset == "utf-8" || charset == "us-ascii") {
    return text::ToValidUtf8(bytes);
  }
  if (charset != "iso-8859-1") {
    return std::nullopt;
  }
  std::string converted;
  for (const char byte : bytes) {
    text::AppendRune(converted, static_cast<unsigned char>(byte));
  }
  return converted;
}

/// The text of "=?charset?encoding?data?="; nothing for any other word, which then stands for itself.
std::optional<std::string> DecodeWord(std::string_view word) {
  if (!text::ConsumePrefix(word, "=?") || !text::ConsumeSuffix(word, "?=")) {
    return std::nullopt;
  }
  const std::vector<std::string_view> parts = text::SplitViews(word, "?");
  // Data with a '?' of its own gives more than three parts and is refused.
  if (parts.size() != 3) {
    return std::nullopt;
  }
  const std::string encoding = text::AsciiLower(parts[1]);
  const std::optional<std::string> bytes = encoding == "b"   ? crypto::Base64Decode(parts[2]).OrNothing()
                                           : encoding == "q" ? DecodeQ(parts[2])
                                                             : std::nullopt;
  return bytes ? ToUtf8(*bytes, text::AsciiLower(parts[0])) : std::nullopt;
}

// `rest` is the part of the caller's text not yet read. A failed read may leave it anywhere, since
// an error ends the parse.
class Parser {
 public:
  explicit Parser(std::string_view text) : rest(text) {}

  Result<Mailbox> ReadWhole() {
    TRY(SkipFiller());
    if (rest.empty()) {
      return errors::New("mail: no address");
    }
    Mailbox mailbox = TRY(StartsWithBareAddress() ? ReadBare() : ReadBracketed());
    TRY(SkipFiller());
    if (!rest.empty()) {
      return errors::Format("mail: expected a single address, but %q follows", rest);
    }
    return mailbox;
  }

 private:
  bool StartsWithBareAddress() const {
    // Reading on a copy leaves the real cursor in place. If the word is broken, the answer is no,
    // and ReadBracketed meets the same error and reports it.
    Parser ahead = *this;
    return ahead.ReadWord().Ok() && ahead.rest.starts_with('@');
  }

  Result<Mailbox> ReadBare() {
    Mailbox mailbox;
    mailbox.Address = TRY(ReadAddress());
    // Only blanks are skipped here, because SkipFiller would drop the comment that serves as the
    // name: "a@b (Ann)" gives "Ann".
    rest = text::TrimLeft(rest, Blanks);
    if (rest.starts_with('(')) {
      mailbox.Name = TRY(ReadComment());
    }
    return mailbox;
  }

  Result<Mailbox> ReadBracketed() {
    Mailbox mailbox;
    mailbox.Name = TRY(ReadName());
    if (!text::ConsumePrefix(rest, "<")) {
      return errors::New("mail: missing '@' or an address in angle brackets");
    }
    TRY(SkipFiller());
    mailbox.Address = TRY(ReadAddress());
    TRY(SkipFiller());
    if (!text::ConsumePrefix(rest, ">")) {
      return errors::New("mail: unclosed angle bracket");
    }
    return mailbox;
  }

  Result<std::string> ReadName() {
    std::string name;
    bool afterEncodedWord = false;
    // A dot may start a word, so "J. Lee" works without quotes. Each pass takes at least one byte.
    while (!rest.empty() && (rest[0] == '"' || rest[0] == '.' || IsAtomByte(rest[0]))) {
      const bool quoted = rest[0] == '"';
      const std::string word = TRY(ReadWord());
      // Quoted words are taken literally, even when they look like encoded ones.
      const std::optional<std::string> decoded = quoted ? std::nullopt : DecodeWord(word);
      // The space between two encoded words is no part of the text.
      if (!name.empty() && !(decoded && afterEncodedWord)) {
        name += ' ';
      }
      name += decoded.value_or(word);
      afterEncodedWord = decoded.has_value();
      TRY(SkipFiller());
    }
    return name;
  }

  Result<std::string> ReadAddress() {
    const bool quoted = rest.starts_with('"');
    const std::string local = TRY(ReadWord());
    // The content decides about quotes, not the input: "ann"@b becomes ann@b, while "a b"@c keeps
    // them. Without quotes, a local part that is not made of atoms is refused.
    const bool plain = IsAtoms(local, ".");
    if (local.empty() || (!plain && !quoted)) {
      return errors::New("mail: invalid local part");
    }
    if (!text::ConsumePrefix(rest, "@")) {
      return errors::New("mail: missing '@'");
    }
    const std::string_view domain = TRY(ReadDomain());
    return text::Concat(plain ? local : Quote(local), "@", domain);
  }

  Result<std::string_view> ReadDomain() {
    if (rest.starts_with('[')) {
      const size_t end = rest.find_first_of("[]\\ \t", 1);
      if (end != std::string_view::npos && end > 1 && rest[end] == ']') {
        return Take(end + 1);
      }
    } else if (const std::string_view name = TakeAtomsAndDots(); IsAtoms(name, ".")) {
      return name;
    }
    return errors::New("mail: invalid domain");
  }

  /// The content of a quoted string, or a run of atoms and dots, which may be empty.
  Result<std::string> ReadWord() {
    if (!text::ConsumePrefix(rest, "\"")) {
      return std::string(TakeAtomsAndDots());
    }
    std::string content;
    while (!rest.empty()) {
      if (text::ConsumePrefix(rest, "\"")) {
        return content;
      }
      content += TakeUnescaped();
    }
    return errors::New("mail: unclosed quoted string");
  }

  // The cursor must be at '('. Inner brackets must balance and stay in the text, so "(a (b) c)"
  // gives "a (b) c"; one behind a backslash is not counted.
  Result<std::string> ReadComment() {
    Take(1);
    std::string content;
    for (size_t depth = 1; !rest.empty(); content += TakeUnescaped()) {
      if (rest[0] == '(') {
        ++depth;
      } else if (rest[0] == ')' && --depth == 0) {
        Take(1);
        return content;
      }
    }
    return errors::New("mail: unclosed comment");
  }

  /// Spaces and comments.
  Result<> SkipFiller() {
    for (rest = text::TrimLeft(rest, Blanks); rest.starts_with('('); rest = text::TrimLeft(rest, Blanks)) {
      TRY(ReadComment());
    }
    return {};
  }

  std::string_view TakeAtomsAndDots() {
    return Take(std::ranges::find_if_not(rest, [](char byte) { return byte == '.' || IsAtomByte(byte); }) -
                rest.begin());
  }

  std::string_view TakeUnescaped() {
    // A backslash at the very end yields nothing, and the caller then reports the missing end.
    text::ConsumePrefix(rest, "\\");
    return Take(1);
  }

  std::string_view Take(size_t count) {
    const std::string_view taken = rest.substr(0, count);
    rest.remove_prefix(taken.size());
    return taken;
  }

  std::string_view rest;
};

}  // namespace

std::string Mailbox::String() const {
  if (Name.empty()) {
    return text::Concat("<", Address, ">");
  }
  // "Ann Lee" stands as it is, and "Lee, Ann" gets quotes. Names with control characters, bytes
  // beyond ASCII or "=?" are encoded instead, so a line break never reaches the header raw.
  const bool needsQuotes = IsPlain(Name) && !IsAtoms(Name, " ");
  return text::Concat(needsQuotes ? Quote(Name) : EncodeWords(Name), " <", Address, ">");
}

Result<Mailbox> ParseAddress(std::string_view text) {
  // The parser relies on this check and does not look for control characters inside quotes,
  // comments or domain brackets.
  if (!text::IsValidUtf8(text) ||
      std::ranges::any_of(text, [](char byte) { return IsControl(byte) && byte != '\t'; })) {
    return errors::New("mail: invalid character in address");
  }
  return Parser(text).ReadWhole();
}

std::string EncodeWords(std::string_view text) {
  return IsPlain(text) ? std::string(text) : ForceEncodedWords(text);
}

std::string ForceEncodedWords(std::string_view text) {
  constexpr size_t BytesPerWord = 45;  // 60 digits, and 12 characters around them.
  std::vector<std::string> words;
  while (!text.empty()) {
    size_t size = 0;
    // Words end between characters, since each must decode by itself. Sixteen characters of 3
    // bytes make 48 bytes: fifteen fill the first word and one goes into the second.
    while (size < text.size() && size + text::DecodeRune(text.substr(size)).Size <= BytesPerWord) {
      size += text::DecodeRune(text.substr(size)).Size;
    }
    words.push_back(text::Concat("=?utf-8?b?", crypto::Base64Encode(text.substr(0, size)), "?="));
    text.remove_prefix(size);
  }
  return text::Join(words, " ");
}

}  // namespace lumeris::mail
