/*
 * Turns a delta tree into the lines of one merged JSON text, numbered for the old and the new
 * document at once. The walk follows the old value: parts without a delta are printed as
 * unchanged, and deltas are laid out where their old index puts them. The `open` stack gives the
 * indentation, tells arrays from objects and counts down to the last comma. A line is built
 * between `NewLine` and `CloseLine`, which numbers it and passes it on, so no list of lines is
 * kept.
 */
#include "pkg/components/dashdiffs/json_lines.h"

#include "base/text/format.h"
#include "base/text/numbers.h"
#include "base/text/quote.h"
#include "base/text/strings.h"

namespace lumeris::dashdiffs {

DESCRIBE(JSONLine, FIELD(LineNum, .json = "line"), FIELD(LeftLine, .json = "leftLine"),
         FIELD(RightLine, .json = "rightLine"), FIELD(Indent, .json = "indent"), FIELD(Text, .json = "text"),
         FIELD(Change, .json = "changeType"), FIELD(Key, .json = "key"), FIELD(Val, .json = "value"));

namespace {

class JSONFormatter {
 public:
  JSONFormatter(const std::function<void(const JSONLine&)>& take, Layout layout)
      : take(take), isForTerminal(layout == Layout::Terminal) {}

  void Format(const Delta& document) {
    PrintBrace('{');
    PrintInner(document);
    PrintBrace('}');
  }

 private:
  struct Container {
    bool IsArray;
    int64_t Left;  ///< How many of its old parts are still to be printed; the last of them gets no comma.
  };

  /// The members or elements of two containers.
  void PrintInner(const Delta& container) {
    const json::Value& old = container.Old;
    size_t next = 0;
    const auto printUnchangedUntil = [&](size_t end) {
      for (; next < end; ++next) {
        PrintPart(old, next, ChangeType::Unchanged);
      }
    };
    open.push_back({old.IsArray(), static_cast<int64_t>(old.Size())});
    for (const Delta& delta : container.Inner) {
      // The deltas must come in ascending order of `OldIndex`. For an added part that index is
      // only the place to stop at: with 2, the old parts 0 and 1 come first, then the new part,
      // and `next` stays 2 so that old part 2 is still printed.
      printUnchangedUntil(delta.OldIndex);
      PrintDelta(delta);
      next += delta.What == Delta::Kind::Added || delta.What == Delta::Kind::Arrived ? 0 : 1;
    }
    printUnchangedUntil(old.Size());
    open.pop_back();
  }

  void PrintDelta(const Delta& delta) {
    // Kept by value, since printing a nested part pushes onto `open` and may move its elements.
    // Putting it back makes a delta count for at most one old part: with 2 left, both forms of a
    // modified part count down to 1 and get a comma.
    const int64_t left = open.back().Left;
    const std::string oldName = open.back().IsArray ? ElementName(delta.OldIndex) : delta.Name;
    const std::string newName = open.back().IsArray ? ElementName(delta.NewIndex) : delta.Name;
    switch (delta.What) {
      case Delta::Kind::Added:
        PrintRecursive(newName, delta.New, ChangeType::Added);
        open.back().Left = left;
        return;
      case Delta::Kind::Deleted:
        PrintRecursive(oldName, delta.Old, ChangeType::Deleted);
        return;
      case Delta::Kind::Modified:
        PrintRecursive(oldName, delta.Old, ChangeType::Old);
        open.back().Left = left;
        PrintRecursive(newName, delta.New, ChangeType::New);
        return;
      case Delta::Kind::Object:
      case Delta::Kind::Array:
        // `PrintInner` pushes and pops its own container, so both brackets have the same
        // indentation and the comma is counted against the parent.
        PrintOpening(oldName, delta.Old, ChangeType::Same);
        PrintInner(delta);
        PrintClosing(delta.Old, ChangeType::Same);
        return;
      case Delta::Kind::Moved:
        PrintRecursive(oldName, delta.Old, ChangeType::Deleted);
        // On a page the added form is left to the `Arrived` case, at the new place.
        if (isForTerminal) {
          open.back().Left = left;
          PrintRecursive(newName, delta.Old, ChangeType::Added);
        }
        return;
      case Delta::Kind::Arrived:
        if (!isForTerminal) {
          PrintRecursive(newName, delta.New, ChangeType::Added);
          open.back().Left = left;
        }
        return;
    }
  }

