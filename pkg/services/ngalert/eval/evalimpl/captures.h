#pragma once

#include <cstddef>
#include <map>
#include <string_view>
#include <vector>

#include "pkg/services/ngalert/eval/eval.h"

namespace lumeris::ngalert::eval {

/// All numbers that an evaluation saw, to be found by the labels of a series. Thanks to indexes, a search among many
/// takes little more time than among few.
class Captures {
 public:
  explicit Captures(std::vector<NumberValueCapture> all);
  Captures(const Captures&) = delete;
  Captures& operator=(const Captures&) = delete;

  /// Those that stand behind a series, in their order: all whose labels are its own, or more, or fewer.
  std::vector<const NumberValueCapture*> Behind(const data::Labels& series);

 private:
  using Texts = std::vector<std::string_view>;
  using Indexes = std::vector<size_t>;

  /// The numbers whose labels have the same names.
  struct Group {
    Indexes Members;
    /// By the names that the group shares with a series, then by their values. Made by the first search that needs it.
    std::map<Texts, std::map<Texts, Indexes>> ByValues;
  };

  static Texts NamesOf(const data::Labels& labels);
  static Texts ValuesOf(const data::Labels& labels, const Texts& names);

  const std::vector<NumberValueCapture> captures;
  std::map<Texts, Group> groups;
};

}  // namespace lumeris::ngalert::eval
