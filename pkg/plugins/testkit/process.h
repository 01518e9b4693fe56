#pragma once

#include <string>

#include "base/os/file.h"
#include "base/testkit/sandbox.h"

namespace lumeris::plugins::testkit {

/// Writes a program, and returns its path.
inline std::string WriteExecutable(const lumeris::testkit::TempFolder& folder, std::string_view name,
                                   const std::string& script) {
  std::string path = folder.Write(name, "#!/bin/sh\n" + script + "\n");
  MUST(os::ChangePermissions(path, 0755));
  return path;
}

/// The script of a plug-in that shares no code with us. testdata/plugin.py tells which services there are and what they
/// answer.
inline std::string PeerScript(const std::string& services) {
  return "exec /usr/bin/python3 " + MUST(os::WorkingDirectory()) + "/pkg/plugins/testkit/testdata/plugin.py " +
         services;
}

}  // namespace lumeris::plugins::testkit
