/*
 * Tests the storage routes through a running console, with requests sent as different users.
 * Upload builds the multipart forms and Names reads a listing back, so most checks compare an
 * answer with what is stored afterwards. The fixture runs its tests on each database, while the
 * plain tests set up one console of their own. Order matters within a test, since later steps rely
 * on files that earlier ones left or removed.
 */
#include "base/http/multipart/writer.h"
#include "base/json/reader.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::store {
namespace {

using testing::HasSubstr;
using testkit::Account;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;
using testkit::Console;
using testkit::Says;

// Without the toggle no storage route would be registered.
const std::string Settings = "app_mode = development\n[feature_toggles]\nenable = storage";
// Both samples are little more than a signature, which is enough for the content type to be
// recognised. They have 9 and 11 bytes.
const std::string Gif = "GIF89a...";
const std::string Png = "\x89PNG\r\n\x1A\n...";

struct File {
  std::string Field;
  std::string Name;
  std::string Contents;
};

// Takes the caller by value, so that the content type with this form's boundary does not stay on
// the caller's later requests.
Answer Upload(Caller caller, const std::vector<File>& files, const std::map<std::string, std::string>& fields) {
  io::StringWriter body;
  http::multipart::Writer form(body);
  for (const auto& [name, value] : fields) {
    MUST(form.WriteField(name, value));
  }
  for (const File& file : files) {
    MUST(form.BeginFile(file.Field, file.Name));
    MUST(form.Write(file.Contents));
  }
  MUST(form.Close());
  caller.Header.Set("Content-Type", form.FormDataContentType());
  return caller.Post("/api/storage/upload", body.Text);
}

std::string Names(Caller& caller, std::string_view folder) {
  const Answer answer = caller.Get(text::Concat("/api/storage/list/", folder));
  EXPECT_EQ(answer.Status, 200) << answer.Body;
  // The first column of the listing holds the names. They come back as printed JSON, such as
  // "[b.gif logo.png]".
  return answer.Json()["data"]["values"].At(0).String();
}

class StorageAPITest : public testkit::ConsoleTest {
 protected:
  StorageAPITest() : ConsoleTest(Settings) {}

