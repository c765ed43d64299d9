/*
 * Runs uploads and downloads of large attachments against services and small HTTP servers that
 * live beside the test. The fixture passes the settings of those services to the client, starts
 * the session manager on the mail thread and adds an account; a test then starts a transfer and
 * waits until its callback has left an outcome. Interrupted transfers are made by destroying an
 * upload's flow or by writing a partial file where the downloader looks for one. Service settings
 * are set through a global function, so a test that wants another server must change them before
 * it starts the transfer.
 */
#include <filesystem>
#include <fstream>

#include "engine/cloud_files/download_huge_attachment.h"
#include "engine/cloud_files/upload_huge_attachment.h"
#include "engine/fetching/mail_fetch_service.h"
#include "engine/listing/mail_list_service.h"
#include "engine/webmail/request_context_getter.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/crypto/crypto.h"
#include "platform/sockets/network_monitor.h"
#include "protocol/channel/session_manager.h"
#include "protocol/rorav/core.h"
#include "shared/service_settings.h"
#include "shared/thread_manager.h"
#include "storage/mail/load_mail.h"
#include "tests/engine_harness/client.h"
#include "tests/engine_harness/webmail_account.h"
#include "tests/peers/channel_services.h"
#include "tests/peers/http_server.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

class HugeAttachmentsTest : public testing::Test {
 protected:
  // The order matters: the settings are in place before the session manager starts and before the
  // account is added.
  explicit HugeAttachmentsTest(const std::string& options = {}) : services_(options), client_(profile_.path()) {
    platform::SetLoopbackCounts(true);
    shared::SetServiceSettings(shared::JsonRead(services_.settings()));
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Startup(); });
    rorav::Core::GetInstance()->SetContextProvider(std::make_shared<RequestContextGetter>());
    account_ = client_.AddAccount(test::MakeWebmailAccount("anna@mail.example", "anna"));
  }
  // This body runs before the members are destroyed, so Shutdown is posted while the services and
  // the client still exist, and to the thread that ran Startup.
  ~HugeAttachmentsTest() override {
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Shutdown(); });
  }

  struct Upload {
    std::unique_ptr<UploadHugeAttachment> flow;
    std::vector<int64_t> steps;
    std::optional<std::string> outcome;  // the file's name, or the error
  };
  // The Upload lives on the heap because both callbacks keep its raw address: returning the
  // unique_ptr moves the ownership, not the object. Replacing the returned Upload also destroys
  // the flow inside it.
  std::unique_ptr<Upload> Start(const std::string& path) {
    auto upload = std::make_unique<Upload>();
    const auto done = [to = upload.get()](const HugeAttachUploadResult& result, const shared::ErrorPtr& error) {
      to->outcome = error ? error->description : result.file_name;
    };
    const auto progress = [to = upload.get()](int64_t sent, int64_t) { to->steps.push_back(sent); };
    upload->flow = std::make_unique<UploadHugeAttachment>(account_, path, done, progress);
    upload->flow->Start();
    return upload;
  }
  // The temporary stream closes at the end of its statement, so the five bytes are written before
  // resize_file extends the file with zeros to the wanted size.
  std::string MakeFile(const char* name, int64_t size) {
    const std::string path = folder_ / name;
    std::ofstream(path) << "begin";
    std::filesystem::resize_file(path, size);
    return path;
  }

  // Members are built in this order and destroyed in reverse, so the services are up before the
  // client and outlast it.
  test::ChannelServices services_;
  const test::TemporaryFolder profile_, folder_;
  test::Client client_;
  int64_t account_ = 0;
};

// TEST_F constructs its fixture without arguments, so another option for the services needs a
// class of its own.
class HugeAttachmentsWithMailsTest : public HugeAttachmentsTest {
 protected:
  HugeAttachmentsWithMailsTest() : HugeAttachmentsTest("--with-mails") {}
};

