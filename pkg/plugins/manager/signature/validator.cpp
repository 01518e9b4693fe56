/*
 * Decides from a plug-in's status, class and parent whether it may be loaded. `Validate` first
 * accepts a valid signature, then lets a child take over its parent's, then waves core and bundled
 * plug-ins through, and finally turns the remaining statuses into errors, except for permitted
 * unsigned ones.
 */
#include "pkg/plugins/manager/signature/validator.h"

#include <algorithm>

namespace lumeris::plugins::signature {

Result<> Validator::Validate(Plugin& plugin) const {
  // This comes before the parent is considered, so a child with a valid signature keeps it even if
  // its parent was modified.
  if (plugin.Signature.IsValid()) {
    logger.Debug("Plugin has valid signature", "id", plugin.ID);
    return {};
  }
  // The lock gives null when there is no parent or it no longer exists; the plug-in is then judged
  // on its own. The parent's signature is copied as it stands, so it must be settled before its
  // children are validated.
  if (const std::shared_ptr<Plugin> root = plugin.Parent.lock()) {
    if (plugin.IsCorePlugin() || plugin.Signature.IsInternal()) {
      logger.Debug("Not setting descendant plugin's signature to that of root since it's core or internal", "plugin",
                   plugin.ID, "signature", plugin.Signature, "isCore", plugin.IsCorePlugin());
    } else {
      logger.Debug("Setting descendant plugin's signature to that of root", "plugin", plugin.ID, "root", root->ID,
                   "signature", plugin.Signature, "rootSignature", root->Signature);
      // The three fields are replaced together, and the change stays even if the plug-in is
      // refused below.
      plugin.Signature = root->Signature;
      plugin.SignatureType = root->SignatureType;
      plugin.SignatureOrg = root->SignatureOrg;
      if (plugin.Signature.IsValid()) {
        logger.Debug("Plugin has valid signature (inherited from root)", "id", plugin.ID);
        return {};
      }
    }
  }
  if (plugin.IsCorePlugin() || plugin.IsBundledPlugin()) {
    return {};
  }

  if (plugin.Signature == SignatureInvalid) {
    logger.Debug("Plugin has an invalid signature", "pluginID", plugin.ID);
  } else if (plugin.Signature == SignatureModified) {
    logger.Debug("Plugin has a modified signature", "pluginID", plugin.ID);
  } else if (plugin.Signature == SignatureUnsigned) {
    if (CanLoadPlugin(plugin)) {
      logger.Warn("Permitting unsigned plugin. This is not recommended", "pluginID", plugin.ID, "pluginDir",
                  plugin.PluginDir);
      return {};
    }
    logger.Debug("Plugin is unsigned", "pluginID", plugin.ID);
  } else {
    logger.Debug("Plugin has an unrecognized plugin signature state", "pluginID", plugin.ID, "signature",
                 plugin.Signature);
    // The error carries an empty status in place of the unknown one, which appears only in the
    // log.
    return errors::Of(SignatureError{.PluginID = plugin.ID, .SignatureStatus = {}});
  }
  return errors::Of(SignatureError{.PluginID = plugin.ID, .SignatureStatus = plugin.Signature});
}

/// Whether the plug-in may be loaded if it is unsigned.
bool Validator::CanLoadPlugin(const Plugin& plugin) const {
  // Ids are compared exactly. Neither setting helps an invalid or modified plug-in, because only
  // the unsigned branch asks here.
  return cfg.DevMode || std::ranges::count(cfg.PluginsAllowUnsigned, plugin.ID) != 0;
}

}  // namespace lumeris::plugins::signature
