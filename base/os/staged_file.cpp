/*
 * Puts new content in a target's place through a staging file that is renamed over it. Create
 * opens that file exclusively and sets its owner and mode, Fill writes, syncs and closes it, and
 * Publish renames it. ReplaceFile keeps this order so that the content is on disk before the
 * target's name leads to it.
 */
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
  // With permissions of its own, nobody else may read it before it has its owner.
  const unsigned atFirst = staging.Permissions ? 0600 : 0644;
  const auto create = [&] { return File::Open(path, O_WRONLY | O_CREAT | O_EXCL, atFirst); };
  Result<File> created = create();
  // O_EXCL refuses a name that exists, even as a link. The second attempt's failure goes to the
  // caller.
  if (created.Is(ErrExist)) {
    TRY(Remove(path));
    created = create();
  }
  // From here on the destructor removes the file when a step fails.
  StagedFile made(TRY(std::move(created)), target);
  const int descriptor = made.file.GetDescriptor();
  // Owner before mode, since a chown may clear set-ID bits.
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

Result<FileInfo> StagedFile::Fill(std::string_view content) {
  TRY(file.Write(content));
  TRY(file.Sync());
  FileInfo info = TRY(file.Stat());
  TRY(file.Close());
  return info;
}

Result<> StagedFile::Publish() {
  TRY(Rename(file.Path(), target));
  staged = false;
  return {};
}

Result<> ReplaceFile(std::string_view path, std::string_view content, const Staging& staging) {
  StagedFile file = TRY(StagedFile::Create(path, staging));
  TRY(file.Fill(content));
  TRY(file.Publish());
  // The rename is an entry in the folder, which lasts only once the folder is synced.
  return TRY(File::Open(path::Dir(path), O_RDONLY | O_DIRECTORY, 0)).Sync();
}

}  // namespace lumeris::os
