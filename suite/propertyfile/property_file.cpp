#include "suite/propertyfile/property_file.h"

#include <fcntl.h>

#include "base/io/io.h"
#include "base/os/accounts.h"
#include "base/os/environment.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "suite/propertyfile/lines.h"

namespace lumeris::propertyfile {
namespace {

/// Only a file that does not exist counts as missing. Taking an unreadable one for empty would lose its other keys. A
/// link isn't followed: root changes files in folders of other users, who must not get copies of what only root may
/// read.
Result<std::string> ReadToChange(std::string_view path) {
  Result<os::File> found = os::File::Open(path, O_RDONLY | O_NOFOLLOW, 0);
  if (found.Is(os::ErrNotExist)) {
    return std::string();
  }
  os::File file = TRY(std::move(found));
  return io::ReadAll(file);
}

Result<> Replace(std::string_view path, std::string_view content, const Attributes& attributes) {
  os::Staging staging{.Permissions = attributes.Permissions, .Name = text::Concat(path::Base(path), ".tmp")};
  if (!attributes.User.empty()) {
    staging.NewOwner = TRY(os::LookupOwner(attributes.User, attributes.Group));
  }
  return os::ReplaceFile(path, content, staging);
}

}  // namespace

Result<> LoadPropertyFile(std::string_view path, Properties& data) {
  if (!os::Stat(path)) {
    return {};
  }
  const std::string content = TRY(os::ReadFile(path));
  Properties read = TRY_OR(Parse(content), errors::Format("%s: %w", path, error));
  read.merge(data);
  data = std::move(read);
  return {};
}

Result<> LoadEnvFile(std::string_view path, std::span<const std::string_view> keys) {
  Properties data;
  TRY_OR(LoadPropertyFile(path, data),
         errors::New(text::Format("TZRM61051-E The environment config file is the wrong format: %s", path), error));
  for (const std::string_view key : keys) {
    if (const auto found = data.find(key); found != data.end()) {
      TRY(os::SetEnv(key, found->second));
    }
  }
  return {};
}

Result<> UpdatePropertyFile(std::string_view path, const Properties& newValues, const Attributes& attributes) {
  const std::string content = TRY(ReadToChange(path));
  return Replace(path, TRY_OR(Update(content, newValues), errors::Format("%s: %w", path, error)), attributes);
}

Result<> DeletePropertyLine(std::string_view path, std::string_view key, const Attributes& attributes) {
  const std::string content = TRY(ReadToChange(path));
  return Replace(path, TRY_OR(Delete(content, key), errors::Format("%s: %w", path, error)), attributes);
}

}  // namespace lumeris::propertyfile
