#pragma once

#include <map>
#include <string>
#include <vector>

namespace lumeris::zip::testkit {

struct Entry {
  std::string Name;
  std::string Content;
  unsigned Mode = 0100644;  ///< With its type, as in stat(2). 0: the archive says that it was made on Windows.
};

/// Has Python make an archive, whatever the names.
void Write(const std::string& path, const std::vector<Entry>& entries);

/// Several at once, by path.
void Write(const std::map<std::string, std::vector<Entry>>& archives);

}  // namespace lumeris::zip::testkit
