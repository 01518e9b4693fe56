/*
 * Turns the settings into the outputs that the loggers write to. ReadLoggingConfig closes the
 * earlier outputs, reads the section of each mode with [log] as its fallback, and hands the
 * finished set to SetOutputs. What it made is also kept in OpenOutputs, whose list Reload and
 * Close walk through under its mutex. Trouble is told through the Report of the root logger, and
 * its weight differs: an unknown level becomes Error, a file that cannot be opened is skipped, and
 * an unknown mode fails the call.
 */
#include "pkg/infra/log/config.h"

#include <cstdlib>
#include <mutex>

#include "base/text/path.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "pkg/infra/log/file_output.h"
#include "pkg/infra/log/log.h"
#include "pkg/infra/log/stream_output.h"
#include "pkg/infra/log/syslog_output.h"
#include "pkg/util/strings.h"

namespace lumeris::log {
namespace {

using Filters = decltype(FilteredOutput::Filters);

/// The outputs that the configuration made and that are not closed yet.
struct OpenOutputs {
  std::mutex mutex;
  std::vector<std::shared_ptr<Output>> outputs;

  static OpenOutputs& Instance() {
    // Never deleted, so it can still be used while static objects are destroyed at the end of the
    // program.
    static auto* instance = new OpenOutputs;
    return *instance;
  }

