/*
 * Drives the installed scheme handler with fake requests and compares what it answers. Load hands
 * a Request to the handler in the platform settings, waits until it is finished and returns one
 * string: the MIME type, a bar and the body, or "not found" or "denied". StoreMail puts a mail
 * with one attachment into the database, so that URLs can be built from real ids. The last test
 * leaves the handler aside and saves and loads attachments directly.
 */
#include "engine/pages/scheme_handler.h"

#include <gtest/gtest.h>

#include "engine/pages/mail_files.h"
#include "engine/pages/mail_virtual_part_mapper.h"
#include "engine/pages/page_text.h"
#include "entity/reading_number.h"
#include "model/notify/delegates.h"
#include "platform/files/files.h"
#include "platform/web/browser_module.h"
#include "platform/window/image.h"
#include "shared/json.h"
#include "shared/paths.h"
#include "shared/scheme_url.h"
#include "storage/mail/save_mail.h"
#include "tests/engine/offline_account.h"
#include "tests/support/last_run.h"
#include "tests/support/test_support.h"

namespace qx {
namespace {

// Flattens each kind of answer into one string, so that a single comparison covers both the type
// and the content. A file is read at the moment it is answered.
class Request final : public platform::web::SchemeRequest {
 public:
  Request(std::string url, std::string initiator) : url_(std::move(url)), initiator_(std::move(initiator)) {}
  const std::string& url() const override { return url_; }
  const std::string& initiator() const override { return initiator_; }
  bool cancelled() const override { return false; }
  void Answer(const std::string& mime_type, std::string body) override { Finish(mime_type + "|" + body); }
  void AnswerFile(const std::string& mime_type, const std::string& path) override {
    Finish(mime_type + "|" + test::ReadText(path));
  }
  void NotFound() override { Finish("not found"); }
  void Denied() override { Finish("denied"); }

  std::string answer;
  std::atomic<bool> done = false;

 private:
  // A request may be answered once, and a second answer fails the test. The text is written before
  // done is set, so whoever sees done as true can read answer.
  void Finish(std::string text) {
    EXPECT_FALSE(done);
    answer = std::move(text);
    done = true;
  }
  const std::string url_, initiator_;
};

class SchemeHandlerTest : public testing::Test {
 protected:
  // Has to come before the first Load, which calls whatever handler the settings hold.
  SchemeHandlerTest() { internal::SchemeHandlerFactory::Install(); }

  // The default initiator is our own origin. Tests pass an empty one for a page that is opened
  // directly, and a foreign one to be refused.
  std::string Load(const std::string& url, const std::string& initiator = "quorvane://webui") {
    const auto request = std::make_shared<Request>(url, initiator);
    platform::web::internal::GetSettings().scheme_handler(request);
    EXPECT_TRUE(test::RunUntil([&] { return request->done.load(); })) << url;
    return request->answer;
  }

  // Size is 4 because the file holds the four bytes of "data". Callers take the LocalId of the
  // mail and of its part from the returned object after it was saved.
  std::shared_ptr<entity::Mail> StoreMail(int64_t account, const std::string& name, const std::string& type) {
    const auto mail = test::MakeIMAPMail(account, "Hello");
    test::WriteText(profile_ / "file", "data");
    auto part = std::make_shared<entity::IMFMailAttachment>();
    part->Name = name;
    part->ContentType = type;
    part->Size = part->TransferredSize = 4;
    part->download_path = profile_ / "file";
    mail->attachments = {part};
    EXPECT_TRUE(client_.OnDb([&] { return storage::SaveMail(mail); }));
    return mail;
  }

