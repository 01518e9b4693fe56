#include "pkg/services/notifications/telegram.h"

#include "base/testkit/expect.h"

namespace lumeris::notifications {
namespace {

TEST(EscapeForTelegram, KeepsMarkupThatIsComplete) {
  const std::string_view cases[][2] = {
      {"Disk free < 10% & > 5%", "Disk free &lt; 10% &amp; &gt; 5%"},
      {"<b>1 < 2</b> &lt; &amp; &#8364; &nbsp; &copy", "<b>1 &lt; 2</b> &lt; &amp; &#8364; &amp;nbsp; &amp;copy"},
      {R"(<a href="http://x/?a=1&b=2">x</A><br/><host></host>)",
       R"(<a href="http://x/?a=1&b=2">x</A>&lt;br/&gt;&lt;host&gt;&lt;/host&gt;)"},
      {"<b>cut <i>off", "&lt;b&gt;cut &lt;i&gt;off"},
      {"<b><i>crossed</b></i>", "<b>&lt;i&gt;crossed</b>&lt;/i&gt;"},
      {"<b>a<b>b</b></b></b>", "<b>a<b>b</b></b>&lt;/b&gt;"},
      {R"(<span class="tg-spoiler">a</span><span>b</span><tg-emoji emoji-id="5">c</tg-emoji>)",
       R"(<span class="tg-spoiler">a</span>&lt;span&gt;b&lt;/span&gt;<tg-emoji emoji-id="5">c</tg-emoji>)"},
      {R"(<pre><code class="language-c++">a&&b</code></pre><a href="cut)",
       R"(<pre><code class="language-c++">a&amp;&amp;b</code></pre>&lt;a href="cut)"},
  };
  for (const auto& [text, escaped] : cases) {
    EXPECT_EQ(EscapeForTelegram(text), escaped);
    EXPECT_EQ(EscapeForTelegram(escaped), escaped);
  }
}

}  // namespace
}  // namespace lumeris::notifications
