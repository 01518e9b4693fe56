/*
 * Renders a comparison as HTML in two forms, with templates parsed anew for each call. The line
 * view runs the formatter twice, first to measure and then to write line after line into the page.
 * The summary view gathers all blocks first and renders them in one go. Three small functions
 * translate a change type into the class, sign or word that the templates print.
 */
#include "pkg/components/dashdiffs/views.h"

#include <limits>
#include <utility>

#include "base/os/memory.h"
#include "base/text/html.h"
#include "base/tmpl/template.h"
#include "pkg/components/dashdiffs/summary.h"

namespace lumeris::dashdiffs {
namespace {

// Executed once for each line. A line number of 0 counts as absent, so added lines show one number
// and unchanged ones two. The text stands twice, in the title and in the element, and the estimate
// in `RenderLines` must keep step with that.
constexpr std::string_view LinesTemplate = R"html(
{{- define "JSONDiffLine" -}}
<p id="l{{.LineNum}}" class="diff-line diff-json-{{cton .Change}}">
  {{- if .LeftLine}}<span class="diff-line-number">{{.LeftLine}}</span>{{end}}
  {{- if .RightLine}}<span class="diff-line-number">{{.RightLine}}</span>{{end -}}
  <span class="diff-value diff-indent-{{.Indent}}" title="{{.Text}}" ng-non-bindable>{{.Text}}</span>
  <span class="diff-line-icon">{{ctos .Change}}</span></p>
{{end -}}
)html";

// Blocks and changes share "values" and "lines", and summaries use "lines" too, so their field
// names must agree. A `LineEnd` of 0 gives "12" instead of "12 - 15". A `LineStart` of 0, as in
// blocks that have changed inside, gives no link.
constexpr std::string_view SummaryTemplate = R"html(
{{- define "block"}}{{range .}}
<div class="diff-group">
  <div class="diff-block">
    <h2 class="diff-block-title">
      <icon class="diff-circle diff-circle-{{getChange .Change}}" name="'circle'" type="'mono'"></icon>
      <strong class="diff-title" ng-non-bindable>{{.Title}}</strong> {{getChange .Change}}
    </h2>
    {{template "values" .}}
    {{if .LineStart}}<diff-link-json {{template "lines" .}} switch-view="ctrl.getDiff('html')" />{{end}}
  </div>
  {{range .Changes}}{{template "change" .}}{{end}}
  {{range .Summaries}}{{template "summary" .}}{{end}}
</div>
{{end}}{{end -}}

{{- define "change"}}
<ul class="diff-change-container">
  <li class="diff-change-group">
    <span class="bullet-position-container">
      <div class="diff-change-item diff-change-title" ng-non-bindable>{{getChange .Change}} {{.Key}}</div>
      <div class="diff-change-item">{{template "values" .}}</div>
      {{if .LineStart}}<diff-link-json {{template "lines" .}} switch-view="ctrl.getDiff('json')" />{{end}}
    </span>
  </li>
</ul>
{{end -}}

{{- define "summary"}}
<div class="diff-group-name">
  <icon class="diff-circle diff-circle-{{getChange .Change}} diff-list-circle" name="'circle'"></icon>
  {{if .Key}}<strong class="diff-summary-key" ng-non-bindable>{{.Key}}</strong> {{getChange .Change}}{{end}}
  {{if .LineStart}}<diff-link-json {{template "lines" .}} switch-view="ctrl.getDiff('json')" />{{end}}
</div>
{{end -}}

{{- define "values"}}
{{- if .Old}}<div class="diff-label" ng-non-bindable>{{.Old}}</div> <icon name="'arrow-right'"></icon> {{end}}
{{- if .New}}<div class="diff-label" ng-non-bindable>{{.New}}</div>{{end}}
{{- end -}}

{{- define "lines" -}}
line-link="{{.LineStart}}" line-display="{{.LineStart}}{{if .LineEnd}} - {{.LineEnd}}{{end}}"
{{- end -}}
)html";

std::string_view ClassOf(ChangeType change) {
  // Indexed by the enumerator's value: the order must be that of `ChangeType`, and a new
  // enumerator needs an entry here and in `SignOf`.
  constexpr std::string_view suffixes[] = {"same", "added", "deleted", "old", "new", ""};
  return suffixes[std::to_underlying(change)];
}

std::string_view SignOf(ChangeType change) {
  constexpr std::string_view signs[] = {"", "+", "-", "-", "+", ""};
  return signs[std::to_underlying(change)];
}

std::string_view WordFor(ChangeType change) {
  // A replaced value carries `Old` and so becomes "changed", as does `Same`. The word is both
  // shown and part of a class name.
  return change == ChangeType::Added ? "added" : change == ChangeType::Deleted ? "deleted" : "changed";
}

tmpl::Set NewSet(std::string_view templates) {
  // Nobody but us writes these templates, so their work is bounded by that of the comparison.
  constexpr size_t unlimited = std::numeric_limits<size_t>::max();
  tmpl::Set set({.Produces = tmpl::Output::Html, .MaxOutput = unlimited, .MaxWork = unlimited},
                {{"cton", ClassOf}, {"ctos", SignOf}, {"getChange", WordFor}});
  MUST(set.Parse("templates", templates));
  return set;
}

}  // namespace

std::string RenderLines(const Delta& document) {
  // Letting the page grow to tens of megabytes would take longer than writing it.
  constexpr size_t mostMarkup = 300;
  size_t size = 0;
  // Allows 300 bytes of markup and the escaped text twice: a text of 20 bytes that needs no
  // escapes counts for 340.
  FormatLines(document, [&](const JSONLine& line) { size += mostMarkup + 2 * text::EscapeHtml(line.Text).size(); });
  std::string page;
  os::ReserveToFill(page, size);

  const tmpl::Set set = NewSet(LinesTemplate);
  FormatLines(document,
              [&](const JSONLine& line) { MUST(set.Execute({}, "JSONDiffLine", tmpl::Value::Of(line), page)); });
  return page;
}

Result<std::string> RenderSummary(const Delta& document) {
  const std::vector<BasicBlock> blocks = Summarize(document);
  return NewSet(SummaryTemplate).Render("block", tmpl::Value::Of(blocks));
}

}  // namespace lumeris::dashdiffs
