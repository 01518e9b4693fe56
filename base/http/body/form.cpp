/*
 * Turns the body and query of a request into one form, stored on the request. The body is read
 * first into a local form; `Complete` then adds the query and stores the result even if the body
 * failed. In a multipart body, fields become strings, while the contents of files go one after
 * another into a shared spool, where each file remembers its range. Both draw on one allowance, so
 * every field leaves less memory for files.
 */
#include "base/http/body/form.h"

#include <algorithm>

#include "base/http/body/spool.h"
#include "base/http/content/content_type.h"
#include "base/http/multipart/reader.h"

namespace lumeris::http {
namespace {

// Parts without a name count too, although they take nothing from the allowance.
constexpr size_t MaxParts = 1000;

class SpoolReader final : public io::Reader {
 public:
  // Sharing the spool keeps the content alive after the form is gone, and a position of its own
  // lets several readers work side by side.
  SpoolReader(std::shared_ptr<const Spool> spool, uint64_t offset, uint64_t size)
      : spool(std::move(spool)), position(offset), end(offset + size) {}

  Result<size_t> Read(std::span<char> buffer) override {
    if (position == end) {
      return 0;
    }
    // The cut at `end` matters because the next file's bytes follow directly in the spool.
    const size_t count = TRY(spool->ReadAt(buffer.first(std::min<uint64_t>(buffer.size(), end - position)), position));
    position += count;
    return count;
  }

 private:
  std::shared_ptr<const Spool> spool;
  uint64_t position;
  uint64_t end;
};

Result<std::string> ReadWithin(io::Reader& reader, size_t limit) {
  auto content = io::ReadAll(reader, limit);
  return content.Is(io::ErrTooLarge) ? ErrFormTooLarge : std::move(content);
}

Result<> AddEncodedBody(const Request& request, Form& form) {
  const bool submits = request.Method == "POST" || request.Method == "PUT" || request.Method == "PATCH";
  // Returning here leaves the body unread, so that a handler can still read it as something else.
  if (!submits || !request.Body || !request.Header.Has("Content-Type")) {
    return {};
  }
  if (TRY(ParseMediaType(request.Header.Get("Content-Type"))).Type != "application/x-www-form-urlencoded") {
    return {};
  }
  return form.Fields.AddEncoded(TRY(ReadWithin(*request.Body, MaxFormMemory)));
}

/// Adds the query to what the body gave, whether or not that went well, and stores the form.
Result<> Complete(Request& request, Form form, Result<> fromBody) {
  Result<> fromQuery = form.Fields.AddEncoded(request.URL.RawQuery);
  request.Form = std::make_shared<const Form>(std::move(form));
  // If both failed, the error of the body is the one reported.
  return fromBody ? fromQuery : fromBody;
}

}  // namespace

/// Fills a form from a multipart body, within one allowance of memory for all its parts.
class FormReader {
 public:
  FormReader(Form& form, size_t maxMemory) : form(form), allowance(maxMemory) {}

  Result<> ReadBody(const Request& request) {
    // A malformed content type becomes an empty one and so ends as `ErrNotMultipart`.
    const MediaType type = ParseMediaType(request.Header.Get("Content-Type")).Or({});
    if (type.Type != "multipart/form-data" || type.Param("boundary").empty() || !request.Body) {
      return ErrNotMultipart;
    }
    form.IsMultipart = true;
    // The limit has to be in place before the first file is written to the spool.
    TRY(spool->LimitMemory(allowance));

    multipart::Reader parts(*request.Body, type.Param("boundary"));
    size_t count = 0;
    // `parts` is also the reader of the current part's content, so a part must be dealt with
    // before the next is asked for.
    while (auto part = TRY(parts.Next())) {
      if (++count > MaxParts) {
        return ErrFormTooLarge;
      }
      if (!part->Name.empty()) {
        TRY(part->FileName.empty() ? AddField(*part, parts) : AddFile(std::move(*part), parts));
      }
    }
    return {};
  }

 private:
  Result<> AddField(const multipart::Part& part, io::Reader& content) {
    // With 100 bytes allowed, a field "a" of 60 bytes takes 61 and leaves 39, so a second one like
    // it already fails while being read.
    std::string value = TRY(ReadWithin(content, allowance));
    TRY(Spend(part.Name.size() + value.size()));
    form.Fields.Add(part.Name, std::move(value));
    return {};
  }

  Result<> AddFile(multipart::Part part, io::Reader& content) {
    // The header stays in memory with the file's record, so it is paid for, unlike the content,
    // which can go to disk.
    for (const Header::Field& field : part.Header) {
      TRY(Spend(field.Name.size() + field.Value.size()));
    }
    FormFile file;
    file.Name = std::move(part.Name);
    file.FileName = std::move(part.FileName);
    file.Header = std::move(part.Header);
    file.spool = spool;
    // Must be taken before copying, when the spool's size is still where this file begins. After a
    // first file of 4 bytes, the second starts at 4.
    file.offset = spool->Size();
    file.Size = TRY(io::Copy(*spool, content));
    form.Files.push_back(std::move(file));
    return {};
  }

  /// Takes bytes that must stay in memory off the allowance. The files make room for them, by going to disk.
  Result<> Spend(size_t bytes) {
    // Checked before subtracting, since the unsigned allowance would wrap around.
    if (bytes > allowance) {
      return ErrFormTooLarge;
    }
    allowance -= bytes;
    return spool->LimitMemory(allowance);
  }

  Form& form;
  size_t allowance;
  std::shared_ptr<Spool> spool = std::make_shared<Spool>();
};

std::unique_ptr<io::Reader> FormFile::Open() const {
  return std::make_unique<SpoolReader>(spool, offset, Size);
}

const FormFile* Form::File(std::string_view name) const {
  const auto found =
      std::find_if(Files.begin(), Files.end(), [name](const FormFile& file) { return file.Name == name; });
  return found == Files.end() ? nullptr : &*found;
}

Result<> ParseForm(Request& request) {
  if (request.Form) {
    return {};
  }
  Form form;
  Result<> fromBody = AddEncodedBody(request, form);
  return Complete(request, std::move(form), std::move(fromBody));
}

Result<> ParseMultipartForm(Request& request, size_t maxMemory) {
  // A form left by `ParseForm` doesn't count as done: it is replaced by one that is read as
  // multipart.
  if (request.Form && request.Form->IsMultipart) {
    return {};
  }
  Form form;
  Result<> fromBody = FormReader(form, maxMemory).ReadBody(request);
  if (fromBody.Is(ErrNotMultipart)) {
    // The query is still made available, but the caller learns only that the body wasn't
    // multipart.
    ParseForm(request).Ignore();
    return fromBody;
  }
  return Complete(request, std::move(form), std::move(fromBody));
}

}  // namespace lumeris::http
