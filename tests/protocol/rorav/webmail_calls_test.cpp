#include "entity/mail_meta.h"
#include "platform/crypto/crypto.h"
#include "protocol/rorav/core.h"
#include "protocol/rorav/token_manager.h"
#include "tests/protocol/services_test.h"
#include "tests/support/becomes.h"

namespace rorav {
namespace {

constexpr char kAnna[] = "anna@mail.example", kBen[] = "ben@mail.example";
constexpr int64_t kOfAnna = 1, kOfBen = 2;

using Infos = std::vector<MessageInfoPtr>;
using Folders = std::vector<FolderEntry>;
using Composition = std::shared_ptr<ComposeData>;

struct Context final : RequestContext, ContextProvider {
  explicit Context(int64_t account) : account(account) {}
  std::shared_ptr<RequestContext> GetContext(int64_t id) override { return std::make_shared<Context>(id); }
  TokenProvider* GetTokenProvider() override { return TokenManager::GetInstance(); }
  int64_t GetAccountId() const override { return account; }

  const int64_t account;
};

class WebmailCallsTest : public test::ServicesTest {
 protected:
  WebmailCallsTest() {
    core().SetContextProvider(std::make_shared<Context>(0));
    int logins = 0;
    core().Login(kOfAnna, kAnna, "anna", [&](const auto& token, const auto&) { logins += token != nullptr; });
    core().Login(kOfBen, kBen, "ben", [&](const auto& token, const auto&) { logins += token != nullptr; });
    EXPECT_TRUE(test::Becomes([&] { return logins; }, 2));
  }

  // The value that a call answers with; an error goes into `error_`.
  template <class T, class Method, class... Args>
  T Ask(Method call, int64_t account, Args... args) {
    std::optional<T> answer;
    (core().*call)(account, std::move(args)..., [&](const shared::ErrorPtr& error, T value) {
      error_ = error;
      answer = std::move(value);
    });
    EXPECT_TRUE(test::RunUntil([&] { return answer.has_value(); }));
    return answer.value_or(T());
  }
  // The error of a call of Anna's; 0: none.
  template <class Method, class... Args>
  uint32_t Do(Method call, Args... args) {
    bool answered = false;
    (core().*call)(kOfAnna, std::move(args)..., [&](const shared::ErrorPtr& error) {
      error_ = error;
      answered = true;
    });
    EXPECT_TRUE(test::RunUntil([&] { return answered; }));
    return error_ ? error_->code : 0;
  }
  Core::Ids ListInbox(int64_t account) {
    return Ask<Core::Ids>(&Core::ListMessages, account, ListMessagesParam{.folders = {1}});
  }
  static Core& core() { return *Core::GetInstance(); }