TEST_F(HugeAttachmentsTest, WhatTheServerHasIsNotSentAgain) {
  constexpr int64_t kPiece = 512 * 1024;
  const std::string path = MakeFile("film.bin", 4 * kPiece);
  auto upload = Start(path);
  // Three progress reports show that the transfer is under way, while part of the 2 MiB should
  // still be missing when the flow is destroyed.
  ASSERT_TRUE(test::Becomes([&] { return upload->steps.size(); }, 3));
  upload->flow.reset();  // the client ends
  upload = Start(path);
  ASSERT_TRUE(test::RunUntil([&] { return upload->outcome.has_value(); }));
  EXPECT_EQ(upload->outcome, "film.bin");
  // The first report of the second run already stands at 1 MiB or more (2 * 524288 bytes), so the
  // run cannot have begun again at the first piece.
  EXPECT_GE(upload->steps.at(0), 2 * kPiece);
  upload = Start(path);
  ASSERT_TRUE(test::RunUntil([&] { return upload->outcome.has_value(); }));
  // The third run finds the whole file on the server: it ends with an outcome but reports no
  // progress.
  EXPECT_TRUE(upload->steps.empty());
}

TEST_F(HugeAttachmentsTest, AnUploadOutlivesItsSession) {
  auto upload = Start(MakeFile("film.bin", 4 << 20));
  ASSERT_TRUE(test::Becomes([&] { return upload->steps.size(); }, 2));
  // The token is refused in the middle of the 4 MiB, and the upload must still end with the file's
  // name instead of an error.
  services_.Order(R"({"do":"refuse_token"})");
  ASSERT_TRUE(test::RunUntil([&] { return upload->outcome.has_value(); }));
  EXPECT_EQ(upload->outcome, "film.bin");
}

TEST_F(HugeAttachmentsTest, WhatCannotBeUploadedSaysWhy) {
  const std::string path = MakeFile("changing.bin", 4 << 20);
  auto upload = Start(path);
  ASSERT_TRUE(test::Becomes([&] { return upload->steps.size(); }, 1));
  // Opening for both reading and writing does not truncate. "other" replaces the five bytes of
  // "begin", so the content changes while the length stays at 4 MiB, and a comparison of sizes
  // alone would miss it.
  std::ofstream(path, std::ios::in | std::ios::out) << "other";
  ASSERT_TRUE(test::RunUntil([&] { return upload->outcome.has_value(); }));
  EXPECT_EQ(upload->outcome, "Get attachment data failed");
  upload = Start(folder_ / "missing");
  ASSERT_TRUE(test::RunUntil([&] { return upload->outcome.has_value(); }));
  EXPECT_EQ(upload->outcome, "Calculate Hash failed");
  upload = Start(MakeFile("larger than the space.bin", int64_t{1} << 30));
  ASSERT_TRUE(test::RunUntil([&] { return upload->outcome.has_value(); }, 60000));
  EXPECT_EQ(upload->outcome, "Not enough space for this attach.");
}

