/*
 * Builds a plug-in's record in steps. `ReadManifest` checks and completes what the JSON says, and
 * `MakePlugin` adds the addresses, which depend on origin, type, folder and id.
 * `SetDefaultNavigation` fills in an app's slugs and default page. `JoinApp` puts a plug-in under
 * the addresses of the app around it, and needs an app that has gone through `MakePlugin`.
 */
#include "pkg/plugins/manager/loader/record.h"

#include "base/json/json.h"
#include "base/os/file.h"
#include "base/text/path.h"
#include "base/text/slug.h"
#include "base/text/strings.h"
#include "pkg/util/url.h"

namespace lumeris::plugins::loader {
namespace {

/// The URL path of a picture that the manifest names relative to its own folder.
std::string PicturePath(const std::string& picture, const Plugin& plugin, std::string_view defaultLogo) {
  // Needs `BaseURL` to be set. An empty path, the default logo and what already lies under the
  // base URL stay as they are.
  if (picture.empty() || picture == defaultLogo || picture.starts_with(plugin.BaseURL)) {
    return picture;
  }
  const Result<url::URL> address = url::Parse(picture);
  // An absolute URL is kept. The rest, also what can't be parsed, is joined: `img/a.svg` becomes
  // `public/app/plugins/panel/core/img/a.svg`.
  return address && address->IsAbs() ? picture : path::Join(plugin.BaseURL, picture);
}

}  // namespace

Result<JSONData> ReadManifest(const std::string& path) {
  if (!text::AsciiEqualFold(path::Ext(path), ".json")) {
    return errors::New("invalid plugin.json filepath was provided");
  }
  os::File file = TRY(os::File::Open(path));
  JSONData manifest;
  TRY(json::UnmarshalFirst(file, manifest));
  if (manifest.ID.empty() || !manifest.Type.IsValid()) {
    return errors::New("did not find valid type or id properties in plugin.json");
  }

  if (manifest.ID == "zephrin-piechart-panel") {
    // Replaces any name that the manifest gives for this id.
    manifest.Name = "Pie Chart (old)";
  }
  if (manifest.Dependencies.ZephrinVersion.empty()) {
    manifest.Dependencies.ZephrinVersion = "*";
  }
  for (Includes& include : manifest.Includes) {
    if (include.Role.Empty()) {
      include.Role = roletype::RoleViewer;
    }
  }
  return manifest;
}

std::shared_ptr<Plugin> MakePlugin(JSONData manifest, Class origin, std::string directory) {
  auto plugin = std::make_shared<Plugin>(std::move(manifest));
  plugin->Class = std::move(origin);
  plugin->PluginDir = std::move(directory);

  const std::string& type = plugin->Type.String();
  if (plugin->IsCorePlugin()) {
    // Core plug-ins go by the name of their folder and others by their id, so renaming a core
    // folder changes its addresses.
    const std::string_view folder = path::Base(plugin->PluginDir);
    plugin->BaseURL = path::Join("public/app/plugins", type, folder);
    plugin->Module = path::Join("app/plugins", type, folder, "module");
  } else {
    plugin->BaseURL = path::Join("public/plugins", plugin->ID);
    plugin->Module = path::Join("plugins", plugin->ID, "module");
  }

  const std::string defaultLogo = text::Concat("public/img/icn-", type, ".svg");
  for (std::string* logo : {&plugin->Info.Logos.Small, &plugin->Info.Logos.Large}) {
    *logo = logo->empty() ? defaultLogo : PicturePath(*logo, *plugin, defaultLogo);
  }
  // Unlike a logo, a screenshot without a path gets no default and stays empty.
  for (Screenshots& screenshot : plugin->Info.Screenshots) {
    screenshot.Path = PicturePath(screenshot.Path, *plugin, defaultLogo);
  }
  return plugin;
}

void SetDefaultNavigation(Plugin& app) {
  for (Includes& include : app.Includes) {
    // Comes before the check of `DefaultNav`, so that the other includes get their slug too.
    if (include.Slug.empty()) {
      include.Slug = text::Slugify(include.Name);
    }
    if (!include.DefaultNav) {
      continue;
    }
    if (include.Type == "page") {
      // A later default include overwrites an earlier one. `My Page` in `app` gives
      // `/plugins/app/page/my-page`.
      app.DefaultNavURL = path::Join("/plugins", app.ID, "page", include.Slug);
    } else if (include.Type == "dashboard") {
      if (std::string url = include.DashboardURLPath(); !url.empty()) {
        app.DefaultNavURL = std::move(url);
      } else {
        // An address set by an earlier include stays in place.
        app.Logger().Warn("Included dashboard is missing a UID field");
      }
    }
  }
}

void JoinApp(Plugin& plugin, const Plugin& app) {
  // An app in `/x/app` and a plug-in in `/x/app/datasource` leave `/datasource`, which makes the
  // module `plugins/app/datasource/module`. Backslashes of Windows paths become slashes, as the
  // result is part of a URL.
  const std::string folder = text::ReplaceAll(text::TrimPrefix(plugin.PluginDir, app.PluginDir), "\\", "/");
  const std::string_view root = app.IsCorePlugin() ? "app/plugins/app/" : "plugins/";
  plugin.IncludedInAppID = app.ID;
  plugin.BaseURL = app.BaseURL;
  plugin.Module = util::JoinURLFragments(text::Concat(root, app.ID), folder) + "/module";
}

}  // namespace lumeris::plugins::loader
