/*
 * Folds the lines of a comparison into one block for each changed top-level member, in a single
 * pass. Lines at indentation 1 open and finish blocks. Deeper ones count only while the open block
 * is one that has changed inside, where they become changes of single scalars or summaries of
 * whole runs. This relies on the order in which `FormatLines` sends lines: brackets in pairs, and
 * an old form directly before its new one.
 */
#include "pkg/components/dashdiffs/summary.h"

#include <optional>
#include <utility>

namespace lumeris::dashdiffs {

DESCRIBE(BasicSummary, FIELD(Key), FIELD(Change), FIELD(LineStart), FIELD(LineEnd));

DESCRIBE(BasicChange, FIELD(Key), FIELD(Old), FIELD(New), FIELD(Change), FIELD(LineStart), FIELD(LineEnd));

DESCRIBE(BasicBlock, FIELD(Title), FIELD(Old), FIELD(New), FIELD(Change), FIELD(Changes), FIELD(Summaries),
         FIELD(LineStart), FIELD(LineEnd));

namespace {

class BasicDiff {
 public:
  void Add(const JSONLine& line) {
    if (line.Indent == 1) {
      HandleTopLevelChange(line);
    } else if (line.Indent > 1 && block && block->Change == ChangeType::Same) {
      HandleInnerChange(line);
    }
  }

  std::vector<BasicBlock> Take() { return std::move(blocks); }

 private:
  void HandleTopLevelChange(const JSONLine& line) {
    // Only a closing bracket can begin like this, as a member's text starts with its quoted key.
    // Those of added, deleted, old and new values are passed over, since the opening line has
    // already told the change.
    if (line.Text.starts_with(']') || line.Text.starts_with('}')) {
      if (line.Change == ChangeType::Same) {
        // Must come before `Finish`, which takes away the block that the summary goes into.
        CloseSummary(line);
        Finish();
      }
      return;
    }
    switch (line.Change) {
      case ChangeType::Same:
        Begin(line);
        return;
      case ChangeType::Added:
      case ChangeType::Deleted:
        Begin(line);
        // The value of a deleted member goes here too; `Old` is filled only for a member that was
        // replaced.
        block->New = line.Val;
        block->LineStart = line.LineNum;
        Finish();
        return;
      case ChangeType::Old:
        Begin(line);
        block->Old = line.Val;
        block->LineStart = line.LineNum;
        return;
      case ChangeType::New:
        block->New = line.Val;
        block->LineEnd = line.LineNum;
        Finish();
        return;
      case ChangeType::Unchanged:
        return;
    }
  }

  /// Takes a line from inside a top-level member that has changed inside.
  void HandleInnerChange(const JSONLine& line) {
    // Only an unchanged line or the end of the block ends a run. The `Same` brackets between two
    // changes do not.
    if (line.Change == ChangeType::Unchanged) {
      CloseSummary(line);
    } else if (!line.Key.empty() && !line.Val.IsNull() && !summary) {
      HandleSingleLineChange(line);
    } else {
      if (!line.Key.empty()) {
        lastKey = line.Key;
        lastIndent = line.Indent;
      }
      if (line.Change != ChangeType::Same && !summary) {
        // With "tags" last seen at indentation 3, an added element at 4 is summed up under "tags",
        // but one at 2 lies outside it and gets the block's title.
        const bool isBelowKey = !lastKey.empty() && line.Indent >= lastIndent;
        summary = {.Key = isBelowKey ? lastKey : block->Title, .Change = line.Change, .LineStart = line.LineNum};
      }
    }
  }

  void HandleSingleLineChange(const JSONLine& line) {
    const BasicChange change{.Key = line.Key, .Change = line.Change, .LineStart = line.LineNum};
    if (line.Change == ChangeType::Old) {
      pending = change;
      pending->Old = line.Val;
    } else if (line.Change != ChangeType::New) {
      block->Changes.push_back(change);
      block->Changes.back().New = line.Val;
    } else if (pending) {
      pending->New = line.Val;
      pending->LineEnd = line.LineNum;
      block->Changes.push_back(*std::exchange(pending, std::nullopt));
    }
  }

  void CloseSummary(const JSONLine& line) {
    if (summary) {
      summary->LineEnd = line.LineNum;
      block->Summaries.push_back(*std::exchange(summary, std::nullopt));
    }
  }

  void Begin(const JSONLine& line) {
    block = {.Title = line.Key, .Change = line.Change};
    lastKey.clear();
    pending.reset();
  }

  void Finish() { blocks.push_back(*std::exchange(block, std::nullopt)); }

  std::vector<BasicBlock> blocks;
  std::optional<BasicBlock> block;      // Until it is complete.
  std::optional<BasicChange> pending;   // An old form that waits for its new one.
  std::optional<BasicSummary> summary;  // Of the run that has not ended yet.
  std::string lastKey;                  // That of the last line which was no change by itself,
  int64_t lastIndent = 0;               // and where it stood.
};

}  // namespace

std::vector<BasicBlock> Summarize(const Delta& document) {
  BasicDiff summary;
  FormatLines(document, [&](const JSONLine& line) { summary.Add(line); });
  return summary.Take();
}

}  // namespace lumeris::dashdiffs
