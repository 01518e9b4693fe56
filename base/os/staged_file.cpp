#include "base/os/staged_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/crypto/random.h"
#include "base/text/path.h"
#include "base/text/strings.h"

namespace lumeris::os {

Result<StagedFile> StagedFile::Create(std::string_view target, const Staging& staging) {
  const std::string path = staging.Name.empty() ? text::Concat(target, ".", crypto::RandomText(16))
                                                : path::Join(path::Dir(target), staging.Name);
  if (const Result<> removed = Remove(path); !removed.Is(ErrNotExist)) {
    TRY(removed);
  }
  // Nobody else may read it before it has its owner.
  const unsigned atFirst = staging.Permissions ? 0600 : 0644;
  StagedFile made(TRY(File::Open(path, O_WRONLY | O_CREAT | O_EXCL, atFirst)), target);
  const int descriptor = made.file.GetDescriptor();
  if (staging.NewOwner && fchown(descriptor, staging.NewOwner->User, staging.NewOwner->Group) < 0) {
    return LastError("chown", path);
  }
  if (staging.Permissions && fchmod(descriptor, *staging.Permissions) < 0) {
    return LastError("chmod", path);
  }
  return made;
}

StagedFile::~StagedFile() {
  if (staged) {
    Remove(file.Path()).Ignore();
  }
}

Result<> StagedFile::Publish() {
  TRY(file.Sync());
  TRY(file.Close());
  TRY(Rename(file.Path(), target));
  staged = false;
  return TRY(File::Open(path::Dir(target), O_RDONLY | O_DIRECTORY, 0)).Sync();
}

Result<> ReplaceFile(std::string_view path, std::string_view content, const Staging& staging) {
  StagedFile file = TRY(StagedFile::Create(path, staging));
  TRY(file.Content().Write(content));
  return file.Publish();
}

}  // namespace lumeris::os