  void PrintPart(const json::Value& container, size_t index, ChangeType change) {
    if (container.IsArray()) {
      PrintRecursive(ElementName(index), container.At(index), change);
    } else {
      const json::Member& member = container.Members()[index];
      PrintRecursive(member.Key(), member.GetValue(), change);
    }
  }

  void PrintRecursive(std::string_view name, const json::Value& value, ChangeType change) {
    if (!value.IsArray() && !value.IsObject()) {
      NewLine(change);
      PrintKey(name);
      PrintValue(value);
      PrintComma();
      CloseLine();
      return;
    }
    PrintOpening(name, value, change);
    open.push_back({value.IsArray(), static_cast<int64_t>(value.Size())});
    for (size_t i = 0; i < value.Size(); ++i) {
      PrintPart(value, i, change);
    }
    open.pop_back();
    PrintClosing(value, change);
  }

  void PrintOpening(std::string_view name, const json::Value& container, ChangeType change) {
    NewLine(change);
    PrintKey(name);
    line.Text += container.IsArray() ? '[' : '{';
    CloseLine();
  }

  void PrintClosing(const json::Value& container, ChangeType change) {
    NewLine(change);
    line.Text += container.IsArray() ? ']' : '}';
    PrintComma();
    CloseLine();
  }

  /// Prints the first or the last line of the whole document.
  void PrintBrace(char brace) {
    NewLine(ChangeType::Same);
    line.Text += brace;
    CloseLine();
  }

  std::string ElementName(size_t index) const { return isForTerminal ? text::FormatUint(index) : ""; }

  std::string Quoted(std::string_view text) const {
    return isForTerminal ? text::Quote(text) : text::Concat("\"", text, "\"");
  }

  void PrintKey(std::string_view name) {
    if (!open.back().IsArray) {
      line.Key = name;
      line.Text = text::Concat(Quoted(name), ": ");
    } else if (isForTerminal) {
      line.Text = text::Concat(name, ": ");
    }
  }

  void PrintValue(const json::Value& value) {
    if (const auto text = value.AsString()) {
      line.Val = value;
      line.Text += Quoted(*text);
    } else if (const auto number = value.AsDouble()) {
      line.Val = *number;
      text::AppendFloat(line.Text, *number, text::FloatLayout::General);
    } else {
      // A null becomes a text so that `Val` is null only on lines that end in a bracket.
      // `Summarize` relies on this to tell scalars from containers.
      line.Val = value.IsNull() ? json::Value("null") : value;
      line.Text += value.IsNull() ? "null" : value.String();
    }
  }

  void PrintComma() {
    // Of 2 old parts the first leaves 1 and gets a comma, the second leaves 0 and gets none. An
    // added part behind them goes down to -1, also without a comma, so the count must be signed.
    if (--open.back().Left > 0) {
      line.Text += ',';
    }
  }

  void NewLine(ChangeType change) { line = {.Indent = static_cast<int64_t>(open.size()), .Change = change}; }

  void CloseLine() {
    const ChangeType change = line.Change;
    if (change != ChangeType::Added && change != ChangeType::New) {
      line.LeftLine = ++leftLine;
    }
    if (change != ChangeType::Deleted && change != ChangeType::Old) {
      line.RightLine = ++rightLine;
    }
    line.LineNum = ++lineCount;
    // The next line overwrites this object, so the taker must copy what it wants to keep.
    take(line);
  }

  const std::function<void(const JSONLine&)>& take;
  const bool isForTerminal;
  std::vector<Container> open;
  JSONLine line;
  int64_t lineCount = 0;
  int64_t leftLine = 0;
  int64_t rightLine = 0;
};

}  // namespace

void FormatLines(const Delta& document, const std::function<void(const JSONLine&)>& take, Layout layout) {
  JSONFormatter(take, layout).Format(document);
}

}  // namespace lumeris::dashdiffs