  // Stands before client_, which is built from its path. Members go in reverse order, so the
  // client is closed before its folder is removed.
  const test::TemporaryFolder profile_;
  test::Client client_{profile_.path()};
};

TEST_F(SchemeHandlerTest, KeepsATextForItsPage) {
  const std::string url = "quorvane://webui/pages/a.html?account=1#top";
  auto first = std::make_unique<PageText>(url, "first");
  const PageText second(url, "second");
  EXPECT_EQ(Load(first->url(), ""), "text/html; charset=utf-8|first");
  EXPECT_EQ(Load(second.url(), ""), "text/html; charset=utf-8|second");
  // The view goes behind the existing query and before the fragment: "?account=1#top" becomes
  // "?account=1&view=<page>#top". This keeps two texts for one address apart.
  EXPECT_TRUE(second.url().ends_with("&view=" + second.page() + "#top")) << second.url();
  const std::string gone = first->url();
  // The text lives as long as its PageText. The URL was copied first because it belongs to the
  // object that goes here.
  first.reset();
  EXPECT_EQ(Load(gone, ""), "not found");
}

TEST_F(SchemeHandlerTest, AStrangersFileNeverBecomesAPageOfOurs) {
  const int64_t account = test::AddOfflineAccount(&client_);
  // Name, declared type and the type that must be answered. A vague type gives way to the
  // picture's extension, HTML is handed out as plain bytes whether it is declared or left blank, a
  // list of two types counts as neither, and the charset is dropped from text/plain.
  constexpr std::array<const char*, 3> kFiles[] = {
      {"a.png", "image/png", "image/png"},
      {"a.png", "application/octet-stream", "image/png"},
      {"a.html", "text/html", "application/octet-stream"},
      {"a.html", "", "application/octet-stream"},
      {"a", "image/png, text/html", "application/octet-stream"},
      {"a.txt", "text/plain; charset=x", "text/plain"},
  };
  for (const auto& [name, type, answered] : kFiles) {
    const auto mail = StoreMail(account, name, type);
    const std::string url =
        MakeSchemeResourceUrl(SchemeUrlKind::kMailPart, account, mail->attachments[0]->LocalId, name);
    EXPECT_EQ(Load(url), std::string(answered) + "|data") << name << " " << type;
    // The same URL that has just worked for our own origin. "null" is what a browser sends for an
    // opaque origin, such as that of a sandboxed frame.
    EXPECT_EQ(Load(url, "https://example.com"), "denied");
    EXPECT_EQ(Load(url, "null"), "denied");
  }
  EXPECT_EQ(Load("quorvane://webui/mailpart/1/9999/x"), "not found");
  EXPECT_EQ(Load("quorvane://webui/.images/../app.db"), "not found");
  // The percent signs spell ".." again, so the path has to be judged after decoding as well.
  EXPECT_EQ(Load("quorvane://webui/.images/%2e%2e/app.db"), "not found");
}

TEST_F(SchemeHandlerTest, PicturesComeInTheSizeAsked) {
  const std::string path = profile_ / "wide.png";
  test::WriteText(path, platform::EncodeImage(*platform::Image::Make(400, 100), platform::ImageType::kPng));
  const int64_t id = MailVirtualPartMapper::GetInstance()->AddPath(path);
  EXPECT_LT(id, 0);
  const std::string answer = Load(MakeSchemeResourceUrl(SchemeUrlKind::kVirtualPart, 0, id, "wide.png", 200));
  // The PNG bytes may hold bars of their own, but the first one in the answer is the separator.
  const platform::Animation picture = platform::DecodeImage(answer.substr(answer.find('|') + 1));
  ASSERT_EQ(picture.frames.size(), 1u);
  // The last argument of the URL asked for 200. From 400 by 100 this halves both sides, so the
  // height becomes 50.
  EXPECT_EQ(picture.frames[0]->width(), 200);
  EXPECT_EQ(picture.frames[0]->height(), 50);
  EXPECT_EQ(Load(MakeSchemeResourceUrl(SchemeUrlKind::kVirtualPart, 0, id - 1, "x")), "not found");
  // Makes it look as if the last run had ended while reading a file with these bytes. The very URL
  // that gave a picture above must now give none, so that one bad picture cannot end each run
  // anew.
  test::BeginAfterCrash(profile_ / "reading", entity::GetReadingNumber(test::ReadText(path)));
  EXPECT_EQ(Load(MakeSchemeResourceUrl(SchemeUrlKind::kVirtualPart, 0, id, "wide.png", 200)), "not found");
}

TEST_F(SchemeHandlerTest, TellsOfAMeeting) {
  const int64_t account = test::AddOfflineAccount(&client_);
  const auto mail = test::MakeIMAPMail(account, "Meeting");
  auto part = entity::CreateMailContentForAccountType(entity::kImap);
  part->ContentType = 2;
  // The dates lie far ahead so that the meeting does not count as expired.
  part->OrigBody = std::make_shared<std::string>(
      "BEGIN:VCALENDAR\r\nMETHOD:REQUEST\r\nBEGIN:VEVENT\r\nUID:u1\r\nDTSTART:20300501T090000Z\r\n"
      "DTEND:20300501T100000Z\r\nSUMMARY:Plans\r\nORGANIZER;CN=Bert:mailto:bert@example.com\r\n"
      "ATTENDEE;PARTSTAT=TENTATIVE:mailto:ANNA@example.org\r\nEND:VEVENT\r\nEND:VCALENDAR\r\n");
  mail->contents.push_back(part);
  ASSERT_TRUE(client_.OnDb([&] { return storage::SaveMail(mail); }));
  const std::string answer = Load(MakeSchemeResourceUrl(SchemeUrlKind::kMailCalendar, account, mail->meta->LocalId));
  const shared::Json card = shared::JsonRead(answer.substr(answer.find('|') + 1));
  EXPECT_EQ(card.Get("method", std::string()), "request");
  // Seconds since 1970, kept as text: 1893456000 for the start of 2030, plus 120 days (10368000)
  // and 9 hours (32400).
  EXPECT_EQ(card.Get("startDate", std::string()), "1903856400");
  EXPECT_EQ(card.Get("status", 0), 4);
  // The fallbacks here and below differ from the expected values, so a missing key fails instead
  // of passing unnoticed.
  EXPECT_EQ(card.Get("update", -1), 0);
  EXPECT_FALSE(card.Get("isOrganizer", true));
  EXPECT_FALSE(card.Get("expired", true));
  EXPECT_EQ(card.FindPath("organizer.email")->text(), "bert@example.com");
  // A mail without calendar content has no card.
  const auto letter = StoreMail(account, "a", "");
  EXPECT_EQ(Load(MakeSchemeResourceUrl(SchemeUrlKind::kMailCalendar, account, letter->meta->LocalId)), "not found");
}

TEST_F(SchemeHandlerTest, FilesAreSavedUnderFreeNames) {
  const int64_t account = test::AddOfflineAccount(&client_);
  const auto mail = StoreMail(account, "../a:b.txt", "text/plain"), other = StoreMail(account, "c", "");
  const std::string folder = profile_ / "saved";
  platform::CreateFolder(folder);
  std::vector<std::string> told;
  notify::AttachmentNotificationDelegate delegate;
  delegate.OnAttachmentSaved = [&](int64_t, int64_t, int64_t, const std::string& path) { told.push_back(path); };
  // Saves the same mail twice into one folder. Each round waits for its end, so the second finds
  // the first file in place and must choose another name.
  for (int i = 0; i < 2; ++i) {
    const auto done = client_.Expect<std::function<void(int)>>();
    SaveListedFiles(mail->meta->key(), folder, done);
    done.Wait();
  }
  // The "../" in front is gone and the colon has become a dash, so "../a:b.txt" stays inside the
  // folder as "a-b.txt".
  EXPECT_EQ(told, (std::vector<std::string>{folder + "/a-b.txt", folder + "/a-b (1).txt"}));
  EXPECT_EQ(test::ReadText(folder + "/a-b (1).txt"), "data");

  // Not by way of another mail.
  const auto foreign = client_.Expect<std::function<void(const entity::AttachmentPtr&)>>();
  // Pairs the key of one mail with the attachment id of the other. Both exist, so what must fail
  // is the pair.
  LoadAttachment({mail->meta->key(), other->attachments[0]->LocalId}, foreign);
  EXPECT_EQ(std::get<0>(foreign.Wait()), nullptr);
}

}  // namespace
}  // namespace qx