  Caller admin = console.As(console.Admin());
};
ON_ALL_DATABASES(StorageAPITest);

TEST_P(StorageAPITest, KeepsFiles) {
  // Two files share the field "a", so the folder decides where they go. The answer sums 11 and 9
  // bytes to 20 and names the file stored last.
  EXPECT_THAT(Upload(admin, {{"a", "logo.png", Png}, {"a", "b.gif", Gif}}, {{"folder", "content/pics"}}),
              Answered(200, R"({"message":"uploaded","path":"content/pics/b.gif","count":2,"bytes":20})"));
  EXPECT_EQ(Names(admin, "content/pics"), "[b.gif logo.png]");
  // Asks with a capital letter for what was stored as logo.png: paths are found regardless of
  // case.
  const Answer read = admin.Get("/api/storage/read/content/pics/Logo.png");
  EXPECT_EQ(read.Body, Png);
  EXPECT_EQ(read.Header.Get("Content-Type"), "image/png");

  // The file name "x" plays no part, because "a.path" gives the full path.
  const auto replace = [&](const std::string& contents, const std::string& overwrite) {
    return Upload(admin, {{"a", "x", contents}},
                  {{"a.path", "content/pics/b.gif"}, {"overwriteExistingFile", overwrite}});
  };
  // Still begins as a GIF and, with 100009 bytes, stays below the upload limit, so only the
  // overwrite flag decides.
  const std::string larger = Gif + std::string(100'000, 'x');
  EXPECT_THAT(replace(larger, "false"), Says(400, "file exists"));
  // The refused upload must leave the old contents as they were.
  EXPECT_EQ(admin.Get("/api/storage/read/content/pics/b.gif").Body, Gif);
  EXPECT_THAT(replace(larger, "true"), Answered(200));
  EXPECT_EQ(admin.Get("/api/storage/read/content/pics/b.gif").Body, larger);

  EXPECT_THAT(admin.Post("/api/storage/delete/content/pics/b.gif"),
              Answered(200, R"({"message":"Removed file from storage","success":true,"path":"pics/b.gif"})"));
  EXPECT_THAT(admin.Get("/api/storage/read/content/pics/b.gif"), Says(404, "file does not exist"));
  // logo.png is still in the folder, so it can be removed only by force.
  EXPECT_THAT(admin.Post("/api/storage/deleteFolder", R"({"path":"content/pics"})"),
              Says(400, "failed to delete the folder: folder /pics is not empty - cant remove it"));
  EXPECT_THAT(admin.Post("/api/storage/deleteFolder", R"({"path":"content/pics","force":true})"),
              Answered(200, R"({"path":"content/pics","success":true})"));
  EXPECT_EQ(Names(admin, "content"), "[]");
}

TEST_P(StorageAPITest, NoOrganisationSeesAnothersFiles) {
  const int64_t otherOrg = console.NewOrg("Other");
  const Account account = console.NewUser("otto", "Admin", otherOrg);
  // Makes the other user a server admin too. Otherwise "resources" and "system" would refuse him
  // by role, and the test would say nothing about the separation of organisations.
  MUST(console.Services().SQLStore->UpdateUserPermissions(account.ID, true));
  Caller other = console.As(account);
  for (const std::string root : {"content", "resources", "system"}) {
    // Must succeed, or the empty listing that follows would prove nothing.
    ASSERT_THAT(Upload(admin, {{"a", "a.json", R"("ours")"}}, {{"folder", root + "/d"}}), Answered(200)) << root;
    EXPECT_EQ(Names(other, root), "[]");
    EXPECT_THAT(other.Get("/api/storage/read/" + root + "/d/a.json"), Answered(404));

    // The same path now exists in both organisations. Deleting one of the folders by force must
    // not touch the file in the other.
    ASSERT_THAT(Upload(other, {{"a", "a.json", R"("theirs")"}}, {{"folder", root + "/d"}}), Answered(200));
    EXPECT_THAT(other.Post("/api/storage/deleteFolder", R"({"force":true,"path":")" + root + R"(/d"})"), Answered(200));
    EXPECT_EQ(admin.Get("/api/storage/read/" + root + "/d/a.json").Body, R"("ours")");
  }
}

TEST(StorageAPI, LetsInWhomTheRulesAdmit) {
  Console console(Settings);
  const auto serverAdmin = [&](const std::string& login, std::string_view role) {
    const Account account = console.NewUser(login, role);
    MUST(console.Services().SQLStore->UpdateUserPermissions(account.ID, true));
    return console.As(account);
  };
  // Covers the combinations of being Admin of the organisation or not, and admin of the server or
  // not, as the rules look at both.
  std::map<std::string_view, Caller> callers{{"viewer", console.As(console.NewUser("vera"))},
                                             {"org admin", console.As(console.NewUser("adam", "Admin"))},
                                             {"server admin", serverAdmin("ruth", "Editor")},
                                             {"both", console.As(console.Admin())}};
  for (const std::string folder : {"content", "resources", "system", "content/devenv"}) {
    // The result is not checked: the upload to "content/devenv" is refused, which is why reading
    // there gives 404 later.
    Upload(callers.at("both"), {{"a", "a.json", "1"}}, {{"folder", folder}});
  }
  // The expected statuses for reading and for uploading. Another case or a leading slash must not
  // get around the ban on "content/devenv", and paths with "//" or ".." are refused as malformed.
  // A viewer's 403 comes from the guard of the route, that of the server admin in "content" from
  // the storage.
  const struct {
    std::string_view Caller;
    std::string Folder;
    int Reading;
    int Writing;
  } cases[] = {
      {"viewer", "content", 200, 403},         {"viewer", "resources", 400, 403},
      {"viewer", "system", 400, 403},          {"org admin", "content", 200, 403},
      {"org admin", "resources", 400, 403},    {"server admin", "content", 200, 403},
      {"server admin", "resources", 200, 200}, {"server admin", "system", 200, 200},
      {"both", "content", 200, 200},           {"both", "content/devenv", 404, 403},
      {"both", "content/DevEnv", 404, 403},    {"both", "/content/devenv", 404, 403},
      {"both", "content//devenv", 400, 400},   {"both", "content/x/../devenv", 400, 400},
      {"both", "public-static/img", 404, 403}, {"both", "nowhere", 404, 404},
  };
  // A case that may write also deletes the file. It therefore comes after the other readers of its
  // folder in the table, who would otherwise get 404.
  for (const auto& [name, folder, reading, writing] : cases) {
    SCOPED_TRACE(text::Concat(name, " in ", folder));
    Caller& caller = callers.at(name);
    EXPECT_THAT(caller.Get("/api/storage/read/" + folder + "/a.json"), Answered(reading));
    EXPECT_THAT(Upload(caller, {{"a", "a.json", "1"}}, {{"folder", folder}}), Answered(writing));
    const Answer deleted = caller.Post("/api/storage/delete/" + folder + "/a.json");
    // Only success is compared, because a refusal by the storage is 403 for an upload but 400 for
    // a delete.
    EXPECT_EQ(deleted.Status == 200, writing == 200) << deleted.Body;
  }
}

TEST(StorageAPI, SaysWhatIsWrong) {
  Console console(Settings);
  Caller admin = console.As(console.Admin());
  // The limit of 1048576 bytes is 1.048576 MB in SI units, shown with one decimal.
  const std::string_view tooLarge = "Please limit file uploaded under 1.0 MB";
  const std::string_view nowhere = "please specify the upload folder or full path";
  const std::string upload = R"({"err":true,"message":")";
  const File file{"a", "a.json", "1"};
  // The file alone is exactly as long as the limit, so the form around it exceeds it.
  EXPECT_THAT(Upload(admin, {{"a", "a.json", std::string(1 << 20, '1')}}, {{"folder", "content"}}),
              Says(400, tooLarge));
  EXPECT_THAT(admin.Post("/api/storage/upload", "{}"), Answered(400, text::Concat(upload, tooLarge, R"("})")));
  // The first file has its own path and is stored. The second has neither path nor folder, so the
  // refusal still reports one file of one byte.
  EXPECT_THAT(Upload(admin, {file, {"b", "b.json", "1"}}, {{"a.path", "content/a.json"}}),
              Answered(400, text::Concat(R"({"count":1,"path":"content/a.json","bytes":1,"err":true,"message":")",
                                         nowhere, R"("})")));
  // Two files in the field "a" make "a.path" void, and there is no folder to fall back on.
  EXPECT_THAT(Upload(admin, {file, file}, {{"a.path", "content/a.json"}}), Says(400, nowhere));
  EXPECT_THAT(Upload(admin, {file}, {{"folder", "nowhere"}}), Says(404, "storage not found"));
  // The contents are a GIF but the name ends in .png, and the storage refuses the mismatch.
  EXPECT_THAT(Upload(admin, {{"a", "a.png", Gif}}, {{"folder", "content"}}), Says(400, "request validation failed"));
  EXPECT_THAT(Upload(admin, {{"a", "a.svg", "<svg></svg>"}}, {{"folder", "content"}}),
              Says(500, "upload internal error"));

  // Each row is a request that must fail, with the status and a part of the message. Of the last
  // three writes, two are turned down by the storage, while the cut-off JSON fails before it is
  // asked.
  const struct {
    std::string_view Method;
    std::string Target;
    std::string Body;
    int Status;
    std::string_view Message;
  } cases[] = {
      {"GET", "list/nowhere", "", 404, "not found"},
      {"GET", "list/content//x", "", 400, "error reading path"},
      {"GET", "read/public-static/img/missing.png", "", 404, "file does not exist"},
      {"GET", "options/nowhere/x", "", 400, "can not read"},
      {"POST", "createFolder", "", 400, "error parsing body"},
      {"POST", "createFolder", R"({"path":""})", 400, "empty path"},
      {"POST", "createFolder", R"({"path":"public-static/x"})", 400, "failed to create the folder: access denied"},
      {"POST", "deleteFolder", R"({"path":"content/devenv"})", 400, "failed to delete the folder: access denied"},
      {"POST", "delete/nowhere/x", "", 400, "failed to delete the file: storage not found"},
      {"POST", "write/content/d.json", R"({"kind":"folder","body":{}})", 400, "save error"},
      {"POST", "write/content/d.json", R"({"kind":"dashboard"})", 400, "save error"},
      {"POST", "write/content/d.json", R"({"kind":)", 400, "bad request data"},
  };
  for (const auto& [method, target, body, status, message] : cases) {
    EXPECT_THAT(admin.Do(method, "/api/storage/" + target, body), Says(status, message)) << target << body;
  }
  // Only the file stored before the second one was refused is there; the failed requests left
  // nothing behind.
  EXPECT_EQ(Names(admin, "content"), "[a.json]");

  // a.json already uses up the quota of one. A new file and a new folder are then refused, while
  // deleting still works.
  console.Services().Cfg->Quota = {.Enabled = true, .Global = {.File = 1}};
  EXPECT_THAT(Upload(admin, {file}, {{"folder", "content/x"}}), Says(400, "file quota reached"));
  EXPECT_THAT(admin.Post("/api/storage/createFolder", R"({"path":"content/x"})"), Answered(400));
  EXPECT_THAT(admin.Post("/api/storage/delete/content/a.json"), Answered(200));
}

TEST(StorageAPI, SavesDashboardsAndListsRoots) {
  Console console(Settings);
  Caller admin = console.As(console.Admin());
  EXPECT_THAT(admin.Post("/api/storage/write/content/d.json", R"({"kind":"dashboard","body":{"z":1.0,"a":"<"}})"),
              Answered(200, R"({"code":200})"));
  // The body is indented, but the order of the keys, the "1.0" and the unescaped "<" survive. This
  // text is 26 bytes long, the size that the listing below expects.
  EXPECT_EQ(admin.Get("/api/storage/read/content/d.json").Body, "{\n  \"z\": 1.0,\n  \"a\": \"<\"\n}");
  EXPECT_THAT(admin.Get("/api/storage/options/content/d.json"), Answered(200, R"({"path":"content/d.json",
      "workflows":[{"value":"save","label":"Save","description":"Save directly"}]})"));
  // Nobody may write to "public-static", so not even this admin is offered a way to save there.
  EXPECT_THAT(admin.Get("/api/storage/options/public-static/x"), Answered(200, R"({"workflows":[]})"));
  EXPECT_THAT(admin.Post("/api/storage/createFolder", R"({"path":"content/sub"})"),
              Answered(200, R"({"message":"Folder created","success":true,"path":"content/sub"})"));

  EXPECT_EQ(Names(admin, ""), "[content resources system public-static]");
  // The columns run in parallel: d.json is JSON of 26 bytes, and sub is a directory of size 0.
  EXPECT_THAT(admin.Get("/api/storage/list/content"), Answered(200, R"({
      "schema":{"meta":{"type":"directory-listing","custom":{"HasMore":false}},
                "fields":[{"name":"name"},{"name":"mediaType"},{"name":"size","config":{"unit":"bytes"}}]},
      "data":{"values":[["d.json","sub"],["application/json","directory"],[26,0]]}})"));
  const Answer config = admin.Get("/api/storage/config");
  // The four roots come in the order of the listing above, so index 3 is "public-static".
  EXPECT_EQ(config.Json().Size(), 4);
  EXPECT_EQ(config.Json().At(3), MUST(json::Parse(text::Concat(R"({"editable":true,"builtin":true,"ready":true,
      "config":{"type":"disk","prefix":"public-static","underContentRoot":false,"name":"Public static files",
                "description":"Access files from the static public files",
                "disk":{"path":")",
                                                               console.Services().Cfg->StaticRootPath, R"(",
                        "roots":["/testdata/","/img/","/gazetteer/","/maps/"]}}})"))));
}

}  // namespace
}  // namespace lumeris::store
