/*
 * Loads a package and, recursively, those it imports from a map of paths to contents. The files of
 * a package are all parsed first, then their names are resolved and their imports loaded. Finished
 * packages are kept by directory, and the list of directories under way turns an import cycle into
 * an error instead of endless recursion.
 */
#include <algorithm>

#include "base/cue/parser.h"
#include "base/text/path.h"

namespace lumeris::cue {
namespace {

class Loader {
 public:
  Loader(const LoadConfig& config, const Overlay& files) : config(config), files(files) {}

  Result<std::shared_ptr<const Parsed>> Package(const std::string& directory, std::string_view name) {
    if (std::ranges::find(underWay, directory) != underWay.end()) {
      return errors::Format("packages import each other in %q", directory);
    }
    if (const auto known = loaded.find(directory); known != loaded.end()) {
      return known->second;
    }
    underWay.push_back(directory);
    auto package = std::make_shared<Parsed>();
    std::vector<ParsedFile> parsed;
    // The map is sorted, so the files of a directory lie close together. Those of its
    // subdirectories lie among them and are skipped.
    for (auto file = files.lower_bound(directory + "/"); file != files.end() && file->first.starts_with(directory);
         ++file) {
      if (path::Dir(file->first) != directory || path::Ext(file->first) != ".cue") {
        continue;
      }
      // Parsed expressions point to their Source, which must keep its address while Files grows.
      auto source = std::make_unique<Source>(file->first, file->second);
      ParsedFile body = TRY(Parse(*source));
      if (body.Package == name) {
        parsed.push_back(std::move(body));
        package->Files.push_back({.Source = std::move(source)});
      }
    }
    if (parsed.empty()) {
      return errors::Format("no files of package %q in %q", name, directory);
    }
    // Resolve looks into sibling files, so it has to wait for the loop above. There both lists
    // grow together, which pairs parsed[i] with Files[i].
    for (size_t i = 0; i < parsed.size(); ++i) {
      PackageFile& file = package->Files[i];
      TRY(Resolve(*file.Source, parsed[i], parsed));
      file.Body = parsed[i].Body;
      for (const ParsedFile::Import& import : parsed[i].Imports) {
        package->Packages.push_back(TRY_OR(
            Package(DirectoryOf(import.Path), path::Base(import.Path)),
            errors::Format("%s: import %q: %w", file.Source->PositionOf(import.Place).String(), import.Path, error)));
        // Keeps the order of the parsed imports, whose index is the slot that Resolve stores in
        // references.
        file.Imports.push_back(package->Packages.back().get());
      }
    }
    underWay.pop_back();
    loaded[directory] = package;
    return std::shared_ptr<const Parsed>(package);
  }

 private:
  // With the module path `m/app`, `m/app/x` is `x` under the module's root, while `m/apple` has no
  // slash at that place and is sought in cue.mod/pkg.
  std::string DirectoryOf(std::string_view import) const {
    const bool isOwn = !config.ModulePath.empty() && import.starts_with(config.ModulePath) &&
                       (import.size() == config.ModulePath.size() || import[config.ModulePath.size()] == '/');
    return isOwn ? path::Join(config.ModuleRoot, import.substr(config.ModulePath.size()))
                 : path::Join(config.ModuleRoot, "cue.mod/pkg", import);
  }

  const LoadConfig& config;
  const Overlay& files;
  std::map<std::string, std::shared_ptr<const Parsed>> loaded;
  std::vector<std::string> underWay;
};

}  // namespace

Result<Instance> Load(const LoadConfig& config, const Overlay& files) {
  return Instance(TRY(Loader(config, files).Package(path::Clean(config.Directory), config.Package)));
}

}  // namespace lumeris::cue
