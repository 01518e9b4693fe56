#pragma once

// What keeps a test apart from the others on its machine.

#include <optional>
#include <string>

namespace lumeris::testkit {

/// A new folder that is removed with all that it holds.
class TempFolder {
 public:
  TempFolder();
  TempFolder(const TempFolder&) = delete;
  TempFolder& operator=(const TempFolder&) = delete;
  ~TempFolder();

  const std::string& Path() const { return path; }

  /// The path of an entry below the folder.
  std::string operator/(std::string_view name) const;

  /// Writes a file, making the folders above it, and returns its path.
  std::string Write(std::string_view name, std::string_view content) const;

 private:
  std::string path;
};

/// Sets or unsets an environment variable, and puts it back.
class ScopedEnv {
 public:
  ScopedEnv(std::string name, const std::optional<std::string>& value);
  ScopedEnv(const ScopedEnv&) = delete;
  ScopedEnv& operator=(const ScopedEnv&) = delete;
  ~ScopedEnv();

 private:
  void Assign(const std::optional<std::string>& value) const;

  std::string name;
  std::optional<std::string> before;
};

/// A TCP port of the loopback host on which nobody listens. It stays reserved while this process lives: the system
/// hands it to nobody else, but a server that sets SO_REUSEADDR, as all do, can listen on it.
int FreePort();

}  // namespace lumeris::testkit
