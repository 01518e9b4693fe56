#pragma once

#include <string>
#include <vector>

#include "pkg/components/dashdiffs/json_lines.h"

namespace lumeris::dashdiffs {

/// A run of changed lines inside a block.
struct BasicSummary {
  std::string Key;
  ChangeType Change = ChangeType::Same;
  int64_t LineStart = 0;  ///< A `JSONLine::LineNum`, as everywhere here.
  int64_t LineEnd = 0;    ///< Of the line after the run.
};
RECORD(BasicSummary);

/// A scalar that changed inside a block.
struct BasicChange {
  std::string Key;
  json::Value Old;
  json::Value New;
  ChangeType Change = ChangeType::Same;
  int64_t LineStart = 0;
  int64_t LineEnd = 0;  ///< 0 if it is a single line.
};
RECORD(BasicChange);

/// What became of one top-level member.
struct BasicBlock {
  std::string Title;
  json::Value Old;  ///< Like `New`, null unless it is a scalar.
  json::Value New;
  ChangeType Change = ChangeType::Same;
  std::vector<BasicChange> Changes{};
  std::vector<BasicSummary> Summaries{};
  int64_t LineStart = 0;
  int64_t LineEnd = 0;
};
RECORD(BasicBlock);

/// The changes that the lines of the documents show, by top-level member.
std::vector<BasicBlock> Summarize(const Delta& document);

}  // namespace lumeris::dashdiffs
