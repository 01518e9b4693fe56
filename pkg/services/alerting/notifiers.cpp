/*
 * Gives the descriptions of notifiers their JSON names, from the choices of a select up to the
 * whole plugin with its options. The page that shows the forms depends on these names, so changing
 * one changes the interface.
 */
#include "pkg/services/alerting/notifiers.h"

namespace lumeris::alerting {

DESCRIBE(SelectOption, FIELD(Value, .json = "value"), FIELD(Label, .json = "label"));

DESCRIBE(ShowWhen, FIELD(Field, .json = "field"), FIELD(Is, .json = "is"));

// A new field of the struct needs an entry here as well to get a JSON name.
DESCRIBE(NotifierOption, FIELD(Element, .json = "element"), FIELD(InputType, .json = "inputType"),
         FIELD(Label, .json = "label"), FIELD(Description, .json = "description"),
         FIELD(Placeholder, .json = "placeholder"), FIELD(PropertyName, .json = "propertyName"),
         FIELD(SelectOptions, .json = "selectOptions"), FIELD(ShowWhen, .json = "showWhen"),
         FIELD(Required, .json = "required"), FIELD(ValidationRule, .json = "validationRule"),
         FIELD(Secure, .json = "secure"), FIELD(DependsOn, .json = "dependsOn"));

DESCRIBE(NotifierPlugin, FIELD(Type, .json = "type"), FIELD(Name, .json = "name"), FIELD(Heading, .json = "heading"),
         FIELD(Description, .json = "description"), FIELD(Info, .json = "info"), FIELD(Options, .json = "options"));

}  // namespace lumeris::alerting
