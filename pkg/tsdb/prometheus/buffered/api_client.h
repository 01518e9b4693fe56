#pragma once

#include <functional>
#include <string>
#include <vector>

#include "pkg/tsdb/prometheus/client/client.h"

namespace lumeris::json {
class Reader;
}

namespace lumeris::buffered {

/// Points that share their labels.
struct Series {
  data::Labels Labels;
  std::vector<Time> Times;
  std::vector<double> Values;  ///< One for each time.
};

/// What an expression has given.
struct Answer {
  std::string ResultType;      ///< "matrix", "vector", "scalar" or "string"; empty when there is no result.
  std::vector<Series> Result;  ///< The series of a vector have one point each. A scalar is one point without labels.
  std::string Text;            ///< The result, if it is a string.
  std::vector<std::string> Warnings;
};

struct Exemplar {
  data::Labels Labels;
  double Value = 0;
  Time Timestamp;
};

struct ExemplarSeries {
  data::Labels Labels;
  std::vector<Exemplar> Exemplars;
};

/// Asks the query API of a Prometheus server and decodes its answers completely. Whatever the server answers but a
/// result is an `APIError`.
class APIClient {
 public:
  Result<Answer> Query(const Context& ctx, const prometheus::client::Call& call) const;
  Result<std::vector<ExemplarSeries>> QueryExemplars(const Context& ctx, const prometheus::client::Call& call) const;

 private:
  friend Result<APIClient> CreateClient(http::Sender transport, std::string url);

  APIClient(http::Sender transport, std::string url) : doer{.Transport = std::move(transport)}, url(std::move(url)) {}

  Result<http::Response> Send(const Context& ctx, const prometheus::client::Call& call) const;
  /// Hands the answer's data to `readData`, and returns its warnings.
  Result<std::vector<std::string>> Ask(const Context& ctx, const prometheus::client::Call& call,
                                       const std::function<void(json::Reader&)>& readData) const;

  http::Client doer;
  std::string url;
};

/// Fails when the URL can't be read.
Result<APIClient> CreateClient(http::Sender transport, std::string url);

}  // namespace lumeris::buffered