  void Add(std::shared_ptr<Output> output) {
    std::scoped_lock lock(mutex);
    outputs.push_back(std::move(output));
  }
};

const Logger& Root() {
  static const auto* root = new Logger;
  return *root;
}

// Names must match in lower case. ReadLoggingConfig lowers the level keys first, but ReadFilters
// passes words as written, so f:DEBUG is reported and gets Error.
Level ThresholdNamed(std::string_view name) {
  static constexpr std::pair<std::string_view, Level> Thresholds[] = {
      {"trace", Level::Debug}, {"debug", Level::Debug}, {"info", Level::Info},
      {"warn", Level::Warn},   {"error", Level::Error}, {"critical", Level::Error}};
  for (const auto& [known, threshold] : Thresholds) {
    if (name == known) {
      return threshold;
    }
  }
  Root().Report("Unknown log level", "level", name);
  return Level::Error;
}

/// Reads words of the form logger:level. A word that begins with # or ; is a comment, and so is the word after such a
/// sign that stands alone.
Filters ReadFilters(const ini::Section& section) {
  Filters filters;
  const std::vector<std::string> words = util::SplitString(section.Key("filters").String());
  for (size_t i = 0; i < words.size(); ++i) {
    const std::string& word = words[i];
    if (word == "#" || word == ";") {
      ++i;
    } else if (const auto parts = text::Split(word, ":"); parts.size() > 1 && word[0] != '#' && word[0] != ';') {
      // Further parts are ignored and a later word replaces an earlier one: after g:debug
      // g:critical:x the logger g has Error.
      filters[parts[0]] = ThresholdNamed(parts[1]);
    }
  }
  return filters;
}

FileOptions ReadFileOptions(const ini::Section& section, Formatter format, std::string_view logsPath) {
  const FileOptions usual;
  // The limit is a power of two: 2 gives 4 bytes and the usual 28 gives 268435456. Below 0 or from
  // 63 on, where the shift would leave the positive range of int64_t, the limit is 0, which means
  // none.
  const int64_t sizeShift = section.Key("max_size_shift").MustInt(28);
  return {.Filename = section.Key("file_name").MustString(path::Join(logsPath, "tessaly.log")),
          .Format = format,
          .Rotate = section.Key("log_rotate").MustBool(usual.Rotate),
          .Maxlines = section.Key("max_lines").MustInt(usual.Maxlines),
          .Maxsize = sizeShift >= 0 && sizeShift < 63 ? int64_t{1} << sizeShift : 0,
          .Daily = section.Key("daily_rotate").MustBool(usual.Daily),
          .Maxdays = section.Key("max_days").MustInt(usual.Maxdays)};
}

/// Null when the file cannot be had.
std::shared_ptr<Output> OpenFile(const FileOptions& options) {
  const std::string folder = path::Dir(options.Filename);
  if (const Result<> made = os::MakeDirectories(folder, 0777); !made) {
    Root().Report("Failed to create directory", "dpath", folder, "err", made.Err());
    return nullptr;
  }
  auto file = std::make_shared<FileLogWriter>(options);
  if (const Result<> opened = file->Init(); !opened) {
    Root().Report("Failed to initialize file handler", "dpath", folder, "err", opened.Err());
    return nullptr;
  }
  return file;
}

std::shared_ptr<Output> ConnectToSyslog(const ini::Section& section, Formatter format) {
  auto syslog = std::make_shared<SysLogHandler>(SyslogOptions{.Network = section.Key("network").String(),
                                                              .Address = section.Key("address").String(),
                                                              .Facility = section.Key("facility").MustString("local7"),
                                                              .Tag = section.Key("tag").String(),
                                                              .Format = format});
  if (const Result<> connected = syslog->Init(); !connected) {
    Root().Report("Failed to init syslog log handler", "error", connected.Err());
    // Does not return, but first closes the outputs of the modes before this one.
    ExitWithFailure();
  }
  return syslog;
}

/// Null for a mode that is to be left out.
Result<std::shared_ptr<Output>> MakeOutput(std::string_view mode, const ini::Section& section,
                                           std::string_view logsPath) {
  const Formatter format = FormatterNamed(section.Key("format").MustWord());
  if (mode == "console") {
    return std::make_shared<StreamOutput>(StreamOutput::StandardOutput, format);
  }
  if (mode == "file") {
    return OpenFile(ReadFileOptions(section, format, logsPath));
  }
  if (mode == "syslog") {
    return ConnectToSyslog(section, format);
  }
  // An error rather than null, so an unknown mode stops the whole configuration.
  return errors::Format("Handler is uninitialized for mode %q", mode);
}

Result<ini::Section> SectionOfMode(const ini::Document& settings, std::string_view mode) {
  Result<ini::Section> section = settings.GetSection(text::Concat("log.", mode));
  if (!section) {
    Root().Report("Unknown log mode", "mode", mode);
    return errors::Format("failed to get config section log. %s: %w", mode, section.Err());
  }
  return section;
}

}  // namespace

Result<> ReadLoggingConfig(std::span<const std::string> modes, std::string_view logsPath,
                           const ini::Document& settings) {
  TRY(Close());
  const ini::Section common = settings.Section("log");
  if (!common.Key("enabled").MustBool(true)) {
    return {};
  }
  const std::string commonLevel = text::ToLower(common.Key("level").MustWord("info"));
  const Filters commonFilters = ReadFilters(common);

  std::vector<FilteredOutput> outputs;
  for (const std::string& written : modes) {
    const std::string_view mode = text::TrimSpace(written);
    const ini::Section section = TRY(SectionOfMode(settings, mode));
    FilteredOutput output;
    // The mode's own level comes first, then that of [log], then info.
    output.Threshold = ThresholdNamed(text::ToLower(section.Key("level").MustWord(commonLevel)));
    output.Filters = ReadFilters(section);
    // insert leaves present keys alone, so a filter of the mode wins over one of [log] for the
    // same logger: b:warn here beats b:debug there.
    output.Filters.insert(commonFilters.begin(), commonFilters.end());
    output.Target = TRY(MakeOutput(mode, section, logsPath));
    if (output.Target) {
      // Registered at once, so Close also reaches it when a later mode makes this function return
      // early.
      OpenOutputs::Instance().Add(output.Target);
      outputs.push_back(std::move(output));
    }
  }
  if (!outputs.empty()) {
    SetOutputs(std::move(outputs));
    logging::SetDefault(Root());
  }
  return {};
}

Result<> Reload() {
  OpenOutputs& open = OpenOutputs::Instance();
  std::scoped_lock lock(open.mutex);
  for (const auto& output : open.outputs) {
    TRY(output->Reload());
  }
  return {};
}

Result<> Close() {
  OpenOutputs& open = OpenOutputs::Instance();
  std::scoped_lock lock(open.mutex);
  Result<> first;
  // The list is emptied before closing, so a second Close has nothing to do and succeeds.
  for (const auto& output : std::exchange(open.outputs, {})) {
    // Close runs for each output in any case; the condition merely decides whether its result is
    // kept, which ends with the first failure.
    if (Result<> closed = output->Close(); first.Ok()) {
      first = std::move(closed);
    }
  }
  return first;
}

void ExitWithFailure() {
  // std::exit does not destroy the local objects of its callers, so the outputs are closed here.
  // Close locks the mutex of OpenOutputs, which the caller must therefore not hold.
  Close().Ignore();
  std::exit(EXIT_FAILURE);
}

}  // namespace lumeris::log
