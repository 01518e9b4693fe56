#pragma once

#include <optional>
#include <vector>

#include "base/http/request.h"
#include "base/http/response.h"

/// Recorded HTTP exchanges. Functions that take a message read its body, and leave one that can be read again.
namespace lumeris::experimental::storage {

struct Entry {
  http::Request Request;
  http::Response Response;

  /// Whether `incoming` has this entry's method, URL and body, and the same first value for each of its header fields.
  bool Match(http::Request& incoming);
};

/// Usable from any thread.
class Storage {
 public:
  virtual ~Storage() = default;

  virtual Result<> Add(http::Request& request, http::Response& response) = 0;
  /// Removes the first entry that matches. False when there is none, or when it could not be removed, which is logged.
  virtual bool Delete(http::Request& request) = 0;
  /// In the order in which they were added. One whose request is invalid is logged and left out.
  virtual std::vector<Entry> Entries() = 0;
  /// The response of the first entry that matches.
  virtual std::optional<http::Response> Match(http::Request& request) = 0;
};

}  // namespace lumeris::experimental::storage
