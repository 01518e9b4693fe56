/*
 * Fetches the body as a text first and only then creates the file, so a failed call leaves none
 * behind.
 */
#include "base/os/scratch_file.h"
#include "suite/restclient/client.h"

namespace lumeris::restclient {

Result<Answer<std::optional<os::File>>> APIClient::Download(const Context& ctx, const Operation& operation,
                                                            const Arguments& arguments) const {
  Answer<std::string> text = TRY(Call<std::string>(ctx, operation, arguments));
  Answer<std::optional<os::File>> answer{.Response = std::move(text.Response)};
  if (!text.Value.empty()) {
    os::File file = TRY(os::CreateScratchFile("HttpClientFile"));
    TRY(file.Write(text.Value));
    // Writing left the position at the end, where a reader would find nothing.
    TRY(file.SeekTo(0));
    answer.Value = std::move(file);
  }
  return answer;
}

}  // namespace lumeris::restclient
