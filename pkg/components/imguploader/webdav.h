#pragma once

#include "base/http/round_tripper.h"
#include "pkg/components/imguploader/imguploader.h"

namespace lumeris::imguploader {

struct WebdavSettings {
  /// Of the collection to put images into.
  std::string URL;
  /// For basic authentication; none when empty.
  std::string Username;
  std::string Password;
  /// What is handed out, with the file's name in place of each "${file}" or else appended. When empty, the URL that the
  /// image was put to, without any user and password.
  std::string PublicURL;
};

/// Stores every image under a random name that ends in ".png". Only the status 201 counts as stored.
std::unique_ptr<ImageUploader> NewWebdavUploader(WebdavSettings settings, http::Sender transport);

}  // namespace lumeris::imguploader
