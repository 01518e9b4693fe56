#pragma once

#include <forward_list>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

namespace lumeris::http {

/// The header fields of a message, in the order in which they were added. A name may stand many
/// times. Names are stored in canonical form ("Content-Type") and found without regard to case.
///
/// The header keeps its own copy of every text. The views that it hands out stay valid through later
/// changes, until it is cleared, assigned to or destroyed. Nothing is checked here: what can't travel
/// is dealt with where a message is written.
class Header {
 public:
  struct Field {
    std::string_view Name;
    std::string_view Value;

    bool operator==(const Field&) const = default;
  };

  Header() = default;
  Header(std::initializer_list<Field> initial);
  Header(const Header& other);
  Header& operator=(const Header& other);
  Header(Header&&) noexcept = default;
  Header& operator=(Header&&) noexcept = default;
  ~Header() = default;

  /// The first value of the name, or "" when there is none.
  std::string_view Get(std::string_view name) const;
  std::vector<std::string_view> Values(std::string_view name) const;
  bool Has(std::string_view name) const;
  /// Whether the comma-separated lists under the name hold the token, in any letter case:
  /// `HasToken("Connection", "upgrade")`.
  bool HasToken(std::string_view name, std::string_view token) const;

  void Add(std::string_view name, std::string_view value);
  /// `Add` that keeps the name's letter case, for peers that insist on theirs.
  void AddVerbatim(std::string_view name, std::string_view value);
  /// Replaces all values of the name.
  void Set(std::string_view name, std::string_view value);
  /// Takes over all fields of `other`; their names lose the values that they had here.
  void SetAll(const Header& other);
  void Del(std::string_view name);
  /// Removes everything, but keeps memory for the next message.
  void Clear();

  bool empty() const { return fields.empty(); }
  size_t size() const { return fields.size(); }
  std::vector<Field>::const_iterator begin() const { return fields.begin(); }
  std::vector<Field>::const_iterator end() const { return fields.end(); }

  bool operator==(const Header& other) const { return fields == other.fields; }

 private:
  /// Stores a field and returns where its name now stands.
  char* Append(std::string_view name, std::string_view value);

  std::vector<Field> fields;
  /// The texts, newest block first. No block grows beyond its capacity, so none ever moves.
  std::forward_list<std::string> blocks;
};

/// "content-type" becomes "Content-Type". A text that is no token stays as it is.
std::string CanonicalHeaderKey(std::string_view name);

/// Whether the byte may stand in a token (RFC 9110, section 5.6.2): a method, a field's name.
bool IsTokenByte(char byte);
bool IsToken(std::string_view text);

/// The text without the spaces and tabs around it.
std::string_view TrimBlanks(std::string_view text);

}  // namespace lumeris::http
