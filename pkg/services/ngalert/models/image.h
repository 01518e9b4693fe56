#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/records/records.h"
#include "base/time/time.h"

namespace lumeris::ngalert::models {

inline constexpr errors::Named ErrImageMissing{"image not found"};

/// A row of the table "alert_image": the screenshot of an alert's panel.
struct Image {
  int64_t ID = 0;
  std::string Token;  ///< By which alerts refer to it.
  std::string Path;   ///< The file on this server; may be empty.
  std::string URL;    ///< Where everybody can fetch it; may be empty.
  Time CreatedAt;
  Time ExpiresAt;

  static std::string_view TableName() { return "alert_image"; }

  void ExtendDuration(Duration duration) { ExpiresAt = ExpiresAt + duration; }
  bool HasExpired(const Time& now) const { return now > ExpiresAt; }

  bool HasPath() const { return !Path.empty(); }
  bool HasURL() const { return !URL.empty(); }
};
RECORD(Image);

}  // namespace lumeris::ngalert::models
