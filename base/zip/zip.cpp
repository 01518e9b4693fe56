/*
 * Reads zip archives through libzip. Opening duplicates the file's descriptor, hands the copy to
 * the library and describes all members at once; content is unpacked only as a reader is read.
 * Archive::State keeps the library's handle, which the readers depend on, together with the
 * descriptions.
 */
#include "base/zip/zip.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <zip.h>

#include "base/os/file.h"

namespace lumeris::zip {
namespace {

Error ErrorOf(zip_error_t& error) {
  return errors::Format("zip: %s", zip_error_strerror(&error));
}

// The type comes from the Unix mode if there is one, but a name that ends in a slash makes a
// directory whatever the mode says.
Member DescribeMember(zip_t* archive, uint64_t index) {
  const char* name = zip_get_name(archive, index, ZIP_FL_ENC_RAW);
  Member member{.Name = name != nullptr ? name : ""};
  // These values stand if the attributes cannot be had: the member then counts as a plain file
  // without known permissions.
  zip_uint8_t system = ZIP_OPSYS_DOS;
  zip_uint32_t attributes = 0;
  zip_file_get_external_attributes(archive, index, 0, &system, &attributes);
  if (system == ZIP_OPSYS_UNIX || system == ZIP_OPSYS_OS_X) {
    // For a link of mode 0120777 the low bits give the permissions 0777 and the rest the type.
    const mode_t mode = attributes >> 16;
    member.Permissions = mode & 07777;
    if (S_ISLNK(mode)) {
      member.Kind = Member::Type::Link;
    } else if (S_ISDIR(mode)) {
      member.Kind = Member::Type::Directory;
    }
  }
  if (member.Name.ends_with('/')) {
    member.Kind = Member::Type::Directory;
  }
  return member;
}

class MemberReader final : public io::Reader {
 public:
  explicit MemberReader(zip_file_t* file) : file(file, &zip_fclose) {}

  // Returns 0 at the end. A wrong checksum shows only once the content has been read through, so
  // bytes handed out earlier may belong to a damaged member.
  Result<size_t> Read(std::span<char> buffer) override {
    const zip_int64_t count = zip_fread(file.get(), buffer.data(), buffer.size());
    if (count < 0) {
      return ErrorOf(*zip_file_get_error(file.get()));
    }
    return count;
  }

 private:
  std::unique_ptr<zip_file_t, int (*)(zip_file_t*)> file;
};

}  // namespace

struct Archive::State {
  // Discarding closes the archive without writing anything back.
  std::unique_ptr<zip_t, void (*)(zip_t*)> Handle{nullptr, &zip_discard};
  std::vector<Member> Members;
};

Archive::Archive(std::unique_ptr<State> state) : state(std::move(state)) {}
// These are defined here because destroying the state needs its full type, which the header only
// declares.
Archive::Archive(Archive&&) noexcept = default;
Archive& Archive::operator=(Archive&&) noexcept = default;
Archive::~Archive() = default;

Result<Archive> Archive::Open(const os::File& file) {
  os::Descriptor own(fcntl(file.GetDescriptor(), F_DUPFD_CLOEXEC, 0));
  if (!own) {
    return os::LastError("dup", file.Path());
  }
  auto state = std::make_unique<State>();
  int code = ZIP_ER_OK;
  state->Handle.reset(zip_fdopen(own.Get(), 0, &code));
  if (!state->Handle) {
    zip_error_t error;
    // Without an archive there is only a code, so an error object is made to get its text. The
    // text has to be formatted before the object is cleaned up.
    zip_error_init_with_code(&error, code);
    const Error described = ErrorOf(error);
    zip_error_fini(&error);
    return described;
  }
  std::ignore = own.Release();  // The library closes it.
  // Going by index keeps Members() in step with Read(), which takes the same index.
  const zip_int64_t count = zip_get_num_entries(state->Handle.get(), 0);
  for (zip_int64_t index = 0; index < count; ++index) {
    state->Members.push_back(DescribeMember(state->Handle.get(), index));
  }
  return Archive(std::move(state));
}

const std::vector<Member>& Archive::Members() const {
  return state->Members;
}

Result<std::unique_ptr<io::Reader>> Archive::Read(size_t index) const {
  zip_file_t* file = zip_fopen_index(state->Handle.get(), index, 0);
  if (file == nullptr) {
    return ErrorOf(*zip_get_error(state->Handle.get()));
  }
  return std::make_unique<MemberReader>(file);
}

}  // namespace lumeris::zip
