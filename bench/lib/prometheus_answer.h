#pragma once

#include <string>

#include "base/text/format.h"

namespace lumeris {

/// What Prometheus answers to a query over a range: series of the same length.
inline std::string MakePrometheusAnswer(int seriesCount, int pointCount) {
  std::string answer = R"({"status":"success","data":{"resultType":"matrix","result":[)";
  for (int series = 0; series < seriesCount; ++series) {
    answer += text::Format(R"(%s{"metric":{"__name__":"load","instance":"host-%d:9100","job":"node"},"values":[)",
                           series == 0 ? "" : ",", series);
    for (int point = 0; point < pointCount; ++point) {
      answer += text::Format(R"(%s[%d,"%v"])", point == 0 ? "" : ",", 1'650'000'000 + 15 * point,
                             (series * 7919 + point * 104'729) % 1'000'003 / 1000.0);
    }
    answer += "]}";
  }
  return answer + "]}}";
}

}  // namespace lumeris