  shared::ErrorPtr error_;
};

TEST_F(WebmailCallsTest, MailsAreListedChangedFoundAndDeleted) {
  services_.Order(R"({"do":"mail","user":"anna@mail.example","subject":"Plan","text":"The  plan\nis here"})");
  services_.Order(R"({"do":"mail","user":"anna@mail.example","subject":"Other"})");
  const Core::Ids ids =
      Ask<Core::Ids>(&Core::ListMessages, kOfAnna, ListMessagesParam{.folders = {1}, .descending = false});
  ASSERT_EQ(ids.size(), 2);
  const auto infos = Ask<Infos>(&Core::GetMessageInfos, kOfAnna, ids, InfoPreset::kAll);
  ASSERT_EQ(infos.size(), 2);
  EXPECT_EQ(*infos[0]->summary, "The  plan  is here");
  entity::MailMeta meta;
  FillMailMetaFromMessageInfo(kAnna, *infos[0], &meta);
  EXPECT_EQ(meta.Subject, "Plan");
  EXPECT_EQ(meta.Mailbox, "1");
  EXPECT_EQ(meta.Froms.mail, "zoe@far.example");
  EXPECT_TRUE(meta.Unread);
  EXPECT_FALSE(meta.Starred);
  EXPECT_NE(meta.MessageId, "");
  EXPECT_EQ(meta.Topicid, meta.MessageId);

  EXPECT_EQ(Do(&Core::UpdateMessageInfos, Core::Ids{ids[0]}, MessageChange{.read = true, .starred = true}), 0);
  EXPECT_EQ(Ask<Core::Ids>(&Core::ListMessages, kOfAnna, ListMessagesParam{.folders = {1}, .read = false}),
            Core::Ids{ids[1]});
  EXPECT_EQ(Do(&Core::MarkAllRead, 1), 0);
  EXPECT_TRUE(Ask<Core::Ids>(&Core::ListMessages, kOfAnna, ListMessagesParam{.folders = {1}, .read = false}).empty());
  const SearchResult found =
      Ask<SearchResult>(&Core::SearchMessages, kOfAnna,
                        SearchOptions{.pattern = "Plan", .field = SearchOptions::kSubject, .folders = {1}});
  EXPECT_EQ(found.messages, Core::Ids{ids[0]});

  EXPECT_EQ(Do(&Core::UpdateMessageInfos, Core::Ids{ids[0]}, MessageChange{.folder = 4}), 0);
  EXPECT_EQ(Do(&Core::DeleteMails, Core::Ids{ids[1]}), 0);
  EXPECT_TRUE(ListInbox(kOfAnna).empty());
  EXPECT_EQ(Do(&Core::EmptyFolder, "4"), 0);
  EXPECT_TRUE(Ask<Infos>(&Core::GetMessageInfos, kOfAnna, ids, InfoPreset::kId).empty());
}

TEST_F(WebmailCallsTest, FoldersAreMadeRenamedAndDeleted) {
  const std::string id = Ask<std::string>(&Core::CreateFolder, kOfAnna, "", "Work");
  EXPECT_EQ(Do(&Core::UpdateFolder, FolderChange{.id = id, .name = "Office"}), 0);
  const auto folders = Ask<Folders>(&Core::ListAllFolders, kOfAnna);
  const auto found = std::ranges::find(folders, "Office", &FolderEntry::name);
  ASSERT_NE(found, folders.end());
  EXPECT_EQ(found->id, id);
  EXPECT_FALSE(found->system);
  EXPECT_EQ(Ask<std::string>(&Core::CreateFolder, kOfAnna, "", "Office"), "");
  EXPECT_EQ(error_->code, kFolderExists);
  EXPECT_EQ(Do(&Core::DeleteFolder, id), 0);

  // What is no number names no folder, least of all another one.
  Do(&Core::EmptyFolder, "1a");
  EXPECT_EQ(error_->category, shared::Error::kLogic);
  Ask<std::string>(&Core::CreateFolder, kOfAnna, "x", "Lost");
  EXPECT_EQ(error_->category, shared::Error::kLogic);
}

TEST_F(WebmailCallsTest, AMailIsWrittenSentAndTakenBack) {
  const test::TemporaryFolder folder;
  const std::string file = folder / "long.txt";
  std::string content(600'000, 'a');
  for (size_t i = 0; i < content.size(); ++i) content[i] = static_cast<char>('a' + i * i % 26);
  test::WriteText(file, content);

  ComposeData data = {.action = ComposeAction::kSave, .subject = "Draft", .content = "<p>Hi</p>", .is_html = true};
  data.to = {kBen};
  const auto draft = Ask<Composition>(&Core::Compose, kOfAnna, data);
  ASSERT_TRUE(draft);
  EXPECT_NE(draft->draft_id, "");
  const UploadInfo prepared = Ask<UploadInfo>(
      &Core::UploadPrepare, kOfAnna,
      UploadInfo{.compose_id = draft->id, .file_name = "long.txt", .attachment_id = -1, .size = 600'000});
  const UploadInfo uploaded = Ask<UploadInfo>(&Core::UploadAttach, kOfAnna, draft->id, prepared.attachment_id, file,
                                              int64_t{600'000}, TransferProgress());
  EXPECT_EQ(uploaded.actual_size, 600'000);
  Ask<UploadInfo>(&Core::UploadAttach, kOfAnna, draft->id, prepared.attachment_id, file, int64_t{600'001},
                  TransferProgress());  // it has changed since
  EXPECT_TRUE(error_);

  services_.Order(R"({"do":"need_code","user":"anna@mail.example"})");
  ComposeData send = {.id = draft->id, .action = ComposeAction::kDeliver};
  Ask<Composition>(&Core::Compose, kOfAnna, send);
  EXPECT_EQ(error_->code, kVerifyCodeNeeded);
  EXPECT_NE(Ask<std::string>(&Core::GenerateVerifyCode, kOfAnna), "");
  const std::string answer = services_.Order(R"({"do":"code","user":"anna@mail.example"})");
  send.verify_code = shared::JsonRead(answer).Get("code", std::string());
  Ask<Composition>(&Core::Compose, kOfAnna, send);
  EXPECT_FALSE(error_);

  const Core::Ids arrived = ListInbox(kOfBen);
  ASSERT_EQ(arrived.size(), 1);
  const std::string whole =
      Ask<std::string>(&Core::GetMessageData, kOfBen, arrived[0], int64_t{0}, "", TransferProgress());
  EXPECT_THAT(whole, testing::HasSubstr("Subject: Draft"));
  const ReadMessageData parts = Ask<ReadMessageData>(&Core::ReadMessage, kOfBen, arrived[0], Core::Ids());
  EXPECT_THAT(parts.html.content.value_or(""), testing::HasSubstr("<p>Hi</p>"));
  ASSERT_EQ(parts.attachments.size(), 1);
  EXPECT_EQ(parts.attachments[0].file_name, "long.txt");
  int64_t progress = 0;
  const std::string path =
      Ask<std::string>(&Core::GetMessageData, kOfBen, arrived[0], int64_t{parts.attachments[0].id}, folder.path(),
                       TransferProgress([&](int64_t done, int64_t) { progress = done; }));
  EXPECT_EQ(test::ReadText(path), content);
  EXPECT_EQ(progress, 600'000);
  // The line breaks in the middle: no half file stays.
  services_.Order(R"({"do":"next","service":128,"name":"xqpm:getMessageData","cut":1000})");
  Ask<std::string>(&Core::GetMessageData, kOfBen, arrived[0], int64_t{parts.attachments[0].id}, folder.path(),
                   TransferProgress());
  EXPECT_TRUE(error_);
  EXPECT_FALSE(std::filesystem::exists(path));
  // A folder that cannot be written to is no success.
  EXPECT_EQ(Ask<std::string>(&Core::GetMessageData, kOfBen, arrived[0], int64_t{parts.attachments[0].id}, file,
                             TransferProgress()),
            "");
  EXPECT_EQ(error_->code, kUnknownFailure);

  const Core::Ids sent = Ask<Core::Ids>(&Core::ListMessages, kOfAnna, ListMessagesParam{.folders = {3}});
  ASSERT_EQ(sent.size(), 1);
  EXPECT_TRUE(Ask<bool>(&Core::WithdrawSet, kOfAnna, true));
  EXPECT_TRUE(Ask<DeliveryRecords>(&Core::ListDeliveryHistory, kOfAnna, sent[0])[kBen].recallable);
  EXPECT_EQ(Ask<RecallResults>(&Core::MailRecall, kOfAnna, sent[0], Core::Ids()), (RecallResults{{kBen, 2}}));
  EXPECT_TRUE(ListInbox(kOfBen).empty());
}

TEST_F(WebmailCallsTest, AHugeFileGoesOnWhereItWas) {
  const std::string first(600'000, 'a'), second = "the end";
  const HugeFile file = {
      .path = "/films/旅行.bin",
      .md5 = platform::crypto::ToHex(platform::crypto::Hash(platform::crypto::HashKind::kMd5, first + second)),
      .size = static_cast<int64_t>(first.size() + second.size())};
  const auto check = [&] { return Ask<HugeFileInfo>(&Core::QueryHugeAttach, kOfAnna, file); };
  const auto begin = [&](const HugeFileInfo& info) {
    return Ask<bool>(&Core::RangeHugeAttach, kOfAnna, info, info.existing, file.size - info.existing);
  };
  const HugeFileInfo fresh = check();
  EXPECT_FALSE(fresh.fid.empty());
  EXPECT_TRUE(begin(fresh));
  EXPECT_TRUE(Ask<bool>(&Core::UploadHugeAttach, kOfAnna, fresh, first));
  core().ByeHugeAttachment(kOfAnna, fresh.id);

  const HugeFileInfo half = check();
  EXPECT_EQ(half.fid, fresh.fid);
  EXPECT_EQ(half.existing, 600'000);
  EXPECT_FALSE(half.exists);
  EXPECT_TRUE(begin(half));
  EXPECT_TRUE(Ask<bool>(&Core::UploadHugeAttach, kOfAnna, half, second));
  EXPECT_TRUE(check().exists);

  using Entries = std::vector<HugeAttachmentEntry>;
  const Entries files = Ask<Entries>(&Core::ListHugeAttachments, kOfAnna);
  ASSERT_EQ(files.size(), 1);
  EXPECT_EQ(files[0].file_name, "旅行.bin");
  EXPECT_EQ(files[0].size, file.size);
  constexpr int64_t kDay = 86400;
  EXPECT_EQ((files[0].expires - files[0].created) / kDay, 15);
  EXPECT_EQ(files[0].expires, half.expires);
  const auto deleted =
      Ask<DeletedHugeAttachments>(&Core::DeleteHugeAttachments, kOfAnna, std::vector<int64_t>{files[0].fid, 7});
  EXPECT_EQ(deleted.deleted, std::vector{files[0].fid});
  EXPECT_EQ(deleted.failed.count(7), 1);
  EXPECT_TRUE(Ask<Entries>(&Core::ListHugeAttachments, kOfAnna).empty());
}

TEST_F(WebmailCallsTest, AWholeMailGoesWithItsOwnHeaders) {
  ComposeWithMIMEData data = {.subject = "Whole", .to = {kBen}, .save_sent_copy = true};
  const auto make = [](std::string text) {
    return mail::MessageSource::FromText(std::make_shared<const std::string>(std::move(text)));
  };
  data.message =
      make("From: anna@mail.example\r\nTo: ben@mail.example\r\nSubject: Whole\r\n\r\n" + std::string(400'000, 'x'));
  std::vector<int64_t> steps;
  EXPECT_NE(Ask<std::string>(&Core::ComposeWithMIME, kOfAnna, data,
                             TransferProgress([&](int64_t done, int64_t) { steps.push_back(done); })),
            "");
  EXPECT_EQ(steps, (std::vector<int64_t>{0, 256 * 1024}));
  EXPECT_EQ(ListInbox(kOfBen).size(), 1);

  data.message = make("From: anna@mail.example\r\nSubject: Whole\r\n\r\n");
  data.to = {"nobody@mail.example"};
  EXPECT_EQ(Ask<std::string>(&Core::ComposeWithMIME, kOfAnna, data, TransferProgress()), "");
  EXPECT_EQ(error_->code, kRecipientRefused);
  EXPECT_EQ(error_->user_info, R"(["nobody@mail.example"])");
}

TEST_F(WebmailCallsTest, TheAccountsSettingsAreThoseOfTheServer) {
  const UserInfo info = Ask<UserInfo>(&Core::GetUserInfo, kOfAnna, true);
  ASSERT_FALSE(info.senders.empty());
  EXPECT_EQ(info.senders[0].type, 1);
  EXPECT_EQ(info.signatures.size(), 1);
  entity::SenderEntry sender = info.senders[0];
  sender.address.name = "Anna B.";
  EXPECT_EQ(Do(&Core::SetSenderName, kAnna, sender), 0);
  EXPECT_EQ(Ask<UserInfo>(&Core::GetUserInfo, kOfAnna, true).senders[0].address.name, "Anna B.");
  sender.address.mail = "other@mail.example";
  EXPECT_EQ(Do(&Core::SetSenderName, kAnna, sender), kAccountServiceRefused);
  EXPECT_EQ(error_->user_info, "404");
  EXPECT_EQ(Do(&Core::SyncPOPAccount), 0);
}

}  // namespace
}  // namespace rorav
