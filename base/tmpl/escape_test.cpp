/*
 * Checks what a page looks like once values have been written into it at different places: text,
 * tags, attributes, URLs, scripts and styles. A case goes through parsing, execution and escaping
 * together, and its whole output is compared, so a change in how the scanner follows the page
 * shows up here as well as a change in the escaping itself. The cases differ mainly in what stands
 * before a value, because that decides its form.
 */
#include <gtest/gtest.h>

#include "base/tmpl/template.h"

namespace lumeris::tmpl {
namespace {

// The text is the template's source, the data becomes its dot, and the expected string is the
// complete output, or "failed" where execution has to end in an error.
struct Case {
  std::string text;
  Value data;
  std::string expected;
};

// A new set for each case keeps templates defined by one from being found by the next. `Or` turns
// a failed run into the word "failed", while a template that doesn't parse is stopped by `MUST`.
void ExpectPages(std::initializer_list<Case> cases) {
  for (const Case& each : cases) {
    Set set({.Produces = Output::Html});
    MUST(set.Parse("page", each.text));
    EXPECT_EQ(set.Render("page", each.data).Or("failed"), each.expected) << each.text;
  }
}

// Without quotes, the space and "=" in "a onclick=b" become `&#32;` and `&#61;`, so that no second
// attribute begins. After "<", even the letter "s" is written as `&#115;`, as "<script" would
// otherwise open an element.
TEST(HtmlTemplates, TextAndAttributes) {
  const Value bold = Value::Own(Html{"<b>"});
  ExpectPages({
      {"<p>{{.}}</p>", "<i>&'\"", "<p>&lt;i&gt;&amp;&#39;&#34;</p>"},
      {"{{.}}<title>{{.}}</TITLE><a title='{{.}}'>{{.}}", bold, "<b><title>&lt;b&gt;</TITLE><a title='&lt;b&gt;'><b>"},
      {"{{. | html}}", "<", "&lt;"},
      {"[{{.absent}}]", Map{}, "[]"},
      {"<a id={{.}}>", "a onclick=b", "<a id=a&#32;onclick&#61;b>"},
      {"<a id={{.}} title=x>", "", "<a id=\"\" title=x>"},
      {"<input {{.}}>", "checked", "<input checked>"},
      {"<a {{.}}=x o{{`nclick`}}=y>", "onclick", "<a unsafe=x ounsafe=y>"},
      {"<h{{1}}> 1 <{{.}}>", "script", "<h1> 1 <&#115;cript>"},
      {"<!-- <a href=\"{{.}} -->{{.}}", "<", "<!-- <a href=\" -->&lt;"},
      {"<iframe srcdoc=\"{{.}}\">", "<", "<iframe srcdoc=\"&amp;lt;\">"},
  });
}

// Quotes appear only if a space, ">" or the end of the output follows. In the third case the URL
// is still at its start after the empty value, so the scheme of the next one is checked in full.
TEST(HtmlTemplates, AnEmptyValueWithoutQuotes) {
  ExpectPages({
      {"<a href={{.}}/login>", "", "<a href=/login>"},
      {"<a id={{.}}{{`b`}} title={{.}}{{.}}\nlang={{.}}>", "", "<a id=b title=\"\"\nlang=\"\">"},
      {"<a href={{.}}{{`javascript:x`}}>", "", "<a href=#unsafe>"},
      {"<a id={{.}}{{if 1}} {{end}}title={{.}}", "", R"(<a id="" title="")"},
  });
}

// What `html` returns is first turned back into its characters and then escaped for the place: in
// an unquoted attribute `&lt;` becomes "<" and then `&#60;`.
TEST(HtmlTemplates, WhatAFunctionHasEscapedIsNotEscapedAgain) {
  ExpectPages({
      {R"(<a title="{{html .}}">)", "<\"'&lt;", R"(<a title="&lt;&#34;&#39;&amp;lt;">)"},
      {"<a title={{html .}}><textarea>{{html .}}", "< >", "<a title=&#60;&#32;&#62;><textarea>&lt; &gt;"},
      {R"(<a href="{{html .}}">)", "/a?b='&c", R"(<a href="/a?b=%27&amp;c">)"},
      {R"(<a href="{{html .}}">)", "javascript:x", R"(<a href="#unsafe">)"},
      {R"x(<a onclick="f('{{js .}}')"><script>"{{js .}}")x", "'\\",
       R"x(<a onclick="f('\u0027\\')"><script>"\u0027\\")x"},
      // Here the escapes are meant for whoever reads the string or the document.
      {"<script>p.innerHTML = '{{html .}}'", "<", R"(<script>p.innerHTML = '\u0026lt;')"},
      {R"(<iframe srcdoc="{{html .}}">)", "<", R"(<iframe srcdoc="&amp;lt;">)"},
      {R"x(<a href="javascript:go('{{urlquery .}}')">)x", "');f('", R"x(<a href="javascript:go('#unsafe')">)x"},
  });
}

// In "a:&/" the path keeps all the punctuation but the query turns it into `%3A%26%2F`. A trusted
// `Url` skips the check of its scheme, yet its quote still becomes `%27`.
TEST(HtmlTemplates, Urls) {
  ExpectPages({
      {R"(<a href="{{.}}">)", "https://a/b c?d=\"&e", R"(<a href="https://a/b%20c?d=%22&amp;e">)"},
      {R"(<a HREF = " {{.}}">)", "JavaScript:x", R"(<a HREF = " #unsafe">)"},
      {R"(<a href="{{`java`}}{{.}}">)", "script:x", R"(<a href="java#unsafe">)"},
      {R"(<a href="{{``}}{{.}}">)", "\tjavascript:x", R"(<a href="#unsafe">)"},
      {R"(<a href="/{{.}}?q={{.}}&r={{.}}">)", "a:&/", R"(<a href="/a:&amp;/?q=a%3A%26%2F&r=a%3A%26%2F">)"},
      {R"x(<a href="JavaScript:go('{{.}}')">)x", "');f('", R"x(<a href="JavaScript:go('#unsafe')">)x"},
      {R"(<a href="{{.}}://{{`%0Af`}}">)", "javascript", R"(<a href="javascript://#unsafe">)"},
      {R"(<a href="{{.}}://{{`host`}}">)", "https", R"(<a href="https://host">)"},
      {R"(<a href="?q={{urlquery .}}">)", "a &", R"(<a href="?q=a+%26">)"},
      {"<img src='{{.}}'>", Value::Own(Url{"data:image/png,'"}), "<img src='data:image/png,%27'>"},
  });
}

// The spaces around -1 keep "1-" from becoming "1--1". A "#" after "&" in an attribute is written
// as a reference, as "&#39;" would otherwise end the string.
TEST(HtmlTemplates, Scripts) {
  ExpectPages({
      {"<script>a = {{.}};</script>{{.x}}", Map{{"x", "</script>"}, {"n", List{1, nullptr}}},
       R"(<script>a = {"n":[1,null],"x":"\u003c/script\u003e"};</script>&lt;/script&gt;)"},
      {"<script>a = 1-{{.}} / {{.}}", -1, "<script>a = 1- -1  /  -1 "},
      {R"(<script>"\"{{.}}" + '{{.}}')", "'\"\n</",
       R"(<script>"\"\u0027\u0022\u000A\u003C\/" + '\u0027\u0022\u000A\u003C\/')"},
      {"<script>`{{.}}${ f({a: {{.}} }) }{{.}}`", "${", R"(<script>`\u0024\u007B${ f({a: "${" }) }\u0024\u007B`)"},
      {"<script>return /[/'{{.}}]/.test({{.}})", ".", R"(<script>return /[/'\u002E]/.test("."))"},
      {"<script>x = /{{.}}/; {{.}}", "", R"(<script>x = /(?:)/; "")"},
      {"<script>// it's {{.}}\n/*/ \" {{.}} */ {{.}}", "a", "<script>// it's \n/*/ \"  */ \"a\""},
      {"<script>{{.}}", Value::Own(Script{"f(1)"}), "<script>f(1)"},
      {R"(<script>"\{{.}}")", "a", "failed"},
      {"<script>'</{{.}}>'; {{`f()`}}</script\n>{{.}}", "scripts", "<script>'</scripts>'; \"f()\"</script\n>scripts"},
      {"<script>'</s<</SCRIPT>{{.}}", "<b>", "<script>'</s<</SCRIPT>&lt;b&gt;"},
      {"<script>a = {{.}}/2; b = '{{`/`}}'", List{"'"}, R"(<script>a = ["'"]/2; b = '\/')"},
      {"<a onclick=\"go('?a&{{.}}')\">", "#39;", "<a onclick=\"go('?a&&#35;39;')\">"},
      {R"x(<a onclick="f({{.}}, &quot;{{.}}&quot;)">)x", "'",
       R"x(<a onclick="f(&#34;&#39;&#34;, &quot;\u0027&quot;)">)x"},
  });
}

// Semicolons and braces make a value unsafe in a style's code, while in a string they would be
// written as a backslash and six hexadecimal digits.
TEST(HtmlTemplates, Styles) {
  ExpectPages({
      {"<p style='color: {{.}}'>", "#fff", "<p style='color: #fff'>"},
      {"<style>p { color: {{.}} }", "red; } a { x", "<style>p { color: unsafe }"},
      {"<style>p { content: '{{.}}' }", "'<", R"(<style>p { content: '\000027\00003c' })"},
      {"<style>/* ' */ p { background: URL('{{.}}') {{.}} }", "/a')",
       "<style>/* ' */ p { background: URL('/a%27%29') unsafe }"},
      {"<style>p { background: url({{.}}) }", "javascript:x", "<style>p { background: url(#unsafe) }"},
      {"<style>{{.}}", Value::Own(Style{"a { b: c }"}), "<style>a { b: c }"},
  });
}

// The same template yields HTML text at one call and a JSON string at the other, since the form is
// chosen while running, from the page written so far.
TEST(HtmlTemplates, ACalledTemplateEscapesForThePlaceOfTheCall) {
  ExpectPages(
      {{R"({{define "v"}}{{.}}{{end}}{{template "v" .}}<script>{{template "v" .}})", "<", R"(&lt;<script>"\u003c")"}});
}

}  // namespace
}  // namespace lumeris::tmpl
