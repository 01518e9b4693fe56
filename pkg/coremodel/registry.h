#pragma once

#include <array>
#include <memory>

#include "base/records/records.h"
#include "corvane/lineage.h"

namespace lumeris::coremodel {

/// A kind of document that the console itself defines: its schemas, and a record after the current one.
class Coremodel {
 public:
  Coremodel(std::unique_ptr<const corvane::Lineage> lineage, corvane::SyntacticVersion current,
            const records::Type& model)
      : lineage(std::move(lineage)), current(current), model(model) {}

  const corvane::Lineage& Lineage() const { return *lineage; }
  const corvane::Schema& CurrentSchema() const { return *MUST(lineage->Schema(current)); }
  /// A new, empty record.
  records::Box EmptyModel() const { return records::Box(model); }

 private:
  std::unique_ptr<const corvane::Lineage> lineage;
  corvane::SyntacticVersion current;
  const records::Type& model;
};

/// The core models. Immutable.
class Base {
 public:
  /// Throws when an embedded schema is faulty. The library must outlive the registry.
  explicit Base(const corvane::Library& library);

  std::array<const Coremodel*, 2> All() const { return {&dashboard, &pluginmeta}; }
  const Coremodel& Dashboard() const { return dashboard; }
  const Coremodel& Pluginmeta() const { return pluginmeta; }

 private:
  Coremodel dashboard;
  Coremodel pluginmeta;
};

/// The process's own, of the shared library. The server asks for it while it starts, so that a faulty schema ends that.
const Base& NewBase();

}  // namespace lumeris::coremodel
