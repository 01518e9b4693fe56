/*
 * Describes the settings forms of several notification channels as lists of options. Each option
 * starts as a `NotifierOption` with its texts and its property name, and passes through a helper
 * such as `Input` or `Select`, which sets the kind of element. A form is built anew on each call,
 * so callers may change what they get. `Joined` puts a form together from several lists.
 */
#include "pkg/services/alerting/forms.h"

namespace lumeris::alerting::forms {
namespace {

// Both priorities of the Pushover form offer these. The values are texts, even though they look
// like numbers, and run from the most urgent to the least.
std::vector<SelectOption> PushoverPriorities() {
  return {{"2", "Emergency"}, {"1", "High"}, {"0", "Normal"}, {"-1", "Low"}, {"-2", "Lowest"}};
}

// Shared by the sounds for alerting and for OK. The first entry is the name the service is given,
// the second what the user reads, so only the second may be reworded freely.
std::vector<SelectOption> PushoverSounds() {
  return {{"default", "Default"},
          {"pushover", "Pushover"},
          {"bike", "Bike"},
          {"bugle", "Bugle"},
          {"cashregister", "Cashregister"},
          {"classical", "Classical"},
          {"cosmic", "Cosmic"},
          {"falling", "Falling"},
          {"gamelan", "Gamelan"},
          {"incoming", "Incoming"},
          {"intermission", "Intermission"},
          {"magic", "Magic"},
          {"mechanical", "Mechanical"},
          {"pianobar", "Pianobar"},
          {"siren", "Siren"},
          {"spacealarm", "Spacealarm"},
          {"tugboat", "Tugboat"},
          {"alien", "Alien"},
          {"climb", "Climb"},
          {"persistent", "Persistent"},
          {"echo", "Echo"},
          {"updown", "Updown"},
          {"none", "None"}};
}

}  // namespace

// Overwrites the element and the type but leaves `Secure` as the caller set it. An option can thus
// be secure and still be typed as plain text, as the tokens and keys below are.
NotifierOption Input(NotifierOption option) {
  option.Element = "input";
  option.InputType = "text";
  return option;
}

// Differs from `Input` with `Secure` set in that the type is "password" too. The option is secure
// even if the caller didn't ask for it.
NotifierOption Password(NotifierOption option) {
  option.Element = "input";
  option.InputType = "password";
  option.Secure = true;
  return option;
}

// Sets no `InputType`, which stays as it came; the same goes for `Checkbox` and `Select`.
NotifierOption TextArea(NotifierOption option) {
  option.Element = "textarea";
  return option;
}

NotifierOption Checkbox(NotifierOption option) {
  option.Element = "checkbox";
  return option;
}

// The choices replace any that the option already had, and keep their order.
NotifierOption Select(NotifierOption option, std::vector<SelectOption> choices) {
  option.Element = "select";
  option.SelectOptions = std::move(choices);
  return option;
}

// Keeps the order of the parts and of the options within them: `Email` and `SlackMessage` would
// give 2 + 6 = 8 options. Nothing is merged, so the parts should not share a property name.
Options Joined(std::initializer_list<Options> parts) {
  Options form;
  for (const Options& part : parts) {
    // Copies, because the elements of an initializer list are constant and can't be moved from.
    form.insert(form.end(), part.begin(), part.end());
  }
  return form;
}

// Only the addresses are required. They are one text with separators rather than a list, hence the
// larger field.
Options Email() {
  return {Checkbox({.Label = "Single email",
                    .Description = "Send a single email to all recipients",
                    .PropertyName = "singleEmail"}),
          TextArea({.Label = "Addresses",
                    .Description = R"(You can enter multiple email addresses using a ";" separator)",
                    .PropertyName = "addresses",
                    .Required = true})};
}

// The placeholders are mere examples and not defaults: both values are required and have to be
// typed in.
Options Kafka() {
  return {Input({.Label = "Kafka REST Proxy",
                 .Placeholder = "http://localhost:8082",
                 .PropertyName = "kafkaRestProxy",
                 .Required = true}),
          Input({.Label = "Topic", .Placeholder = "topic1", .PropertyName = "kafkaTopic", .Required = true})};
}

Options Line() {
  return {Input({.Label = "Token",
                 .Placeholder = "LINE notify token key",
                 .PropertyName = "token",
                 .Required = true,
                 .Secure = true})};
}

// The key is required, the severity isn't. The values of the severity are the lower-case words
// that PagerDuty's events use; the labels are only for display.
Options PagerDuty() {
  return {Input({.Label = "Integration Key",
                 .Placeholder = "Pagerduty Integration Key",
                 .PropertyName = "integrationKey",
                 .Required = true,
                 .Secure = true}),
          Select({.Label = "Severity", .PropertyName = "severity"},
                 {{"critical", "Critical"}, {"error", "Error"}, {"warning", "Warning"}, {"info", "Info"}})};
}

// The key and the token are required, and everything else may be left alone. Alerting and OK have
// separate priorities and sounds, so each pair needs property names of its own. Retry and expiry
// matter for the priority "2" alone, and their limits of 30 and 86400 seconds are told only in the
// placeholders. The fields of each option have to be named in the order of their declaration, or
// the code won't compile.
Options Pushover() {
  return {Input({.Label = "API Token",
                 .Placeholder = "Application token",
                 .PropertyName = "apiToken",
                 .Required = true,
                 .Secure = true}),
          Input({.Label = "User key(s)",
                 .Placeholder = "comma-separated list",
                 .PropertyName = "userKey",
                 .Required = true,
                 .Secure = true}),
          Input({.Label = "Device(s) (optional)",
                 .Placeholder = "comma-separated list; leave empty to send to all devices",
                 .PropertyName = "device"}),
          Select({.Label = "Alerting priority", .PropertyName = "priority"}, PushoverPriorities()),
          Select({.Label = "OK priority", .PropertyName = "okPriority"}, PushoverPriorities()),
          Input({.Label = "Retry (Only used for Emergency Priority)",
                 .Description = "How often (in seconds) the Pushover servers will send the same alerting or "
                                "OK notification to the user.",
                 .Placeholder = "minimum 30 seconds",
                 .PropertyName = "retry"}),
          Input({.Label = "Expire (Only used for Emergency Priority)",
                 .Description = "How many seconds the alerting or OK notification will continue to be retried.",
                 .Placeholder = "maximum 86400 seconds",
                 .PropertyName = "expire"}),
          Select({.Label = "Alerting sound", .PropertyName = "sound"}, PushoverSounds()),
          Select({.Label = "OK sound", .PropertyName = "okSound"}, PushoverSounds())};
}

// How a message looks and whom it mentions, but not where it goes, so a complete form needs
// further options beside these. None of them is required. As the descriptions say, an emoji takes
// precedence over an icon URL when both are given.
Options SlackMessage() {
  return {
      Input({.Label = "Username", .Description = "Set the username for the bot's message", .PropertyName = "username"}),
      Input({.Label = "Icon emoji",
             .Description = "Provide an emoji to use as the icon for the bot's message. Overrides the icon URL.",
             .PropertyName = "icon_emoji"}),
      Input({.Label = "Icon URL",
             .Description = "Provide a URL to an image to use as the icon for the bot's message",
             .PropertyName = "icon_url"}),
      Input({.Label = "Mention Users",
             .Description = "Mention one or more users (comma separated) when notifying in a channel, by ID (you "
                            "can copy this from the user's Slack profile)",
             .PropertyName = "mentionUsers"}),
      Input({.Label = "Mention Groups",
             .Description = "Mention one or more groups (comma separated) when notifying in a channel (you can "
                            "copy this from the group's Slack profile URL)",
             .PropertyName = "mentionGroups"}),
      Select({.Label = "Mention Channel",
              .Description = "Mention whole channel or just active members when notifying",
              .PropertyName = "mentionChannel"},
             {{"", "Disabled"}, {"here", "Every active channel member"}, {"channel", "Every channel member"}})};
}

// Both are required, but only the token is secure. The chat's id is entered as text, although it
// is described as an integer.
Options Telegram() {
  return {Input({.Label = "BOT API Token",
                 .Placeholder = "Telegram BOT API Token",
                 .PropertyName = "bottoken",
                 .Required = true,
                 .Secure = true}),
          Input({.Label = "Chat ID",
                 .Description = "Integer Telegram Chat Identifier",
                 .PropertyName = "chatid",
                 .Required = true})};
}

// The two ids have different patterns: a gateway is an asterisk and 7 characters, a recipient 8
// characters without one. Both placeholders match theirs, as "*3MAGWID" is 1 + 7 long. The raw
// string keeps the backslash, without which the asterisk would be an operator. The patterns have
// no anchors, so they limit the length only when matched against the whole value.
Options Threema() {
  return {Input({.Label = "Gateway ID",
                 .Description = "Your 8 character Threema Gateway Basic ID (starting with a *).",
                 .Placeholder = "*3MAGWID",
                 .PropertyName = "gateway_id",
                 .Required = true,
                 .ValidationRule = R"(\*[0-9A-Z]{7})"}),
          Input({.Label = "Recipient ID",
                 .Description = "The 8 character Threema ID that should receive the alerts.",
                 .Placeholder = "YOUR3MID",
                 .PropertyName = "recipient_id",
                 .Required = true,
                 .ValidationRule = "[0-9A-Z]{8}"}),
          Input({.Label = "API Secret",
                 .Description = "Your Threema Gateway API secret.",
                 .PropertyName = "api_secret",
                 .Required = true,
                 .Secure = true})};
}

}  // namespace lumeris::alerting::forms
