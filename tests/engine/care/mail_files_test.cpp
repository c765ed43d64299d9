/*
 * Takes mails out of accounts into .eml files and back in, and compares the bytes on both ends
 * with what a local Dovecot server holds. The fixture turns the export notifications into one
 * string, told_, and sets ended_ when a run finishes or is cancelled; WaitForEnd waits for that
 * flag and clears it for the next run. Imports are followed through their own notifications and
 * through the records on disk that let a restarted client go on. Further tests cover the file
 * names, hidden recipients and cancelling.
 */
#include <algorithm>

#include "engine/arrival/mail_notification_flow.h"
#include "engine/care/export_mail_job.h"
#include "engine/care/import_eml_files.h"
#include "engine/care/import_record.h"
#include "engine/care/mail_export_manager.h"
#include "engine/care/mail_for_others.h"
#include "engine/frame/flow_manager.h"
#include "engine/frame/mail_server.h"
#include "engine/listing/mail_list_service.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/delegates.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "protocol/base/error_meaning.h"
#include "shared/thread_manager.h"
#include "storage/account/account_path_provider.h"
#include "storage/mail/load_mail.h"
#include "tests/engine_harness/client.h"

namespace qx {
namespace {

constexpr const char* kUser = "anna@example.org";

// Signed, so that a single other byte would break it; parts that no builder would write like this.
std::string MakeMessage(const std::string& subject, const std::string& id) {
  // The odd spacing, the folded header, the preamble, the epilogue, the 8-bit text and the line of
  // 70,000 characters would not survive if the message were parsed and built anew. The literal is
  // split after \xDF because the e that follows would otherwise be read as one more hex digit.
  return "Received: from a by b; Thu, 5 Mar 2020 10:00:00 +0100\r\nfrom:   bert@example.org\r\nX-Odd:\tkept\r\n  as it "
         "is\r\n"
         "Subject: " +
         subject + "\r\nMessage-ID: <" + id +
         "@example.org>\r\nDate: Thu, 5 Mar 2020 09:59:58 +0100\r\nMIME-Version: 1.0\r\n"
         "Content-Type: multipart/signed; protocol=\"application/pgp-signature\"; boundary=s\r\n\r\npreamble\r\n"
         "--s\r\nContent-Type: multipart/mixed; boundary=m\r\n\r\n"
         "--m\r\nContent-Type: text/plain; charset=iso-8859-1\r\nContent-Transfer-Encoding: 8bit\r\n\r\nGr\xFC\xDF"
         "e  \r\n"
         "--m\r\nContent-Type: text/csv; name=a.csv\r\nContent-Disposition: attachment; filename=a.csv\r\n\r\n" +
         std::string(70'000, 'x') + "\r\n--m--\r\n" +
         "--s\r\nContent-Type: application/pgp-signature; name=signature.asc\r\n\r\nabc\r\n--s--\r\nepilogue\r\n";
}

TEST(MakeMailFileName, IsOneThatEveryDiskTakes) {
  // A colon, slash or question mark becomes a hyphen, and leading dots and blanks go while a final
  // dot stays. If nothing remains, as for ".." or for white space including the ideographic space,
  // the name is (无主题). 250 letters are cut to 200 before .eml is added.
  const struct {
    std::string subject, name;
  } cases[] = {
      {"Re: a/b?", "Re- a-b-.eml"},
      {" \t\r\n　", "(无主题).eml"},
      {std::string(250, 'a'), std::string(200, 'a') + ".eml"},
      {"... and more.", "and more..eml"},
      {"..", "(无主题).eml"},
  };
  for (const auto& [subject, name] : cases) EXPECT_EQ(MakeMailFileName(subject), name);
  // The character takes three bytes in UTF-8, so the subject has 300. Without the four bytes of
  // .eml at most 243 may remain, and the remainder of zero shows that no character was cut in two.
  std::string chinese;
  for (int i = 0; i < 100; ++i) chinese += "邮";
  const std::string name = MakeMailFileName(chinese);
  EXPECT_LE(name.size(), 247u);
  EXPECT_EQ((name.size() - 4) % 3, 0u);
}

class MailFilesTest : public testing::Test {
 protected:
  MailFilesTest() {
    server_.AddUser(kUser, "secret");
    client_ = std::make_unique<test::Client>(profile_.path());
    platform::CreateFolder(folder_);
    events_.OnMailExportStarted = [this](int32_t total) { told_ += "started " + std::to_string(total) + "; "; };
    // Makes the handler for either way a run can end. The numbers are total, done and failed, so
    // 1/0/1 is a single mail that could not be exported.
    const auto tell = [this](const char* what) {
      return [this, what](int32_t total, int32_t done, int32_t failed) {
        told_ += what + std::to_string(total) + "/" + std::to_string(done) + "/" + std::to_string(failed) + "; ";
        ended_ = true;
      };
    };
    events_.OnMailExportFinished = tell("finished ");
    events_.OnMailExportCanceled = tell("cancelled ");
  }
  entity::MailMetas List(int64_t account, const std::string& mailbox = "INBOX") {
    const auto listed = client_->Expect<ListMailCallback>();
    ListNewMails(cache::GetMailboxById(account, mailbox), {}, kAllMails, 2, listed);
    return std::get<1>(listed.Wait());
  }
  // Clears the flag as it reads it, so the next call waits for another run instead of seeing this
  // end again.
  bool WaitForEnd() {
    return test::RunUntil([this] { return std::exchange(ended_, false); });
  }
  std::vector<std::string> ListFiles() const {
    std::vector<std::string> names;
    for (const auto& file : platform::ListFolder(folder_)) names.push_back(file.name);
    std::ranges::sort(names);
    return names;
  }
  // Sorted by content and not by file name, as ReadServer does it, so that the two can be compared
  // directly.
  std::vector<std::string> ReadFiles() const {
    std::vector<std::string> texts;
    for (const std::string& name : ListFiles()) texts.push_back(test::ReadText(platform::JoinPath(folder_, name)));
    std::ranges::sort(texts);
    return texts;
  }
  std::vector<std::string> ReadServer(const std::string& mailbox) const {
    std::vector<std::string> texts = server_.ReadMails(kUser, mailbox);
    std::ranges::sort(texts);
    return texts;
  }

  // Members are destroyed from the last to the first: events_ goes before told_ and ended_, which
  // its handlers write, then the client, then the server, and the folder on disk at the end.
  const test::TemporaryFolder profile_;
  const std::string folder_ = profile_ / "out";
  test::Dovecot server_;
  std::unique_ptr<test::Client> client_;
  std::string told_;
  bool ended_ = false;
  notify::MailExportNotificationDelegate events_;
};

TEST_F(MailFilesTest, LeaveAndEnterAnImapServerByteForByte) {
  for (const char* id : {"1", "2", "3"}) server_.Deliver(kUser, "INBOX", MakeMessage("same", id));
  server_.Deliver(kUser, "Work", "Subject: there\r\n\r\n");
  const int64_t account = client_->AddIMAPAccount(server_, kUser, "secret");
  MailExportManager::GetInstance()->ExportMails(folder_, List(account));
  ASSERT_TRUE(WaitForEnd());
  EXPECT_EQ(told_, "started 3; finished 3/3/0; ");
  // Equal subjects get a number in brackets. The sorted list has same.eml last because a space
  // comes before a dot.
  EXPECT_EQ(ListFiles(), (std::vector<std::string>{"same (1).eml", "same (2).eml", "same.eml"}));
  EXPECT_EQ(ReadFiles(), ReadServer("INBOX"));

  // The missing file and the one that is no mail come first, to show that they do not keep the
  // three good ones from being uploaded.
  std::vector<std::string> paths{profile_ / "missing.eml", profile_ / "noise.eml"};
  test::WriteText(paths[1], "\x01\x02 no mail\n");
  for (const std::string& name : ListFiles()) paths.push_back(platform::JoinPath(folder_, name));
  int uploaded = 0;
  notify::MailImportNotificationDelegate import_events;
  import_events.OnMailUploaded = [&](const entity::AccountMeta&, const std::string&) { ++uploaded; };
  ImportEmlFiles(cache::GetMailboxById(account, "Work"), paths);
  ASSERT_TRUE(test::RunUntil([&] { return uploaded > 0; }));
  std::vector<std::string> work = ReadServer("Work");
  std::erase(work, "Subject: there\r\n\r\n");
  EXPECT_EQ(work, ReadServer("INBOX"));
  const entity::MailMetas listed = List(account, "Work");
  // This is 10:00:00 +0100 from the Received line, in milliseconds. The Date line is two seconds
  // earlier and would give 1583398798000, so the two cannot be confused.
  EXPECT_EQ(listed.front()->ReceivedDate, 1583398800000);  // not the day of the import
  // One notification stands for the whole import, though three mails were uploaded.
  EXPECT_EQ(uploaded, 1);

  // What the server has no more is built of what is here.
  server_.Kill();
  const entity::MailMetas stored = client_->ReadStoredMails(account, "INBOX");
  MailExportManager::GetInstance()->ExportMail(folder_ + "/same.eml", stored.front());
  ASSERT_TRUE(WaitForEnd());
  EXPECT_TRUE(told_.ends_with("finished 1/0/1; ")) << told_;  // its file never came here
  // same.eml was there from the first export. The failed one must neither remove it nor leave a
  // further file behind.
  EXPECT_EQ(ReadFiles().size(), 3u);
}

TEST_F(MailFilesTest, OfPop3ComeBackWhole) {
  const std::string message = MakeMessage("one", "1");
  server_.Deliver(kUser, "INBOX", message);
  const int64_t account = client_->AddPOPAccount(server_, kUser, "secret");
  const entity::MailMetas mails = List(account, "1");
  ASSERT_EQ(mails.size(), 1u);
  const std::string file = folder_ + "/mine.eml";
  // ExportMail writes to exactly the path it is given and replaces what is there, whereas
  // ExportMails picks free names in a folder.
  test::WriteText(file, "old");
  MailExportManager::GetInstance()->ExportMail(file, mails[0]);
  ASSERT_TRUE(WaitForEnd());
  EXPECT_EQ(test::ReadText(file), message);

  entity::MailMetas imported;
  notify::MailImportNotificationDelegate import_events;
  import_events.OnMailImported = [&](const entity::AccountMeta&, const std::string&, const entity::MailMetas& mails) {
    imported = mails;
  };
  // An import of no files is allowed and must not disturb the one that follows.
  ImportEmlFiles(cache::GetMailboxById(account, "20"), {});
  ImportEmlFiles(cache::GetMailboxById(account, "3"), {profile_ / "missing.eml", file});
  ASSERT_TRUE(test::RunUntil([&] { return !imported.empty(); }));
  ASSERT_EQ(imported.size(), 1u);
  EXPECT_EQ(imported[0]->Mailbox, "3");
  EXPECT_EQ(imported[0]->MessageId, "1@example.org");
  const auto mail = client_->OnDb([&] { return storage::LoadFullMail(account, imported[0]->LocalId); });
  ASSERT_FALSE(mail->attachments.empty());
  EXPECT_EQ(test::ReadText(mail->attachments[0]->LocalPath), std::string(70'000, 'x'));

  // The client ended before it had noted that.
  const std::string account_folder = storage::AccountPathProvider::GetInstance()->GetAccountPath(account);
  ASSERT_FALSE(WriteImportRecord(account_folder, "3", {file}).empty());
  // The record names a file whose mail is already in folder 3. Going on has to notice that and
  // drop the record, leaving one mail there and not two.
  GoOnWithImports(account);
  EXPECT_TRUE(test::RunUntil([&] { return ReadImportRecords(account_folder).empty(); }));
  EXPECT_EQ(client_->ReadStoredMails(account, "3").size(), 1u);

  // The server has none of it: the file that was dropped is kept.
  const auto exported = client_->Expect<std::function<void(bool, const std::string&)>>();
  MailExportManager::GetInstance()->ExportMailForOthers(folder_, imported[0], exported);
  EXPECT_TRUE(std::get<0>(exported.Wait()));
  EXPECT_EQ(std::get<1>(exported.Wait()), folder_ + "/one.eml");
  EXPECT_EQ(test::ReadText(folder_ + "/one.eml"), message);

  const auto refused = client_->Expect<std::function<void(bool, const std::string&)>>();
  // Without a folder the callback still comes, with false, so a caller is not left waiting.
  MailExportManager::GetInstance()->ExportMailForOthers("", imported[0], refused);
  EXPECT_FALSE(std::get<0>(refused.Wait()));
}

TEST_F(MailFilesTest, AnUploadThatWasCutOffGoesOnAndNamesWhatFails) {
  std::vector<std::string> files;
  // One file for each state an interrupted import can leave: settled is noted as done, waits has
  // still to be uploaded, lost has no file, and there is on the server without being noted. So
  // just waits may be added, and just lost may be reported.
  for (const char* const name : {"settled", "waits", "lost", "there"}) {
    files.push_back(folder_ + "/" + name + ".eml");
    if (name != std::string("lost")) test::WriteText(files.back(), MakeMessage(name, name));
  }
  server_.Deliver(kUser, "Work", MakeMessage("there", "there"));  // the client ended before it heard of that
  const int64_t account = client_->AddIMAPAccount(server_, kUser, "secret");
  const std::string account_folder = storage::AccountPathProvider::GetInstance()->GetAccountPath(account);
  SettleImport(WriteImportRecord(account_folder, "Work", files), files[0]);

  // Reset first, because the assignment below alone would build the second client while the first
  // still lives on the same profile.
  client_.reset();
  server_.Stop();  // as for a computer that has no network yet
  client_ = std::make_unique<test::Client>(profile_.path());
  std::vector<std::string> failed;
  SetImportFailures([&](const entity::Mailbox& mailbox, const std::vector<std::string>& paths) {
    EXPECT_EQ(mailbox.Id, "Work");
    failed = paths;
  });
  GoOnWithImports(account);
  const auto read = client_->Expect<std::function<void()>>();
  // An empty task sent through the file thread. Its reply follows the work queued there earlier,
  // so the files are read while the server is still off.
  shared::PostTaskAndReply(
      shared::QX_FILE, [] {}, std::function<void()>(read));
  read.Wait();
  const auto asked = client_->Expect<std::function<void(const shared::ErrorPtr&, const entity::MailMetas&)>>();
  // This request has to fail, which shows that the client has met the missing connection before
  // the server comes back.
  MailServer::Of(entity::kImap)->ReadNewestMails(cache::GetMailboxById(account, "Work"), 1, asked);
  EXPECT_EQ(mail::MeaningOf(std::get<0>(asked.Wait())), mail::Meaning::kNoConnection);
  server_.Start();
  FlowManager::GetInstance()->Get<MailNotificationFlowScheduler>()->StartFetch(account, false);  // they follow at once
  ASSERT_TRUE(test::RunUntil([&] { return !failed.empty(); }, 30000));
  EXPECT_EQ(failed, std::vector{files[2]});
  // The texts are alike up to the subject, so in sorted order there precedes waits. settled is
  // absent although its file exists, because the record was believed.
  EXPECT_EQ(ReadServer("Work"),
            (std::vector<std::string>{MakeMessage("there", "there"), MakeMessage("waits", "waits")}));
  EXPECT_TRUE(test::RunUntil([&] { return ReadImportRecords(account_folder).empty(); }));
}

TEST_F(MailFilesTest, HiddenRecipientsLeaveOnlyForTheUserHimself) {
  // The body has a line that looks like a Bcc header. It has to stay when the real header is taken
  // out.
  const std::string rest = "To: ben@example.org\r\nSubject: mine\r\n\r\nBcc: text\r\n";
  server_.Deliver(kUser, "Sent", "Bcc: carl@example.org\r\n" + rest);
  const entity::MailMetas mails = List(client_->AddIMAPAccount(server_, kUser, "secret"), "Sent");
  ASSERT_EQ(mails.size(), 1u);
  const std::string saved = folder_ + "/saved.eml";
  MailExportManager::GetInstance()->ExportMail(saved, mails[0]);
  ASSERT_TRUE(WaitForEnd());
  EXPECT_EQ(test::ReadText(saved), "Bcc: carl@example.org\r\n" + rest);

  const auto exported = client_->Expect<std::function<void(bool, const std::string&)>>();
  MailExportManager::GetInstance()->ExportMailForOthers(folder_, mails[0], exported);
  ASSERT_TRUE(std::get<0>(exported.Wait()));
  EXPECT_EQ(test::ReadText(folder_ + "/mine.eml"), rest);

  // The saved file, which he attaches later.
  const std::string attached = GetFileForOthers(saved);
  EXPECT_EQ(platform::NameOf(attached), "saved.eml");
  EXPECT_EQ(test::ReadText(attached), rest);
  EXPECT_TRUE(test::ReadText(saved).starts_with("Bcc:"));
  // A file without hidden recipients needs no copy, so its own path comes back.
  EXPECT_EQ(GetFileForOthers(attached), attached);
  const std::string large = rest + std::string(30 << 20, 'b');  // more than is read at once
  // The same path now has other content, so a copy made for the earlier content would not pass
  // either.
  ASSERT_TRUE(platform::WriteFile(saved, "Bcc: carl@example.org\r\n" + large));
  // Compared inside EXPECT_TRUE, since EXPECT_EQ would print both texts of 30 MiB on a failure.
  EXPECT_TRUE(test::ReadText(GetFileForOthers(saved)) == large);
}

TEST_F(MailFilesTest, ARunCanBeCancelledAndFollowedByAnother) {
  for (int i = 0; i < 5; ++i) server_.Deliver(kUser, "INBOX", MakeMessage(std::to_string(i), std::to_string(i)));
  const int64_t account = client_->AddIMAPAccount(server_, kUser, "secret");
  const entity::MailMetas mails = List(account);
  MailExportManager* const manager = MailExportManager::GetInstance();
  // Cancelling when nothing runs must tell nobody anything; told_ below begins with the start of
  // the run.
  manager->Cancel();
  manager->ExportMails(folder_, mails);
  manager->Cancel();
  EXPECT_EQ(told_, "started 5; cancelled 5/0/0; ");
  // The cancelled run has set the flag, and WaitForEnd would return at once if it stayed. The
  // counts of the second run must not include late results of the first.
  ended_ = false;
  told_.clear();
  manager->ExportMails(folder_, {mails[0], mails[1]});
  ASSERT_TRUE(WaitForEnd());
  EXPECT_EQ(told_, "started 2; finished 2/2/0; ");
}

}  // namespace
}  // namespace qx
