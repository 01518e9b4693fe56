/*
 * Checks how documents are parsed, looked up, resolved and read as types, also from several
 * threads. Several cases flatten the document with `Outline` and compare one string, which shows
 * order, merged sections and stored values together. Where a read stores its result, the order of
 * the checks within a case matters, since later ones see the changed key.
 */
#include "base/ini/ini.h"

#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "base/text/format.h"

namespace lumeris::ini {
namespace {

std::string Outline(const Document& document) {
  std::string outline;
  for (const Section& section : document.Sections()) {
    outline += "[" + section.Name() + "]";
    for (const Key& key : section.Keys()) {
      // `Value()` and not `String()`, so that references show as written.
      outline += key.Name() + "=" + key.Value() + " ";
    }
  }
  return outline;
}

TEST(Ini, KeepsOrderAndCase) {
  // The second [z] goes on with the first: b is overwritten in its old place and a lands behind B,
  // still ahead of [a].
  const Document document =
      MUST(Document::Parse("\xEF\xBB\xBFtop=1\r\n; note\n[z] # note\nb=2\nB: 3\n\n[ a ]\n[z]\nb=4\na=5"));
  EXPECT_EQ(Outline(document), "[DEFAULT]top=1 [z]b=4 B=3 a=5 [a]");
  EXPECT_EQ(document.Section("").Key("top").Value(), "1");
}

TEST(Ini, ReadsValues) {
  const std::pair<std::string, std::string> cases[] = {
      {"  two words \t", "two words"},
      {"a=b:c", "a=b:c"},
      {"pass#word;1", "pass#word;1"},
      {"value # comment", "value"},
      {" ; comment", ""},
      {R"( " a # b " ; comment)", " a # b "},
      {"`it's`", "it's"},
      {R"("a" and "b")", R"("a" and "b")"},
      {"'open", "'open"},
      {R"(C:\dir\)", R"(C:\dir\)"},
      {"\"\"\"one # \n[two] \"2\"\"\"\" # comment", "one # \n[two] \"2\""},
      {R"("""""")", ""},
  };
  // The `next` key shows that parsing goes on at the line after the value, even when the value
  // itself spans lines.
  for (const auto& [written, expected] : cases) {
    EXPECT_EQ(Outline(MUST(Document::Parse("k =" + written + "\nnext=1"))), "[DEFAULT]k=" + expected + " next=1 ");
  }
}

TEST(Ini, ErrorsNameTheLineButNotItsText) {
  const std::pair<std::string, std::string> cases[] = {
      {"a=1\n\nsecret", "line 3: key-value delimiter not found"},
      {"[open", "line 1: unclosed section"},
      {"[ ]", "line 1: empty section name"},
      {"[a] b=1", "line 1: text after the section name"},
      {"=secret", "line 1: empty key name"},
      {"\na=\"\"\"secret\n", "line 2: missing closing quotes"},
      {"a=\"\"\"\n\"\"\"secret", "line 2: text after the closing quotes"},
  };
  for (const auto& [text, error] : cases) {
    EXPECT_FAILS(Document::Parse(text), error);
  }
}

TEST(Ini, SomeLookupsMakeWhatIsMissing) {
  const Document document;
  EXPECT_FAILS(document.GetSection("a"), R"(section "a" does not exist)");
  // `Section` has added [a] by now, so the `GetSection` below finds what the one above did not.
  EXPECT_FALSE(document.Section("a").FindKey("k"));
  EXPECT_EQ(MUST(document.GetSection("a")).Key("k").Value(), "");
  EXPECT_EQ(Outline(document), "[DEFAULT][a]k= ");
}

TEST(Ini, ResolvesReferences) {
  const Document document = MUST(Document::Parse(R"(
    host = top
    name = outer
    [a]
    host = inner
    name = %(name)s!
    port = 80
    address = %(host)s:%(port)s
    url = %(unknown)s %(address)s 100%(
    ping = %(pong)s%(pong)s
    pong = %(ping)s%(ping)s
  )"));
  const Section section = document.Section("a");
  EXPECT_EQ(section.Key("url").String(), "%(unknown)s inner:80 100%(");
  EXPECT_EQ(section.Key("address").Value(), "%(host)s:%(port)s");
  // A key that refers to its own name gets the default section's value, not itself.
  EXPECT_EQ(section.Key("name").String(), "outer!");
  // The two keys double each other without end. Each reference followed swaps 8 characters for 16,
  // so 99 of them turn the first 16 into 808 at most.
  EXPECT_LT(section.Key("ping").String().size(), 2000U);
}

TEST(Ini, TypedReadsKeepAValueThatTheyCanRead) {
  const Document document =
      MUST(Document::Parse("on=Yes\noff=`\"OFF\"`\nhex=0x10\nspan=` '1h30m'\t`\nreal=0.5\nrole=Admin\nspans=%(span)s"));
  const Section section = document.Section("");
  EXPECT_TRUE(section.Key("on").MustBool(false));
  EXPECT_FALSE(section.Key("off").MustBool(true));
  EXPECT_EQ(section.Key("hex").MustInt(1), 16);
  // The text is stored as it was written, not as the number 16.
  EXPECT_EQ(section.Key("hex").Value(), "0x10");
  EXPECT_EQ(section.Key("span").MustDuration(1s), 90min);
  // Depends on the read of `span` above, which stored the bare 1h30m. Before it, the reference
  // would have brought the inner quotes and blanks along.
  EXPECT_EQ(section.Key("spans").String(), "1h30m");
  EXPECT_EQ(section.Key("real").MustFloat64(1), 0.5);
  EXPECT_EQ(section.Key("role").In("Viewer", {"Admin", "Viewer"}), "Admin");
  // Candidates are case-sensitive, so Admin is not admin and the fallback replaces it.
  EXPECT_EQ(section.Key("role").In("Viewer", {"admin", "Viewer"}), "Viewer");
}

TEST(Ini, TypedReadsStoreTheirFallback) {
  const Document document = MUST(Document::Parse("b=yEs\ni=1.5\nu=-1\nd=2d\nkept=x"));
  const Section section = document.Section("");
  EXPECT_TRUE(section.Key("b").MustBool(true));
  EXPECT_EQ(section.Key("i").MustInt(-7), -7);
  EXPECT_EQ(section.Key("u").MustUint64(6), 6U);
  EXPECT_EQ(section.Key("d").MustDuration(12h), 12h);
  EXPECT_EQ(section.Key("kept").MustInt(), 0);
  EXPECT_EQ(section.Key("s").MustString("text"), "text");
  // `kept` is still x because `MustInt()` without a fallback stores nothing, while `s` exists only
  // because it was read.
  EXPECT_EQ(Outline(document), "[DEFAULT]b=true i=-7 u=6 d=12h0m0s kept=x s=text ");
}

TEST(Ini, TellsOnceOfEachValueThatTheTypeDoesNotHave) {
  const Document document =
      MUST(Document::Parse("b=yEs\ni=`\"1,5\"`\nrole=admin\nempty=`\" \"`\ntext=`\" \"`\nkept=x"));
  std::string told;
  document.OnUnreadable([&](const Unreadable& value) {
    told += text::Format("[%s]%s=%s>%s ", value.Section, value.Key, value.Value, value.InForce);
    // Goes back to the document from inside the listener, so a read must not hold a lock that this
    // needs while it tells.
    EXPECT_FALSE(document.Section("").Key(value.Key).Value().empty());
  });
  const Section section = document.Section("");
  // In the second round b, i and role hold their stored fallbacks and can be read. `kept` still
  // cannot, so only the document's memory of what it told keeps it from being told twice.
  for (int round = 0; round < 2; ++round) {
    section.Key("b").MustBool(true);
    section.Key("i").MustInt(7);
    section.Key("role").In("Viewer", {"Admin", "Viewer"});
    section.Key("empty").MustInt(1);
    section.Key("text").MustString("");
    section.Key("kept").MustInt();
  }
  // `empty` is missing because its bare word is empty, `text` because any text will do for a
  // string. The value of i keeps its quotes, as it is told as written.
  EXPECT_EQ(told, "[DEFAULT]b=yEs>true [DEFAULT]i=\"1,5\">7 [DEFAULT]role=admin>Viewer [DEFAULT]kept=x>0 ");
}

TEST(Ini, MayBeUsedFromManyThreads) {
  constexpr int Keys = 200;
  const Document document;
  tasks::Group group;
  for (int task = 0; task < 4; ++task) {
    group.Start([&document](const Context&) -> Result<> {
      for (int i = 0; i < Keys; ++i) {
        // All tasks ask for the same keys, so they race to add them. Whichever comes first stores
        // i, and the others read that same number.
        EXPECT_EQ(document.Section("s").Key(std::to_string(i)).MustInt(i), i);
        EXPECT_FALSE(document.Section("s").Keys().empty());
      }
      return {};
    });
  }
  ASSERT_OK(group.Wait());
  EXPECT_EQ(document.Section("s").Keys().size(), size_t{Keys});
}

}  // namespace
}  // namespace lumeris::ini
