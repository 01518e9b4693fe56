/*
 * Replaces references in texts by environment variables and file contents. Each expander in the
 * table makes one pass, and a later pass also sees what an earlier one put in. A pass cuts the
 * text into pieces and marks the inserted ones, which lets ExpandVar keep them from the caller's
 * function. ExpandConfig runs the same passes over a whole document and writes the results back.
 */
#include "pkg/setting/expanders.h"

#include "base/os/environment.h"
#include "base/os/file.h"
#include "base/regex/regex.h"
#include "base/text/strings.h"

namespace lumeris::setting {
namespace {

struct Expander {
  std::string_view name;
  Result<std::string> (*expand)(std::string_view argument);
  // Whether references without an expander's name, such as "${NAME}", belong to it too.
  bool takesUnnamed = false;
};

Result<std::string> ExpandEnvironment(std::string_view name) {
  std::string value = os::GetEnv(name);
  // Shells know this one without exporting it.
  if (value.empty() && name == "HOSTNAME") {
    return os::Hostname();
  }
  return value;
}

Result<std::string> ExpandFile(std::string_view path) {
  const std::string content = TRY(os::ReadFile(path));
  return std::string(text::TrimSpace(content));
}

// In this order, so that a variable can name a file.
constexpr Expander Expanders[] = {{"env", ExpandEnvironment, true}, {"file", ExpandFile}};

/// What looks like a reference in this key, but is for its reader to fill in.
std::string_view PlaceholderOf(const ini::Section& section, const ini::Key& key) {
  // The empty text exempts nothing, since a reference is never empty.
  return section.Name() == "external_image_storage.webdav" && key.Name() == "public_url" ? "${file}" : "";
}

/// A stretch of a text.
struct Piece {
  std::string Text;
  bool IsInserted = false;  ///< A reference has put it in.
};

// Cuts each piece at this expander's references: with X set to 1, "a${X}b" becomes "a", an
// inserted "1" and "b". Each piece is searched on its own, so a reference is found only if it lies
// whole within one. The first failing expansion ends the pass.
Result<std::vector<Piece>> Apply(const Expander& expander, const std::vector<Piece>& pieces,
                                 std::string_view placeholder = {}) {
  // Group 1 is the expander's name, empty for "${NAME}", and group 2 the argument: "$__file{/a}"
  // gives "file" and "/a".
  static const regex::Regex Reference = regex::Regex::MustCompile(R"(\$(?:__(\w+))?\{([^}]+)\})");
  std::vector<Piece> expanded;
  for (const auto& [text, isInserted] : pieces) {
    size_t copied = 0;
    for (const regex::Match& reference : Reference.FindAll(text)) {
      const bool isOwn = reference[1] == expander.name || (reference[1].empty() && expander.takesUnnamed);
      if (isOwn && reference[0] != placeholder) {
        // Holds the references skipped since the last cut as well, because only an expanded one
        // moves the mark forward. The piece inherits its flag, so text from an earlier pass stays
        // marked as inserted.
        expanded.push_back({text.substr(copied, reference.Begin() - copied), isInserted});
        expanded.emplace_back().IsInserted = true;
        expanded.back().Text = TRY(expander.expand(reference[2]));
        copied = reference.End();
      }
    }
    expanded.push_back({text.substr(copied), isInserted});
  }
  return expanded;
}

std::string Joined(const std::vector<Piece>& pieces) {
  std::string text;
  for (const Piece& piece : pieces) {
    text += piece.Text;
  }
  return text;
}

}  // namespace

Result<std::string> ExpandVar(std::string_view text, const std::function<std::string(std::string_view)>& rest) {
  std::vector<Piece> pieces{{std::string(text)}};
  for (const Expander& expander : Expanders) {
    pieces = TRY_OR(Apply(expander, pieces),
                    errors::Format("got error while expanding expander %s: %w", expander.name, error));
  }
  for (Piece& piece : pieces) {
    // The function gets the original text in fragments, one call for each: "x${A}y" leads to calls
    // with "x" and "y". Fragments may be empty.
    if (rest && !piece.IsInserted) {
      piece.Text = rest(piece.Text);
    }
  }
  return Joined(pieces);
}

Result<> ExpandConfig(const ini::Document& document) {
  // The passes form the outer loop, so variables are replaced in the whole document before any
  // file is read. On an error, the values already replaced stay replaced.
  for (const Expander& expander : Expanders) {
    for (const ini::Section& section : document.Sections()) {
      for (const ini::Key& key : section.Keys()) {
        const Result<std::vector<Piece>> expanded = Apply(expander, {{key.Value()}}, PlaceholderOf(section, key));
        if (!expanded) {
          return errors::Format("got error while expanding %s.%s with expander '%s': %w", section.Name(), key.Name(),
                                expander.name, expanded.Err());
        }
        // Keys are handles into the document, so this changes it although it is passed as const.
        key.SetValue(Joined(*expanded));
      }
    }
  }
  return {};
}

}  // namespace lumeris::setting
