#pragma once

#include <memory>
#include <string>
#include <vector>

#include "pkg/infra/log/output.h"

namespace lumeris::testkit {

/// While it lives, keeps the records of all named loggers, of every level, in place of the configured outputs.
///
///   testkit::LogCapture capture;
///   ...
///   EXPECT_THAT(capture.Lines(), Contains(R"(logger=sqlstore level=info msg="Connecting to DB" dbtype=sqlite3)"));
class LogCapture {
 public:
  LogCapture();
  LogCapture(const LogCapture&) = delete;
  LogCapture& operator=(const LogCapture&) = delete;
  ~LogCapture();

  /// The records so far in the text format, without time stamp and line break.
  std::vector<std::string> Lines() const;

  /// How many of them contain this. With [database] log_queries each SQL statement is one.
  int CountLinesWith(std::string_view text) const;

  /// The records so far that have this message, each as its printed values by key.
  std::vector<std::map<std::string, std::string>> Find(std::string_view message) const;

 private:
  struct Keeper;

  std::shared_ptr<Keeper> keeper;
  std::vector<log::FilteredOutput> replaced;
};

}  // namespace lumeris::testkit
