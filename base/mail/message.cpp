/*
 * Turns a `Message` into the text of an e-mail and the bare addresses that the mail server needs.
 * `Compose` parses the addresses first, so a bad one fails before any content is built. Bodies and
 * files each become an `Entity`, and `Group` nests these level by level into a single one. Its
 * header fields then join those of the mail itself, all folded by `Field`, and its content follows
 * after an empty line.
 */
#include "base/mail/message.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/crypto/random.h"
#include "base/http/content/media_types.h"
#include "base/http/multipart/writer.h"
#include "base/mail/address.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "base/url/strict_escape.h"

namespace lumeris::mail {
namespace {

constexpr std::string_view LineEnd = "\r\n";
// Shared by folded header fields, quoted-printable and base64. It doesn't count the CR LF.
constexpr size_t LineLength = 76;
constexpr size_t LongestAllowedLine = 998;

/// A body or a file, or a group of such, in the form in which it travels.
struct Entity {
  http::Header Header;
  std::string Content;
};

/// A whole header field, broken before spaces into short lines.
std::string Field(std::string_view name, std::string_view value) {
  std::string field = text::Concat(name, ": ");
  size_t lineStart = 0;
  value = text::Trim(value, " ");
  while (!value.empty()) {
    // A word takes the spaces before it along, so a break falls in front of them and the next line
    // begins with a space, which marks it as a continuation. Unfolding then restores runs of
    // spaces as they were. A word longer than a line stays whole. The value must hold no line
    // break, since words are copied unchanged.
    const std::string_view word = value.substr(0, value.find(' ', value.find_first_not_of(' ')));
    if (word.starts_with(' ') && field.size() - lineStart + word.size() > LineLength) {
      field += LineEnd;
      lineStart = field.size();
    }
    field += word;
    value.remove_prefix(word.size());
  }
  return field.append(LineEnd);
}

std::string SubjectField(std::string_view subject) {
  const std::string field = Field("Subject", EncodeWords(subject));
  const bool fits = std::ranges::all_of(text::SplitViews(field, LineEnd),
                                        [](std::string_view line) { return line.size() <= LongestAllowedLine; });
  // A single word of 990 characters makes a line of 999 behind "Subject: ", with no space to break
  // at. In that case the subject is encoded even if it is plain text.
  return fits ? field : Field("Subject", ForceEncodedWords(subject));
}

Result<Mailbox> ReadMailbox(std::string_view address) {
  return TRY_OR(ParseAddress(address), errors::Format("%w %q: %w", Error(ErrInvalidAddress), address, error));
}

Result<std::vector<Mailbox>> ReadMailboxes(const std::vector<std::string>& addresses) {
  std::vector<Mailbox> mailboxes;
  for (const std::string& address : addresses) {
    mailboxes.push_back(TRY(ReadMailbox(address)));
  }
  return mailboxes;
}

std::string AddressField(std::string_view name, const std::vector<Mailbox>& mailboxes) {
  return Field(name, text::Join(mailboxes, ", ", [](const Mailbox& mailbox) {
                 // `String` would put a mailbox without a name in angle brackets, as "<a@b>".
                 return mailbox.Name.empty() ? mailbox.Address : mailbox.String();
               }));
}

std::string QuotedPrintableLine(std::string_view line) {
  std::string encoded;
  size_t lineStart = 0;
  for (size_t at = 0; at < line.size(); ++at) {
    const auto byte = static_cast<unsigned char>(line[at]);
    // Servers may cut the spaces off the end of a line.
    const bool literal = (byte > ' ' && byte <= '~' && byte != '=') || (byte == ' ' && at + 1 < line.size());
    const std::string piece =
        literal ? std::string{line[at]} : std::string{'=', text::UpperHexDigit(byte >> 4), text::UpperHexDigit(byte)};
    // One column stays free for the '=' of a soft break: 75 characters and the '=' make 76. An
    // escape is never split: after 74 characters, its three would reach 77, so it moves to the
    // next line whole.
    if (encoded.size() - lineStart + piece.size() >= LineLength) {
      encoded += "=\r\n";
      lineStart = encoded.size();
    }
    encoded += piece;
  }
  return encoded;
}

Entity BodyEntity(const Body& body) {
  // Breaks of both kinds become LF here and CR LF when joined. A lone CR stays inside its line and
  // travels as "=0D".
  const std::string lines = text::ReplaceAll(body.Text, LineEnd, "\n");
  return {{{"Content-Type", body.ContentType + "; charset=UTF-8"}, {"Content-Transfer-Encoding", "quoted-printable"}},
          text::Join(text::SplitViews(lines, "\n"), LineEnd, QuotedPrintableLine)};
}

std::string Base64Lines(std::string_view bytes) {
  const std::string digits = crypto::Base64Encode(bytes);
  std::string lines;
  // 76 is a multiple of 4, so each full line decodes by itself, to 57 bytes. Empty content gives
  // no line at all.
  for (size_t at = 0; at < digits.size(); at += LineLength) {
    lines.append(digits, at, LineLength).append(LineEnd);
  }
  return lines;
}

/// In the form of RFC 2231 unless quotes will do.
std::string NameParameter(std::string_view parameter, std::string_view name) {
  // A name that `EncodeWords` leaves alone can stand in a header as it is, and without quotes or
  // backslashes in it nothing needs escaping.
  if (EncodeWords(name) == name && name.find_first_of("\"\\") == std::string_view::npos) {
    return text::Concat("; ", parameter, "=\"", name, "\"");
  }
  return text::Concat("; ", parameter, "*=utf-8''", url::StrictEscape(name));
}

Entity FileEntity(const File& file, std::string_view disposition) {
  const std::string_view type = http::TypeByExtension(path::Ext(file.Name));
  return {{{"Content-Type",
            text::Concat(type.empty() ? "application/octet-stream" : type, NameParameter("name", file.Name))},
           {"Content-Disposition", text::Concat(disposition, NameParameter("filename", file.Name))},
           {"Content-Transfer-Encoding", "base64"}},
          Base64Lines(file.Content)};
}

/// The parts as one multipart entity; a single part stands for itself.
Result<Entity> Group(std::string_view subtype, std::vector<Entity> parts) {
  // This lets `ContentOf` group at every level without a check: one HTML body with one PDF
  // attached becomes multipart/mixed of the two, with no "related" or "alternative" around the
  // body.
  if (parts.size() == 1) {
    return std::move(parts.front());
  }
  io::StringWriter content;
  http::multipart::Writer writer(content);
  for (const Entity& part : parts) {
    TRY(writer.BeginPart(part.Header));
    TRY(writer.Write(part.Content));
  }
  TRY(writer.Close());
  return Entity{{{"Content-Type", text::Concat("multipart/", subtype, "; boundary=", writer.Boundary())}},
                std::move(content.Text)};
}

Result<Entity> ContentOf(const Message& message) {
  std::vector<Entity> alternatives;
  for (const Body& body : message.Bodies) {
    alternatives.push_back(BodyEntity(body));
  }
  // `Group` needs at least one part, so a message without bodies gets an empty one.
  if (alternatives.empty()) {
    alternatives.push_back(BodyEntity({.ContentType = "text/plain"}));
  }

  std::vector<Entity> related;
  related.push_back(TRY(Group("alternative", std::move(alternatives))));
  for (const File& file : message.Embedded) {
    related.push_back(FileEntity(file, "inline"));
    related.back().Header.AddVerbatim("Content-ID", text::Concat("<", url::StrictEscape(file.Name), ">"));
  }

  std::vector<Entity> mixed;
  mixed.push_back(TRY(Group("related", std::move(related))));
  for (const File& file : message.Attached) {
    mixed.push_back(FileEntity(file, "attachment"));
  }
  return Group("mixed", std::move(mixed));
}

std::vector<std::string> DistinctAddresses(const std::vector<Mailbox>& mailboxes) {
  std::vector<std::string> addresses;
  for (const Mailbox& mailbox : mailboxes) {
    // Compares exactly and keeps the first of equals: ann, bob, ann gives ann, bob. The To field
    // still lists all three.
    if (std::ranges::find(addresses, mailbox.Address) == addresses.end()) {
      addresses.push_back(mailbox.Address);
    }
  }
  return addresses;
}

}  // namespace

Result<Envelope> Compose(const Message& message) {
  const Mailbox from = TRY(ReadMailbox(message.From));
  const std::vector<Mailbox> to = TRY(ReadMailboxes(message.To));
  const std::vector<Mailbox> replyTo = TRY(ReadMailboxes(message.ReplyTo));
  if (to.empty()) {
    return errors::Format("%w: there is no recipient", Error(ErrInvalidAddress));
  }
  const Entity entity = TRY(ContentOf(message));

  std::string content = AddressField("From", {from}) + AddressField("To", to);
  if (!replyTo.empty()) {
    content += AddressField("Reply-To", replyTo);
  }
  content += SubjectField(message.Subject);
  content += Field("Date", message.Date.Format("%a, %d %b %Y %H:%M:%S %z"));
  // Some providers refuse a mail without one.
  content +=
      Field("Message-ID", text::Concat("<", crypto::NewUuid(), "@", text::CutLast(from.Address, "@").After, ">"));
  content += Field("MIME-Version", "1.0");
  for (const auto& [name, value] : entity.Header) {
    content += Field(name, value);
  }
  content.append(LineEnd).append(entity.Content);
  // When the mail is sent, the closing dot is put right behind the content. Without a line end
  // before it, the server would take the dot for text and go on waiting.
  if (!content.ends_with(LineEnd)) {
    content += LineEnd;
  }
  return Envelope{from.Address, DistinctAddresses(to), std::move(content)};
}

}  // namespace lumeris::mail
