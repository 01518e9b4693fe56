/*
 * Fills the date format, browser logging and geomap settings, and gives the records their JSON
 * names. Each reader takes its section from the raw document in Cfg, which must be loaded by then,
 * and stores the result in the same Cfg. The readers do not depend on each other's order. An
 * unknown timezone or a malformed base layer is logged and replaced or left out, so neither is
 * returned to the caller as an error.
 */
#include "pkg/setting/frontend.h"

#include "base/json/json.h"
#include "base/time/zone.h"
#include "pkg/setting/readers.h"

namespace lumeris::setting {

// JSON names are spelled out because they differ from the members' names: Millisecond is written
// as "millisecond".
DESCRIBE(DateFormatIntervals, FIELD(Millisecond, .json = "millisecond"), FIELD(Second, .json = "second"),
         FIELD(Minute, .json = "minute"), FIELD(Hour, .json = "hour"), FIELD(Day, .json = "day"),
         FIELD(Month, .json = "month"), FIELD(Year, .json = "year"));

DESCRIBE(DateFormats, FIELD(FullDate, .json = "fullDate"), FIELD(UseBrowserLocale, .json = "useBrowserLocale"),
         FIELD(Interval, .json = "interval"), FIELD(DefaultTimezone, .json = "defaultTimezone"),
         FIELD(DefaultWeekStart, .json = "defaultWeekStart"));

DESCRIBE(Sentry, FIELD(Enabled, .json = "enabled"), FIELD(DSN, .json = "dsn"),
         FIELD(CustomEndpoint, .json = "customEndpoint"), FIELD(SampleRate, .json = "sampleRate"),
         FIELD(EndpointRPS, .json = "-"), FIELD(EndpointBurst, .json = "-"));

DESCRIBE(ZephrinJavascriptAgent, FIELD(Enabled, .json = "enabled"), FIELD(CustomEndpoint, .json = "customEndpoint"),
         FIELD(EndpointRPS, .json = "-"), FIELD(EndpointBurst, .json = "-"),
         FIELD(ErrorInstrumentalizationEnabled, .json = "errorInstrumentalizationEnabled"),
         FIELD(ConsoleInstrumentalizationEnabled, .json = "consoleInstrumentalizationEnabled"),
         FIELD(WebVitalsInstrumentalizationEnabled, .json = "webVitalsInstrumentalizationEnabled"),
         FIELD(ApiKey, .json = "apiKey"));

namespace {

// The fallback for both the timezone and the first day of the week. It is no zone name, so
// ReadTimezone must accept it before it tries to load a zone.
constexpr std::string_view LeftToBrowser = "browser";

std::string ReadTimezone(const Cfg& cfg, const ini::Key& key) {
  const std::string name = key.MustWord(LeftToBrowser);
  if (name == LeftToBrowser) {
    return name;
  }
  // The zone is loaded only to check that it exists; what is kept is its name. A name that fails
  // gives a warning and "browser".
  if (const Result<const Zone*> zone = Zone::Load(name); !zone) {
    cfg.Logger.Warn("Unknown timezone as default_timezone", "err", zone.Err());
    return std::string(LeftToBrowser);
  }
  return name;
}

Sentry ReadSentry(const ini::Section& section) {
  // Designated initialisers must follow the order in which the record declares its fields, so a
  // new field goes in at its declared place. The arguments of the Must calls are the fallbacks;
  // the DSN has none.
  return {.Enabled = section.Key("enabled").MustBool(true),
          .DSN = section.Key("sentry_dsn").Value(),
          .CustomEndpoint = section.Key("custom_endpoint").MustString("/log"),
          .SampleRate = section.Key("sample_rate").MustFloat64(0),
          .EndpointRPS = section.Key("log_endpoint_requests_per_second_limit").MustInt(3),
          .EndpointBurst = section.Key("log_endpoint_burst_limit").MustInt(15)};
}

// Shares the keys for enabling, endpoint and limits with ReadSentry, and the fallbacks too except
// for the endpoint. A change to one of the shared fallbacks probably belongs in both.
ZephrinJavascriptAgent ReadAgent(const ini::Section& section) {
  return {.Enabled = section.Key("enabled").MustBool(true),
          .CustomEndpoint = section.Key("custom_endpoint").MustString("/log-zephrin-javascript-agent"),
          .EndpointRPS = section.Key("log_endpoint_requests_per_second_limit").MustInt(3),
          .EndpointBurst = section.Key("log_endpoint_burst_limit").MustInt(15),
          .ErrorInstrumentalizationEnabled = section.Key("instrumentations_errors_enabled").MustBool(true),
          .ConsoleInstrumentalizationEnabled = section.Key("instrumentations_console_enabled").MustBool(true),
          .WebVitalsInstrumentalizationEnabled = section.Key("instrumentations_webvitals_enabled").MustBool(true),
          .ApiKey = section.Key("api_key").Value()};
}

// Valid JSON is not enough: "[1]" and "5" give an error that names the kind found. "null" passes
// and yields a null value, which the setting allows.
Result<json::Value> ParseObject(std::string_view text) {
  const json::Value value = TRY(json::Unmarshal<json::Value>(text));
  if (!value.IsObject() && !value.IsNull()) {
    return errors::Format("expected an object, found %s", json::KindName(value.GetKind()));
  }
  return value;
}

}  // namespace

void ReadDateFormats(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("date_formats");
  DateFormats& formats = cfg.DateFormats;
  formats.FullDate = section.Key("full_date").MustString("YYYY-MM-DD HH:mm:ss");
  formats.Interval.Millisecond = section.Key("interval_millisecond").MustString("HH:mm:ss.SSS");
  formats.Interval.Second = section.Key("interval_second").MustString("HH:mm:ss");
  formats.Interval.Minute = section.Key("interval_minute").MustString("HH:mm");
  formats.Interval.Hour = section.Key("interval_hour").MustString("MM-DD HH:mm");
  formats.Interval.Day = section.Key("interval_day").MustString("YYYY-MM-DD");
  formats.Interval.Month = section.Key("interval_month").MustString("YYYY-MM");
  // Fixed, as the one format here that no key sets.
  formats.Interval.Year = "YYYY";
  formats.UseBrowserLocale = section.Key("use_browser_locale").MustBool(false);
  formats.DefaultTimezone = ReadTimezone(cfg, section.Key("default_timezone"));
  formats.DefaultWeekStart = section.Key("default_week_start").MustWord(LeftToBrowser);
}

void ReadFrontendLogging(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("log.frontend");
  // Only the record of the chosen provider is filled; the other keeps the defaults of its
  // declaration, so it stays as if never configured. Whatever is not "zephrin" ends in the branch
  // for Sentry.
  if (section.Key("provider").In("sentry", {"sentry", "zephrin"}) == "zephrin") {
    cfg.ZephrinJavascriptAgent = ReadAgent(section);
  } else {
    cfg.Sentry = ReadSentry(section);
  }
}

void ReadGeomapSettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("geomap");
  // Read before the base layer, so that it is set even when the function returns early or the
  // layer is malformed.
  cfg.GeomapEnableCustomBaseLayers = section.Key("enable_custom_baselayers").MustBool(true);
  const std::string written = section.Key("default_baselayer_config").String();
  // No text means no layer, and the setting stays null. Without this check the empty text would go
  // to the parser, which would reject it as invalid JSON and cause an error in the log.
  if (written.empty()) {
    return;
  }
  if (const Result<json::Value> layer = ParseObject(written)) {
    cfg.GeomapDefaultBaseLayerConfig = *layer;
  } else {
    // The layer is not assigned here, so it keeps the value it had before, and start-up can go on
    // without it.
    cfg.Logger.Error("Error reading json from default_baselayer_config", "error", layer.Err());
  }
}

}  // namespace lumeris::setting
