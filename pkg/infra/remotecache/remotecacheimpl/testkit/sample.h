#pragma once

#include <array>
#include <map>
#include <optional>
#include <vector>

#include "base/json/value.h"
#include "base/time/time.h"

namespace lumeris::remotecache::testkit {

/// A record with a field of every kind. Its description is here too, so only one file of a program includes this.
struct Sample {
  bool Flag = false;
  int8_t Small = 0;
  uint64_t Large = 0;
  double Fraction = 0;
  std::string Hidden;
  Bytes Data;
  Time When;
  std::array<int32_t, 2> Pair{};
  std::optional<int64_t> Maybe;
  std::map<int64_t, std::vector<std::string>> Lists;
  json::Value Document;
  std::vector<Sample> Children;

  bool operator==(const Sample&) const = default;
};

DESCRIBE(Sample, FIELD(Flag), FIELD(Small), FIELD(Large), FIELD(Fraction), FIELD(Hidden, .json = "-"), FIELD(Data),
         FIELD(When), FIELD(Pair), FIELD(Maybe), FIELD(Lists), FIELD(Document), FIELD(Children));

}  // namespace lumeris::remotecache::testkit