// The mail of the demo whose film lies on the server.
TEST_F(HugeAttachmentsWithMailsTest, ADownloadGoesOnWhereItWas) {
  const auto listed = client_.Expect<ListMailCallback>();
  ListNewMails(cache::GetMailboxByType(account_, entity::kInbox), {}, kAllMails, 2, listed);
  const entity::MailMetas mails = std::get<1>(listed.Wait());
  // The projection works through the pointers in the list, and the result is an iterator, hence
  // (*film)-> further down.
  const auto film = std::ranges::find(mails, "The film", &entity::MailMeta::Subject);
  ASSERT_NE(film, mails.end());
  const auto fetched = client_.Expect<decltype(FetchMailCallbacks::fetch_done)>();
  // The mail is fetched first because its attachments are read from the database afterwards.
  FetchMail(account_, (*film)->LocalId, false, 2, {.fetch_done = fetched});
  fetched.Wait();
  const auto mail = client_.OnDb([&] { return storage::LoadFullMail(account_, (*film)->LocalId); });
  ASSERT_EQ(mail->huge_attachments.size(), 1);
  const HugeAttachKey key{account_, mail->huge_attachments[0]->LocalId};

  // Nothing here creates the folder "new"; the first download has to do it.
  const std::string path = folder_ / "new/film.bin";
  int finished = 0;
  const auto download = [&] {
    const auto done = client_.Expect<HugeAttachFinishCallback>();
    GetHugeDownloads()->Download(key, path, done);
    // The listener joins after the download was requested and must still hear of its end.
    GetHugeDownloads()->AddListener(key, [&](auto...) { ++finished; });
    const shared::ErrorPtr error = std::get<2>(done.Wait());
    return error ? error->description : "";
  };
  EXPECT_EQ(download(), "");
  const std::string whole = test::ReadText(path);
  EXPECT_EQ(whole.size(), 1'280'000);
  EXPECT_EQ(finished, 1);
  EXPECT_EQ(GetHugeDownloads()->GetSavedPath(key), path);
  EXPECT_FALSE(GetHugeDownloads()->IsDownloading(key));

  // An attempt that was broken off leaves its piece beside the place.
  const auto link = std::static_pointer_cast<const entity::HugeMailAttachment>(mail->huge_attachments[0]);
  // The partial file's name carries the first 8 hex digits of the MD5 of the link. The test has to
  // build exactly the downloader's name, or the piece would be left lying and the count of files
  // below would be 2.
  const std::string mark =
      platform::crypto::ToHex(platform::crypto::Hash(platform::crypto::HashKind::kMd5, link->HudgeAttachUrl));
  // 1,000,000 of the 1,280,000 bytes are there already, which leaves 280,000 to fetch.
  std::ofstream(folder_ / "new/.film.bin-" + mark.substr(0, 8) + ".part") << whole.substr(0, 1'000'000);
  std::filesystem::remove(path);
  EXPECT_EQ(download(), "");
  EXPECT_EQ(test::ReadText(path), whole);
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder_ / "new"), {}), 1);

  // Servers that do not say how long the whole is, or begin elsewhere than they were asked to.
  for (const char* range : {"0-999/*", "0-999/1280000"}) {
    // The handler needs the address of the server it is passed to, so it reads this pointer when a
    // request comes; it is set before the settings lead anybody there.
    const test::HttpServer* self = nullptr;
    const test::HttpServer server([&](const test::HttpRequest& request) -> test::HttpAnswer {
      if (request.method == "POST") return {.body = R"({"code":200,"url":")" + self->Url("/film") + "\"}"};
      if (request.Header("range").empty()) return {.body = whole};
      // Whatever range was asked for, bytes 0 to 999 come back. A downloader that wanted byte 1000
      // onwards and appended them would spoil the file; the whole film comes only to a request
      // without a range.
      return {.code = 206, .body = whole.substr(0, 1000), .headers = {std::string("Content-Range: bytes ") + range}};
    });
    self = &server;
    shared::Json settings = shared::JsonRead(services_.settings());
    settings.SetPath("web_services.huge_attachment_links", server.Url(""));
    shared::SetServiceSettings(settings);
    std::filesystem::remove(path);
    EXPECT_EQ(download(), "");
    // Comparing inside EXPECT_TRUE keeps a failure from printing two texts of 1,280,000 bytes.
    EXPECT_TRUE(test::ReadText(path) == whole) << range;
    EXPECT_TRUE(
        test::Becomes([&] { return std::distance(std::filesystem::directory_iterator(folder_ / "new"), {}); }, 1));
  }

  // A file that was deleted is another matter than a server that cannot just now.
  for (const auto& [answer, code] :
       std::map<int, uint32_t>{{404, kHugeFileDeleted}, {410, kHugeFileDeleted}, {503, 4}}) {
    const test::HttpServer* self = nullptr;
    const test::HttpServer server([&, answer](const test::HttpRequest& request) -> test::HttpAnswer {
      if (request.method == "POST") return {.body = R"({"code":200,"url":")" + self->Url("/film") + "\"}"};
      return {.code = answer, .body = "no film"};
    });
    self = &server;
    shared::Json settings = shared::JsonRead(services_.settings());
    settings.SetPath("web_services.huge_attachment_links", server.Url(""));
    shared::SetServiceSettings(settings);
    const auto done = client_.Expect<HugeAttachFinishCallback>();
    GetHugeDownloads()->Download(key, path, done);
    const shared::ErrorPtr error = std::get<2>(done.Wait());
    // Success counts as 0, which none of the three rows expects, so a download that wrongly
    // succeeds fails here too.
    EXPECT_EQ(error ? error->code : 0, code) << answer;
  }

  // A failed download must leave alone a file that already stands at its destination.
  std::ofstream(path) << "mine";
  services_.Stop();
  EXPECT_NE(download(), "");
  EXPECT_EQ(test::ReadText(path), "mine");
}

}  // namespace
}  // namespace qx
