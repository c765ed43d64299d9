/*
 * Plays one user with several computers against a local cloud service and checks what each
 * computer shows after logins, logouts, lost answers and changes made elsewhere. A Computer
 * connects a client to the service and logs it in by a code from the service's log. Caches and
 * services are shared by the whole process, so computers in one test take turns in nested blocks,
 * or run as separate processes when they must be online together. The tests script the service's
 * next answers, then count requests and answers in its log to tell a repeated upload from one that
 * was rightly left out.
 */
#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <set>

#include "engine/accounts/account_life_span.h"
#include "engine/cloud/cloud_data_services.h"
#include "engine/cloud/cloud_data_sync.h"
#include "engine/cloud/cloud_lifespan.h"
#include "engine/cloud/cloud_login.h"
#include "engine/cloud/cloud_service.h"
#include "engine/cloud/cloud_syncer.h"
#include "engine/contacts/address_books.h"
#include "engine/contacts/sync_contact.h"
#include "engine/contacts/sync_contact_flow.h"
#include "engine/rules/filter_manager.h"
#include "engine/rules/rule_folders.h"
#include "engine/webmail/push_channel.h"
#include "entity/remind_state.h"
#include "model/cache/account_cloud_cache.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/cloud_data_cache.h"
#include "model/cache/contacts_cache.h"
#include "model/lookup/account_config_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/delegates.h"
#include "platform/sockets/network_monitor.h"
#include "protocol/channel/session_manager.h"
#include "protocol/cloud/cloud_bodies.h"
#include "shared/service_settings.h"
#include "shared/version.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/contacts/vcard_sync_provider.h"
#include "tests/engine/offline_account.h"
#include "tests/peers/channel_services.h"
#include "tests/peers/radicale.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

using cache::AppCloudCache;

constexpr char kEmail[] = "anna@example.org";
constexpr char kMobile[] = "13800138000", kOtherMobile[] = "13900139000";

// One of the user's computers.
class Computer {
 public:
  // Builds the cloud and push services before anything uses them, then starts the session on the
  // mail thread and loads signatures and templates. It expects a running client, and a new one is
  // needed for each client.
  Computer(test::ChannelServices* services, test::Client* client) : services_(services), client_(client) {
    platform::SetLoopbackCounts(true);
    GetServices().cloud = MakeCloudAccount();
    GetServices().push = MakePushChannel();
    // Both kinds of push end in the same full run, so a test can see a change arrive without
    // asking for it.
    GetServices().cloud->SetPushHandlers({.global_settings = [](const auto&) { CloudSyncer::Run(); },
                                          .account_settings = [](const auto&) { CloudSyncer::Run(); }});
    // The push channel is started in the same task as the session manager and after it.
    shared::PostTaskToMail([] {
      xqp::SessionManager::GetInstance()->Startup();
      GetServices().push->Start(shared::ClientId::GetInstance()->Get());
    });
    PrepareCloudServices();
    SignatureService::Reload();
    MailTemplateService::Reload(0);
    // A home that was logged in before carries on with that login, so a test that returns to it
    // need not call LogIn. The argument is false here and true after a fresh login.
    if (cache::GetAppCloudCache()->HasAnyBinding()) CloudLifespan::GetInstance()->AfterLogin(false);
  }

  // Leaves the mobile number proved at the service, which Bind and RebuildCloud build on. The code
  // is read after SendSMS has answered, since the service has logged it by then.
  void ProveMobile(const std::string& mobile) {
    const auto sent = client_->Expect<DoneCallback>();
    CloudService::SendSMS(mobile, sent);
    EXPECT_EQ(std::get<0>(sent.Wait()), nullptr);
    const auto verified = client_->Expect<CloudService::Callback<xqp::cloud::BindStep>>();
    CloudService::VerifySMS(mobile, ReadCode(), {}, verified);
    EXPECT_EQ(std::get<1>(verified.Wait()).bind_step, CloudService::kBindNow);
  }
  // Proves the number and binds it in one go. A test that needs a proof without a binding calls
  // ProveMobile alone.
  void Bind(const std::string& mobile, CloudService::BindType type) {
    const auto bound = client_->Expect<DoneCallback>();
    ProveMobile(mobile);
    CloudService::Bind(mobile, type, false, "", bound);
    EXPECT_EQ(std::get<0>(bound.Wait()), nullptr);
  }
  // As the window does it.
  void LogIn(const std::string& mobile) {
    // The order matters: the number is bound, the cache learns of the binding, the address is
    // related, and then AfterLogin(true) starts the exchange.
    Bind(mobile, CloudService::kFirstLogin);
    const auto related = client_->Expect<DoneCallback>();
    cache::GetAppCloudCache()->SetBinding(1, {mobile, mobile, ""});
    CloudService::HandleRelateEmails({kEmail}, {}, related);
    EXPECT_EQ(std::get<0>(related.Wait()), nullptr);
    CloudLifespan::GetInstance()->AfterLogin(true);
  }

 private:
  // Takes the last entry, because the codes of earlier logins stay in the log.
  std::string ReadCode() const {
    const shared::Json log = shared::JsonRead(services_->Order(R"({"do":"log","match":{"kind":"sms"}})"));
    return log.Find("entries")->items().back().Get("text", std::string());
  }

  test::ChannelServices* const services_;
  test::Client* const client_;
};

class CloudAccountTest : public testing::Test {
 protected:
  CloudAccountTest() {
    // The address of the contacts service is set first, so that the settings read in the next line
    // contain it.
    services_.SetWebService("contacts", "http://" + address_books_.address());
    shared::SetServiceSettings(shared::JsonRead(services_.settings()));
  }
  // The settings belong to the process and would otherwise lead the next test to a service that
  // has ended.
  ~CloudAccountTest() override { shared::SetServiceSettings({}); }

  // What the user has made, as a computer shows it.
  static std::string Describe(int64_t account) {
    // Joins name, chosen signature, signatures, templates, rules and nickname with commas; a
    // template's name and content stand together without one. After MakeThings this gives
    // "Work,s,<b>Anna</b>,Minutes<p>Hi</p>,invoice,An". The nickname comes last, so a missing one
    // shows as a comma at the end.
    const cache::AccountInfoPtr info = cache::GetAccount(account);
    std::string text = info->meta.name + "," + info->config.SignatureInfo;
    for (const auto& signature : cache::GetSignatureCache()->GetAllItems()) text += "," + signature->content;
    for (const auto& one : cache::GetMailTemplateCache(0)->GetAllItems()) text += "," + one->name + one->content;
    for (const auto& rule : FilterManager::GetInstance()->GetRules(account)) text += "," + rule.conditions.at(0).value;
    return text + "," + cache::GetAppCloudCache()->GetProfile().nickname;
  }
  // Gives the names in the local book, each followed by a space, or by "? " while the card has no
  // Etag and so has not been stored by the server. "Ben? " therefore becomes "Ben " when the
  // upload is done.
  static std::string ReadContacts(test::Client* client) {
    std::vector<entity::VCard> cards;
    client->OnDb([&] {
      return storage::ContactsStorage::GetInstance()->vcard_provider()->GetVCardsOfAccount(kLocalBook, false,
                                                                                           std::nullopt, true, &cards);
    });
    std::string names;
    for (const entity::VCard& card : cards) {
      const size_t at = card.Raw.find("FN:");
      // Skips the three characters of "FN:" and stops at the line break. With "FN:Ben" at 20 the
      // break is at 26, and 26 - 20 - 3 leaves the three letters of Ben.
      names += card.Raw.substr(at + 3, card.Raw.find_first_of("\r\n", at) - at - 3) + (card.Etag.empty() ? "? " : " ");
    }
    return names;
  }

  test::ChannelServices services_;
  const test::Radicale address_books_{services_.cloud_memory()};
  // One home for each computer. Both use the one service above, and a home keeps its databases
  // when its client ends.
  const test::TemporaryFolder homes_[2];
};

// Puts a card into the local book as one that waits for its upload. Its UID is the name, so names
// must differ within a test. A positive number in the callback means that it was stored.
void AddContact(test::Client* client, const std::string& name) {
  const auto stored = client->Expect<std::function<void(int64_t)>>();
  SyncContact::Modify(std::make_shared<entity::VCard>(entity::VCard{.AccountId = kLocalBook,
                                                                    .Status = entity::kCardToBeUploaded,
                                                                    .Type = entity::kPersonalContact,
                                                                    .Raw = "BEGIN:VCARD\r\nVERSION:3.0\r\nUID:" + name +
                                                                           "\r\nFN:" + name + "\r\nEMAIL:" + name +
                                                                           "@far.example\r\nEND:VCARD\r\n"}),
                      stored);
  EXPECT_GT(std::get<0>(stored.Wait()), 0);
}

// Copies the account's folder list, adds "New" and writes the whole list back, as if the mail
// server had just reported the folder.
void AddFolder(int64_t account, int32_t remind) {
  entity::Mailboxes folders = cache::GetMailboxes(account);
  folders.push_back({.account_id = account,
                     .account_kind = entity::kImap,
                     .Id = "New",
                     .Type = entity::kUserFolder,
                     .Remind = remind});
  cache::UpdateMailboxes(account, folders);
}

// Makes one thing of each kind that Describe and ReadContacts show, and marks it as changed for
// the cloud. Signatures and templates go into the cache first and are then handed to their
// service, as the tests also do elsewhere. It may run before the login; the things then go up with
// it.
void MakeThings(test::Client* client, int64_t account) {
  AddFolder(account, entity::kRemindOn);
  cache::GetAccountCloudCache(account)->MarkChanged(cache::AccountCloudCache::kNoticeFolders);
  storage::AccountConfigUtil::UpdateAccountName(account, "Work", {.mark_cloud = true});
  const auto signature = std::make_shared<entity::SignatureHtml>();
  signature->id = "s";
  signature->content = "<b>Anna</b>";
  const auto one = std::make_shared<cloud::MailTemplate>();
  one->uid = "t";
  one->name = "Minutes";
  one->content = "<p>Hi</p>";
  cache::GetSignatureCache()->UpdateItems({signature});
  cache::GetMailTemplateCache(0)->UpdateItems({one});
  SignatureService::CreateSignatures({signature});
  MailTemplateService::CreateMailTemplates({one});
  // The account refers to the signature by its id, so Describe shows "s" as well as the content.
  storage::AccountConfigUtil::UpdateSignatureInfo(account, "s", {.mark_cloud = true});
  FilterManager::Rules rules(1);
  rules[0].conditions = {{.type = 3, .value = "invoice"}};
  rules[0].operations = {{.type = 1}};
  rules[0].timestamp = 7;
  FilterManager::GetInstance()->set_rules(account, rules);
  cache::GetAppCloudCache()->SetProfileField(AppCloudCache::kNickname, "An");
  AddContact(client, "Ben");
}

TEST_F(CloudAccountTest, WhatTheUserMakesIsOnHisNextComputerAndGoesWithHimToAnotherAccount) {
  const std::string all = "Work,s,<b>Anna</b>,Minutes<p>Hi</p>,invoice,An";
  {
    test::Client client(homes_[0].path());
    Computer computer(&services_, &client);
    MakeThings(&client, test::AddOfflineAccount(&client, kEmail));
    computer.LogIn(kMobile);
    EXPECT_TRUE(test::Becomes([&] { return ReadContacts(&client); }, "Ben ", 20000));
    // The first client must not end before its settings and template have been answered. Otherwise
    // the second computer would find nothing to fetch.
    EXPECT_TRUE(test::RunUntil([&] {
      return services_.Count(R"("kind":"answer","name":"SET_SETTINGS")") > 0 &&
             services_.Count(R"("kind":"answer","name":"SAVE_WRITEMAIL_TEMP")") > 0;
    }));
  }
  test::Client client(homes_[1].path());
  Computer computer(&services_, &client);
  const int64_t account = test::AddOfflineAccount(&client, kEmail);
  computer.LogIn(kMobile);
  EXPECT_TRUE(test::Becomes([&] { return Describe(account); }, all, 20000));
  EXPECT_TRUE(test::Becomes([&] { return ReadContacts(&client); }, "Ben ", 20000));
  AddFolder(account, entity::kRemindOff);  // its server tells of it only now
  // The folder was added with reminding off, yet the choice made on the first computer wins. It
  // came from the cloud before this computer knew of the folder.
  EXPECT_TRUE(cache::GetMailboxById(account, "New").IsRemindOn());

  CloudLifespan::GetInstance()->AfterLogout();
  // Both strings are joined, so the comparison fails if either the token or the nickname is left.
  EXPECT_EQ(cache::GetAppCloudCache()->GetCloudToken() + cache::GetAppCloudCache()->GetProfile().nickname, "");
  EXPECT_TRUE(test::Becomes([&] { return services_.Count(R"("kind":"answer","name":"LOGOUT")"); }, 1));
  // The contact stays after the logout and keeps its Etag, as the missing question mark shows.
  EXPECT_EQ(ReadContacts(&client), "Ben ");
  CloudSyncOccasion::SyncCloudContacts(true);
  test::AwaitDatabase(&client);
  const shared::Json log =
      shared::JsonRead(services_.Order(R"({"do":"log","match":{"kind":"request","service":132}})"));
  // The occasion for a synchronisation above must send nothing without a login, so the logout is
  // still the last request to this service.
  EXPECT_EQ(log.Find("entries")->items().back().Get("name", std::string()), "LOGOUT");

  computer.LogIn(kOtherMobile);
  EXPECT_TRUE(test::Becomes([&] { return ReadContacts(&client); }, "Ben ", 20000));
  // The first answer belongs to the first account. The second shows that the signature was
  // uploaded again for the other one.
  EXPECT_TRUE(test::Becomes([&] { return services_.Count(R"("kind":"answer","name":"SAVE_SIGNATURE")"); }, 2));
  // Things made on the computer go along to the new account, but the nickname was part of the
  // former account and is empty here.
  EXPECT_EQ(Describe(account), "Work,s,<b>Anna</b>,Minutes<p>Hi</p>,invoice,");
}

TEST_F(CloudAccountTest, WhatChangesElsewhereDuringALogoutStaysChanged) {
  // Counts from the beginning of the test, over both computers. The numbers below thus run on: two
  // signatures from the first computer, then a third save for the change.
  const auto has_saved = [&](int signatures) {
    return test::Becomes([&] { return services_.Count(R"("kind":"answer","name":"SAVE_SIGNATURE")"); }, signatures);
  };
  {
    test::Client client(homes_[0].path());
    Computer computer(&services_, &client);
    MakeThings(&client, test::AddOfflineAccount(&client, kEmail));
    AddContact(&client, "Zoe");
    const auto unwanted = std::make_shared<entity::SignatureHtml>();
    unwanted->id = "unwanted";
    cache::GetSignatureCache()->UpdateItems({unwanted});
    SignatureService::CreateSignatures({unwanted});
    computer.LogIn(kMobile);
    EXPECT_TRUE(has_saved(2));
    EXPECT_TRUE(test::Becomes([&] { return ReadContacts(&client); }, "Ben Zoe ", 20000));
    CloudLifespan::GetInstance()->AfterLogout();
    // Waits for the database before the client ends, so that the state after the logout is stored
    // for its return.
    test::AwaitDatabase(&client);
  }
  const auto is_text = [](const std::string& text) {
    return test::RunUntil([&] {
      const auto signature = cache::GetSignatureCache()->GetItem("s");
      return signature && signature->content == text;
    });
  };
  {
    test::Client client(homes_[1].path());
    Computer computer(&services_, &client);
    computer.LogIn(kMobile);
    EXPECT_TRUE(is_text("<b>Anna</b>"));
    const auto signature = std::make_shared<entity::SignatureHtml>();
    signature->id = "s";
    signature->content = "<i>Anna</i>";
    SignatureService::UpdateSignatures({signature});
    EXPECT_TRUE(has_saved(3));
    cache::GetSignatureCache()->RemoveItems({"unwanted"});
    SignatureService::DeleteSignatures({"unwanted"});
    EXPECT_TRUE(test::RunUntil([&] { return services_.Count(R"("kind":"answer","name":"DEL_SIGNATURE")") == 1; }));
    // Compares lengths, because the order of the two names is open. "Ben Zoe " has eight
    // characters, and a question mark for a card without an Etag would make it nine.
    EXPECT_TRUE(test::RunUntil([&] { return ReadContacts(&client).size() == std::string("Ben Zoe ").size(); }, 20000));
    const auto read = [&] {
      std::vector<entity::VCard> cards;
      client.OnDb([&] {
        return storage::ContactsStorage::GetInstance()->vcard_provider()->GetVCardsOfAccount(
            kLocalBook, false, std::nullopt, true, &cards);
      });
      // Sorts by whether the card contains Zoe; false comes before true, so Ben is at 0 and Zoe at
      // 1.
      std::ranges::sort(cards, {}, [](const entity::VCard& card) { return card.Raw.contains("Zoe"); });
      return cards;
    };
    const auto deleted = client.Expect<std::function<void()>>();
    SyncContact::Delele({read().at(1).CID}, deleted);
    deleted.Wait();
    entity::VCard card = read().at(0);
    // Replaces the six characters of "FN:Ben" and leaves the remaining card as it is, with its UID
    // and its Etag.
    card.Raw.replace(card.Raw.find("FN:Ben"), 6, "FN:Benno");
    card.Status = entity::kCardToBeUploaded;
    const auto stored = client.Expect<std::function<void(int64_t)>>();
    SyncContact::Modify(std::make_shared<entity::VCard>(card), stored);
    EXPECT_GT(std::get<0>(stored.Wait()), 0);
    EXPECT_TRUE(test::RunUntil(
        [&] {
          SyncContactService::SyncAccount(kLocalBook);  // the login's own may be under way
          // One card is left, so the deletion is through, and it is in step, so the new name has
          // been taken over by the server.
          return read().size() == 1 && read()[0].Status == entity::kCardInStep;
        },
        20000));
  }
  test::Client client(homes_[0].path());
  Computer computer(&services_, &client);
  // Before the login the first computer still shows its old text. This makes sure that the new
  // text below came with the login.
  EXPECT_TRUE(is_text("<b>Anna</b>"));
  computer.LogIn(kMobile);
  EXPECT_TRUE(is_text("<i>Anna</i>"));
  EXPECT_TRUE(test::RunUntil([] { return !cache::GetSignatureCache()->GetItem("unwanted"); }));
  // The count has not grown: the returning computer took the newer text and did not send its own
  // older one over it.
  EXPECT_TRUE(has_saved(3));
  // Benno has replaced Ben, and Zoe has not come back although this computer still had her at its
  // logout.
  EXPECT_TRUE(test::Becomes([&] { return ReadContacts(&client); }, "Benno ", 20000));
}

TEST_F(CloudAccountTest, WhatIsDeletedHereDuringALogoutStaysInTheCloudAndOnOtherComputers) {
  const std::string all = "Work,s,<b>Anna</b>,Minutes<p>Hi</p>,invoice,An";
  const auto has_all = [&](test::Client* client, int64_t account) {
    EXPECT_TRUE(test::Becomes([&] { return Describe(account); }, all, 20000));
    EXPECT_TRUE(test::Becomes([&] { return ReadContacts(client); }, "Ben ", 20000));
  };
  {
    test::Client client(homes_[0].path());
    Computer computer(&services_, &client);
    const int64_t account = test::AddOfflineAccount(&client, kEmail);
    MakeThings(&client, account);
    computer.LogIn(kMobile);
    for (const std::string name : {"SAVE_SIGNATURE", "SAVE_WRITEMAIL_TEMP", "SET_SETTINGS"}) {
      // The cloud must hold each kind before the logout. Something that had not been uploaded
      // could not come back later.
      EXPECT_TRUE(test::RunUntil([&] { return services_.Count(R"("kind":"answer","name":")" + name + "\"") > 0; }));
    }
    has_all(&client, account);
    CloudLifespan::GetInstance()->AfterLogout();

    // The deletions happen without a login. They apply to this computer as it is now and must not
    // be sent later as deletions for the cloud.
    cache::GetSignatureCache()->RemoveItems({"s"});
    SignatureService::DeleteSignatures({"s"});
    cache::GetMailTemplateCache(0)->RemoveItems({"t"});
    MailTemplateService::DeleteMailTemplates({"t"});
    FilterManager::GetInstance()->set_rules(account, {});
    SyncRulesToCloud(account);
    std::vector<entity::VCard> cards;
    client.OnDb([&] {
      return storage::ContactsStorage::GetInstance()->vcard_provider()->GetVCardsOfAccount(kLocalBook, false,
                                                                                           std::nullopt, true, &cards);
    });
    const auto deleted = client.Expect<std::function<void()>>();
    SyncContact::Delele({cards.at(0).CID}, deleted);
    deleted.Wait();
    // The account's name and its reference to signature "s" are left, while the signature, the
    // template, the rule, the nickname and the contact are gone.
    EXPECT_EQ(Describe(account) + ReadContacts(&client), "Work,s,");
    computer.LogIn(kMobile);
    // The same login brings everything back, and the second computer below gets it, too, so no
    // deletion has reached the cloud.
    has_all(&client, account);
  }
  test::Client client(homes_[1].path());
  Computer computer(&services_, &client);
  const int64_t account = test::AddOfflineAccount(&client, kEmail);
  computer.LogIn(kMobile);
  has_all(&client, account);
}

// An account that is empty leaves its list out. It takes the signature, and its answer is lost.
TEST_F(CloudAccountTest, ASignatureWhoseUploadBrokeOffFollowsTheOtherComputer) {
  constexpr const char* kAsked = R"("kind":"request","name":"SAVE_SIGNATURE")";
  test::Client client(homes_[0].path());
  Computer computer(&services_, &client);
  const auto signature = std::make_shared<entity::SignatureHtml>();
  signature->id = "s";
  signature->content = "<b>Anna</b>";
  cache::GetSignatureCache()->UpdateItems({signature});
  SignatureService::TakeOverSignatures({signature});
  const std::string next = R"({"do":"next","service":200,"name":)";
  // The prepared list has a tag but no ids, unlike an answer with an empty list. The client must
  // take it as an account without signatures and upload its own.
  services_.Order(next + R"("LIST_SIGNATURE_IDS","body":{"code":200,"data":{"ctag":"0"}}})");
  services_.Order(next + R"("SAVE_SIGNATURE","cut":8})");
  computer.LogIn(kMobile);
  const auto get_state = [] { return cache::GetSignatureCache()->GetState("s"); };
  // The wait ends when the one upload was asked for and the client has given up on its answer. The
  // change from the other computer must come after that.
  ASSERT_TRUE(test::RunUntil([&] { return services_.Count(kAsked) == 1 && get_state() != kUploading; }, 60000));

  entity::SignatureHtml changed = *signature;
  changed.content = "<i>Anna</i>";
  const auto saved = client.Expect<std::function<void(const cloud::CloudCommandResult&)>>();
  // Sends the command past the cache and the signature service, so this client knows nothing of
  // it. That makes it the work of another computer.
  protocol::TokenRegistry::GetInstance()
      ->GetProvider(protocol::TokenRegistry::kOwnData)
      ->CreateCommand(cloud::kSaveSignature)
      .Execute(xqp::cloud::BuildSignatureContentBody({.UID = "s", .Content = shared::JsonWrite(changed.ToJson())}),
               saved);
  EXPECT_EQ(std::get<0>(saved.Wait()).error, nullptr);
  SyncCloudData();
  // The text here has not changed since the broken upload, so the newer one replaces it and no
  // second version appears.
  EXPECT_TRUE(test::Becomes([&] { return cache::GetSignatureCache()->GetItem("s")->content; }, "<i>Anna</i>"));
}

TEST_F(CloudAccountTest, WhatTwoComputersChangeWithoutALineIsThereInBothVersionsAndWhatOneDeletesComesBack) {
  const auto save = [](const std::string& id, const std::string& text) {
    const auto signature = std::make_shared<entity::SignatureHtml>();
    signature->id = id;
    signature->content = text;
    cache::GetSignatureCache()->UpdateItems({signature});
    SignatureService::UpdateSignatures({signature});
  };
  const auto read = [] {
    std::multiset<std::string> texts;
    for (const auto& signature : cache::GetSignatureCache()->GetAllItems()) texts.insert(signature->content);
    return texts;
  };
  // The expected totals are 3 after the first computer, 5 after the second and 7 after the first
  // has returned.
  const auto has_saved = [&](int times) {
    return test::Becomes([&] { return services_.Count(R"("kind":"answer","name":"SAVE_SIGNATURE")"); }, times);
  };
  {
    test::Client client(homes_[0].path());
    Computer computer(&services_, &client);
    save("changed", "old");
    save("deleted", "old");
    save("gone", "gone");
    computer.LogIn(kMobile);
    EXPECT_TRUE(has_saved(3));
    // "gone" must be in step before the client ends, since a deletion later on is meant for
    // something that the cloud knows.
    EXPECT_TRUE(test::RunUntil([] { return cache::GetSignatureCache()->GetState("gone") == kInStep; }));
    test::AwaitDatabase(&client);
  }
  {
    test::Client client(homes_[1].path());
    Computer computer(&services_, &client);
    computer.LogIn(kMobile);
    // The second computer needs all three before it changes two of them; otherwise its saves would
    // be new signatures and not changes.
    EXPECT_TRUE(test::Becomes([&] { return read().size(); }, 3));
    save("changed", "theirs");
    save("deleted", "theirs, too");
    EXPECT_TRUE(has_saved(5));
    test::AwaitDatabase(&client);
  }
  test::Client client(homes_[0].path());
  // No Computer exists yet, so both the change and the deletions are made offline and wait for the
  // connection below.
  save("changed", "ours");  // nothing is sent before the computer has a line
  SignatureService::DeleteSignatures({"deleted", "gone"});
  test::AwaitDatabase(&client);
  Computer computer(&services_, &client);
  EXPECT_TRUE(has_saved(7));
  // The change of the other computer stays beside "ours", and the signature deleted here returns
  // because it was changed there. The one that was deleted here and left alone there is gone.
  EXPECT_TRUE(test::Becomes(read, std::multiset<std::string>{"ours", "theirs", "theirs, too"}));
  // The id stays with this computer's own version, so the other version has moved to a new one.
  EXPECT_EQ(cache::GetSignatureCache()->GetItem("changed")->content, "ours");
  // Exactly one deletion was sent, that of "gone"; "deleted" had a newer text and was spared.
  EXPECT_TRUE(test::RunUntil([&] { return services_.Count(R"("kind":"answer","name":"DEL_SIGNATURE")") == 1; }));
}

TEST_F(CloudAccountTest, WhatAnotherComputerMakesOfASignatureAfterALostAnswerIsNotOverwritten) {
  test::Client client(homes_[0].path());
  Computer computer(&services_, &client);
  computer.LogIn(kMobile);
  const auto make = [](const std::string& id, const std::string& text) {
    const auto signature = std::make_shared<entity::SignatureHtml>();
    signature->id = id;
    signature->content = text;
    return signature;
  };
  const auto save = [&](const std::string& id, const std::string& text) {
    cache::GetSignatureCache()->UpdateItems({make(id, text)});
    SignatureService::UpdateSignatures({make(id, text)});
  };
  // Settled means that the expected number of requests has been seen and the signature is no
  // longer being uploaded. Without the count, the state from before the upload could pass for the
  // result.
  const auto is_settled = [&](const std::string& id, int requests) {
    return test::RunUntil([&] {
      return services_.Count(R"("kind":"request","name":"SAVE_SIGNATURE")") >= requests &&
             cache::GetSignatureCache()->GetState(id) != kUploading;
    });
  };
  int requests = 0;
  // In the first round nobody touches the signature after the lost answer; in the second, another
  // computer changes it in between.
  for (const bool is_changed : {false, true}) {
    const std::string id = is_changed ? "changed" : "same";
    services_.Order(R"({"do":"next","service":200,"name":"SAVE_SIGNATURE","cut":0})");
    save(id, "first");
    ASSERT_TRUE(is_settled(id, ++requests));
    if (is_changed) {
      const auto saved = client.Expect<std::function<void(const cloud::CloudCommandResult&)>>();
      const std::string theirs = shared::JsonWrite(make(id, "theirs")->ToJson());
      protocol::TokenRegistry::GetInstance()
          ->GetProvider(protocol::TokenRegistry::kOwnData)
          ->CreateCommand(cloud::kSaveSignature)
          .Execute(xqp::cloud::BuildSignatureContentBody({.UID = id, .Content = theirs}), saved);
      EXPECT_EQ(std::get<0>(saved.Wait()).error, nullptr);
      // The command sent on behalf of the other computer appears in the same log, so it has to be
      // counted as well.
      ++requests;
    }
    save(id, "ours");
    // An untouched signature needs one more request, a changed one needs two, as both versions are
    // kept. The running total is 1 and 2 for the first round, then 3, 4 and 6.
    EXPECT_TRUE(is_settled(id, requests += is_changed ? 2 : 1));
  }
  const auto read = [] {
    std::multiset<std::string> texts;
    for (const auto& signature : cache::GetSignatureCache()->GetAllItems()) texts.insert(signature->content);
    return texts;
  };
  // The first round leaves one "ours", without a copy of "first". The second leaves "ours" and
  // "theirs".
  EXPECT_TRUE(test::Becomes(read, std::multiset<std::string>{"ours", "ours", "theirs"}));
}

TEST_F(CloudAccountTest, WhatFailsOrIsRefusedKeepsNothingElseFromGoing) {
  test::Client client(homes_[0].path());
  Computer computer(&services_, &client);
  computer.LogIn(kMobile);
  const auto create = [](const std::vector<std::string>& ids) {
    SignatureService::Items signatures;
    for (const std::string& id : ids) {
      const auto signature = std::make_shared<entity::SignatureHtml>();
      signature->id = id;
      signatures.push_back(signature);
    }
    SignatureService::CreateSignatures(signatures);
  };
  // Waits up to eight seconds for the state, long enough for the repetition that follows a failed
  // run.
  const auto is = [](const std::string& id, int state) {
    constexpr int kMostMs = 8000;  // before a run that has failed is repeated
    return test::Becomes([&] { return cache::GetSignatureCache()->GetState(id); }, state, kMostMs);
  };
  // The service turns down one save with 400. Two signatures are created together, and the second
  // must get through although the first was refused.
  services_.Order(R"({"do":"next","service":200,"name":"SAVE_SIGNATURE","body":{"code":400}})");
  create({"refused", "other"});
  EXPECT_TRUE(is("other", kInStep));

  // The answer to this deletion is a refusal, and it is held back until "let_go". Meanwhile the
  // service has a request open.
  services_.Order(R"({"do":"next","service":200,"name":"DEL_SIGNATURE","body":{"code":400},"held":true})");
  SignatureService::DeleteSignatures({"other"});
  // The deletion must be under way before the next orders are given, so that "first" is created
  // behind it.
  EXPECT_TRUE(test::Becomes([&] { return services_.Count(R"("kind":"request","name":"DEL_SIGNATURE")"); }, 1));

  services_.Order(R"({"do":"next","service":200,"name":"LIST_SIGNATURE_IDS","body":{"code":500}})");
  create({"first"});
  services_.Order(R"({"do":"let_go"})");
  EXPECT_TRUE(is("first", kInStep));  // though the list behind the deletion has failed
  // One more signature shows that later work is not stuck after the failed list either.
  create({"second"});
  EXPECT_TRUE(is("second", kInStep));
}

TEST_F(CloudAccountTest, WhatCouldNotGoGoesSoonAfterwards) {
  test::Client client(homes_[0].path());
  Computer computer(&services_, &client);
  computer.LogIn(kMobile);
  const auto is_quiet = [] { return cache::GetSignatureCache()->GetState("s") == kInStep; };
  const auto save = [](const char* text) {
    const auto signature = std::make_shared<entity::SignatureHtml>();
    signature->id = "s";
    signature->content = text;
    cache::GetSignatureCache()->UpdateItems({signature});
    SignatureService::UpdateSignatures({signature});
  };
  save("first");
  ASSERT_TRUE(test::RunUntil(is_quiet));
  // The save fails with 500 and its answer is cut off. The client has to try again on its own, as
  // the test does nothing further for it.
  services_.Order(R"({"do":"next","service":200,"name":"SAVE_SIGNATURE","cut":0,"body":{"code":500}})");
  save("second");
  // Three requests are the first save, the failed one and its repetition. The state is checked
  // together with the count, because it may still look quiet before the repetition.
  EXPECT_TRUE(test::RunUntil(
      [&] { return services_.Count(R"("kind":"request","name":"SAVE_SIGNATURE")") == 3 && is_quiet(); }, 30000));

  services_.Order(R"({"do":"next","service":132,"name":"SET_SETTINGS","cut":0,"body":{"code":500}})");
  AppCloudCache* const cloud = cache::GetAppCloudCache();
  cloud->SetProfileField(AppCloudCache::kNickname, "An");
  CloudSyncer::Run();
  EXPECT_TRUE(test::RunUntil([&] { return !cloud->profile_sync()->MustUpload(); }, 30000));
  // The failed upload and its repetition. The login has sent no settings of its own, or the count
  // would be higher.
  EXPECT_EQ(services_.Count(R"("kind":"request","name":"SET_SETTINGS")"), 2);
}

TEST_F(CloudAccountTest, AnAnswerThatLacksItsListsTakesNothingAway) {
  test::Client client(homes_[0].path());
  Computer computer(&services_, &client);
  test::AddOfflineAccount(&client, kEmail);
  computer.LogIn(kMobile);
  const auto related = client.Expect<CloudService::Callback<CloudService::Addresses>>();
  // Replaces the next nine answers with settings, since one call can lead to several runs. The
  // test then starts one run itself.
  const auto answer = [&](const std::string& info) {
    services_.Order(R"({"do":"next","service":132,"name":"GET_SETTINGS","times":9,)"
                    R"("body":{"code":200,"data":{"global":{"cloudInfo":)" +
                    info + "}}}}");
    CloudSyncer::Run();
  };
  answer(R"({"syncTag":"x","settings":{}})");
  CloudService::GetRelateEmails(related);
  // The related address is still known although the answer named none.
  EXPECT_EQ(std::get<1>(related.Wait()), CloudService::Addresses{kEmail});
  // The tag "x" shows that the answer has been processed. Without this wait, the check for the
  // login could pass before the answer has arrived.
  EXPECT_TRUE(test::Becomes([] { return cache::GetAppCloudCache()->GetSyncTag(AppCloudCache::kCloudInfo); }, "x"));
  EXPECT_TRUE(HasCloudLogin());

  // Here the list of logins is present and empty, which does mean that there are none. The client
  // must log out, while in the first answer the list was left out and meant nothing.
  answer(R"({"syncTag":"y","settings":{"loginTypes":{}}})");  // that has none any more
  EXPECT_TRUE(test::RunUntil([&] {
    // Runs go on until the prepared earlier answers are used up and this one is reached.
    CloudSyncer::Run();  // the first answer comes several times
    return services_.Count(R"("kind":"answer","name":"LOGOUT")") == 1;
  }));
  EXPECT_EQ(cache::GetAppCloudCache()->GetCloudToken(), "");
}

TEST_F(CloudAccountTest, AnAddressThatTheCloudCouldNotTakeOrGiveUpGoesWithTheNextSynchronisation) {
  constexpr const char* kAnswered = R"("kind":"answer","name":"HANDLE_REL_MAIL_ACCOUNT")";
  test::Client client(homes_[0].path());
  Computer computer(&services_, &client);
  computer.LogIn(kMobile);
  // The login has related an address already, so the counts below are taken from here: one for the
  // failed addition, two with its repetition, three for the failed removal and four with its
  // repetition.
  const int before = services_.Count(kAnswered);
  const std::string address = "ben@far.example";
  const auto is_related = [&] {
    return std::ranges::count(cache::GetAppCloudCache()->GetRelateEmails(), address) == 1;
  };
  const int64_t account = test::AddOfflineAccount(&client, address);
  services_.Order(R"({"do":"next","service":132,"name":"HANDLE_REL_MAIL_ACCOUNT","body":{"code":500}})");
  CloudLifespan::GetInstance()->AfterAddAccount(*cache::GetAccountMeta(account));
  // The answer has come and the address is not related, so the failure was noticed and not taken
  // for success.
  EXPECT_TRUE(test::RunUntil([&] { return services_.Count(kAnswered) == before + 1 && !is_related(); }));
  CloudSyncOccasion::SyncCloudContacts(true);
  EXPECT_TRUE(test::Becomes([&] { return services_.Count(kAnswered); }, before + 2));
  EXPECT_TRUE(is_related());

  const auto removed = client.Expect<std::function<void(bool)>>();
  const auto told = client.Expect<DoneCallback>();
  AccountLifeSpan::DoRemove(account, false, removed);
  EXPECT_TRUE(std::get<0>(removed.Wait()));
  services_.Order(R"({"do":"next","service":132,"name":"HANDLE_REL_MAIL_ACCOUNT","body":{"code":500}})");
  CloudService::HandleRelateEmails({}, {address}, told);
  // The caller hears of the failure, yet the removal is remembered and goes with the next
  // occasion.
  EXPECT_NE(std::get<0>(told.Wait()), nullptr);
  CloudSyncOccasion::SyncCloudContacts(true);
  EXPECT_TRUE(test::Becomes([&] { return services_.Count(kAnswered); }, before + 4));
  EXPECT_FALSE(is_related());

  // The request succeeds as a whole with 200, but the entry for this address says that it was not
  // carried out.
  services_.Order(R"({"do":"next","service":132,"name":"HANDLE_REL_MAIL_ACCOUNT","body":{"code":200,"data":)"
                  R"({"addEmails":{"ben@far.example":{"optRes":false,"isExist":false}}}}})");
  const auto refused = client.Expect<DoneCallback>();
  CloudService::HandleRelateEmails({address}, {}, refused);
  // The address is related here at once, before the service has answered. When the answer refuses
  // it, it is taken out again, without an error for the caller.
  EXPECT_TRUE(is_related());
  EXPECT_EQ(std::get<0>(refused.Wait()), nullptr);
  EXPECT_FALSE(is_related());
}

TEST_F(CloudAccountTest, AnAddressThatAnotherComputerHasTakenBackIsNotRemovedAgainAfterALostAnswer) {
  test::Client client(homes_[0].path());
  Computer computer(&services_, &client);
  computer.LogIn(kMobile);
  // Counts requests and not answers, because the answers are cut off in this test.
  const auto count = [&] { return services_.Count(R"("kind":"request","name":"HANDLE_REL_MAIL_ACCOUNT")"); };
  const auto is_related = [] { return cache::GetAppCloudCache()->IsRelated(kEmail); };
  const auto remove = [&](const std::string& answer) {
    CloudSyncer::Run();
    // The address must be related here before it is removed, as the removal would otherwise have
    // nothing to do.
    EXPECT_TRUE(test::RunUntil(is_related));
    services_.Order(R"({"do":"next","service":132,"name":"HANDLE_REL_MAIL_ACCOUNT","cut":0)" + answer + "}");
    const auto removed = client.Expect<DoneCallback>();
    CloudService::HandleRelateEmails({}, {kEmail}, removed);
    EXPECT_NE(std::get<0>(removed.Wait()), nullptr);
  };
  const auto is_settled = [] { return cache::GetAppCloudCache()->GetUntoldEmails().empty(); };
  const int before = count();

  // The service carries out this removal, but its answer is lost. The client cannot tell whether
  // it took effect.
  remove("");
  const auto taken_back = client.Expect<std::function<void(const cloud::CloudCommandResult&)>>();
  protocol::TokenRegistry::GetInstance()
      ->GetTavikService()
      ->CreateCommand(cloud::kHandleRelateEmails)
      .Execute(xqp::cloud::BuildRelateEmailsBody({kEmail}, {}), taken_back);
  EXPECT_EQ(std::get<0>(taken_back.Wait()).error, nullptr);
  CloudSyncOccasion::SyncCloudContacts(true);
  EXPECT_TRUE(test::RunUntil([&] { return is_settled() && is_related(); }));
  // One removal from here and one addition from elsewhere. A third request would have been a
  // repeated removal, which would undo what the other computer did.
  EXPECT_EQ(count(), before + 2);

  // With 500 the service has changed nothing, so this time the removal has to be sent again.
  remove(R"(,"body":{"code":500})");  // it has never arrived
  CloudSyncOccasion::SyncCloudContacts(true);
  EXPECT_TRUE(test::RunUntil(is_settled));
  EXPECT_FALSE(is_related());
  // The second round adds the failed removal and its repetition to the two requests before.
  EXPECT_EQ(count(), before + 4);
}

// The push that says so reaches only who is online.
TEST_F(CloudAccountTest, AnAddressThatAnotherComputerHasTakenAwayIsToldOf) {
  test::Client client(homes_[0].path());
  Computer computer(&services_, &client);
  test::AddOfflineAccount(&client, kEmail);
  computer.LogIn(kMobile);
  std::vector<std::string> removed;
  // Catches what the window would be told, so the test sees the message as the user would.
  notify::CloudNotificationDelegate observer;
  observer.OnRelatedEmailsRemoved = [&](const std::vector<std::string>& emails) { removed = emails; };
  const auto done = client.Expect<std::function<void(const cloud::CloudCommandResult&)>>();
  protocol::TokenRegistry::GetInstance()
      ->GetTavikService()
      ->CreateCommand(cloud::kHandleRelateEmails)
      .Execute(xqp::cloud::BuildRelateEmailsBody({}, {kEmail}), done);
  EXPECT_EQ(std::get<0>(done.Wait()).error, nullptr);
  // The run must notice by itself that the address is missing from the settings, without the help
  // of a push.
  CloudSyncer::Run();
  EXPECT_TRUE(test::Becomes([&] { return removed; }, std::vector<std::string>{kEmail}));

  removed.clear();
  // The address is noted as one that the user was asked about. Such a question without an answer
  // is put again at the next run.
  cache::GetAppCloudCache()->AddAskedEmail(kEmail);  // and the client has ended without an answer
  CloudSyncer::Run();
  EXPECT_TRUE(test::Becomes([&] { return removed; }, std::vector<std::string>{kEmail}));
  CloudLifespan::GetInstance()->DontRemoveFromCloud(kEmail);
  // Once the user keeps the address, the question counts as answered and is not put again.
  EXPECT_TRUE(test::RunUntil([] { return cache::GetAppCloudCache()->GetAskedEmails().empty(); }));
}

// It begins there with its own rules, among them one that is deleted here meanwhile. It was gone for so long that this
// one was asked, or for so short that it was not.
TEST_F(CloudAccountTest, AnAddressThatAnotherComputerTakesAwayAndAddsAgainKeepsItsRulesHere) {
  test::Client client(homes_[0].path());
  Computer computer(&services_, &client);
  const int64_t account = test::AddOfflineAccount(&client, kEmail);
  computer.LogIn(kMobile);
  // Sends a command directly and waits for its success, so the service has changed before this
  // client takes its next step.
  const auto do_elsewhere = [&](cloud::CommandKind kind, const std::string& body) {
    const auto done = client.Expect<std::function<void(const cloud::CloudCommandResult&)>>();
    protocol::TokenRegistry::GetInstance()->GetTavikService()->CreateCommand(kind).Execute(body, done);
    EXPECT_EQ(std::get<0>(done.Wait()).error, nullptr);
  };
  const auto make_rules = [](const std::vector<std::string>& values) {
    FilterManager::Rules rules;
    for (const std::string& value : values) {
      rules.emplace_back().id = value;
      rules.back().conditions = {{.type = 3, .value = value}};
      rules.back().operations = {{.type = 1}};
    }
    return rules;
  };
  // A disabled rule shows as "(off)", so the comparison at the end also fails if a rule has come
  // back switched off. The multiset shows doubled rules.
  const auto read_rules = [&] {
    std::multiset<std::string> values;
    for (const auto& rule : FilterManager::GetInstance()->GetRules(account)) {
      values.insert(rule.conditions.at(0).value + (rule.disable ? "(off)" : ""));
    }
    return values;
  };
  const auto synchronise = [&] {
    // The number is taken before the run, as the answer could otherwise arrive before the count
    // and be missed.
    const int sent = services_.Count(R"("kind":"answer","name":"SET_SETTINGS")");
    CloudSyncer::Run();
    return test::RunUntil([&] { return services_.Count(R"("kind":"answer","name":"SET_SETTINGS")") > sent; });
  };
  // The names differ between the rounds, so that nothing from the first can make the second pass.
  for (const bool is_asked : {true, false}) {
    const std::string deleted = is_asked ? "deleted" : "deleted later", there = is_asked ? "there" : "there later";
    FilterManager::GetInstance()->set_rules(account, make_rules({"here", deleted}));
    SyncRulesToCloud(account);
    EXPECT_TRUE(synchronise());
    do_elsewhere(cloud::kHandleRelateEmails, xqp::cloud::BuildRelateEmailsBody({}, {kEmail}));
    // In the first round this client runs while the address is away and so learns that it was
    // removed. In the second round it skips that run and sees the address related throughout.
    if (is_asked) {
      CloudSyncer::Run();
      EXPECT_TRUE(test::RunUntil([] { return !cache::GetAppCloudCache()->IsRelated(kEmail); }));
    }
    // The rule is deleted here while the address is away elsewhere. The other computer still has
    // it and brings it along below.
    FilterManager::GetInstance()->set_rules(account, make_rules({"here"}));
    do_elsewhere(cloud::kHandleRelateEmails, xqp::cloud::BuildRelateEmailsBody({kEmail}, {}));
    // The rules of the other computer: a new one and the one that was deleted here. They are
    // uploaded as the account's settings with an empty tag.
    const shared::Json rules = shared::JsonRead(shared::filter::RulesToJson(make_rules({there, deleted}), {"invalid"}));
    const shared::Json group =
        shared::Json::Object{{"syncTag", ""}, {"settings", shared::Json::Object{{"data", rules}}}};
    do_elsewhere(cloud::kSetSettings,
                 shared::JsonWrite(shared::Json::Object{
                     {"account", shared::Json::Object{{kEmail, shared::Json::Object{{"MailClassifyRules", group}}}}}}));
    if (is_asked) {
      CloudLifespan::GetInstance()->DontRemoveFromCloud(kEmail);
    } else {  // as a push tells
      notify::CloudNotification::GetList()->Notify(&notify::CloudNotification::Observer::OnRelatedEmailsRemoved,
                                                   std::vector<std::string>{kEmail});
    }
    EXPECT_TRUE(synchronise());  // the others get those of here
    // The rule from here and the new one from there are both present, and the deleted one has not
    // returned.
    EXPECT_EQ(read_rules(), (std::multiset<std::string>{"here", there}));
  }
}

// The first one removes it with its data, and the user keeps it on the second. Each has made a rule that the other
// lacked.
TEST_F(CloudAccountTest, TwoComputersHaveAllRulesOfBothAfterOneHasAddedAnAddressAgain) {
  const std::filesystem::path folder = homes_[0].path();
  // The two processes share no memory, so they signal one another by creating empty files in the
  // first one's home. A waiting process gives up after a minute.
  const auto tell = [&](const char* what) { test::WriteText(folder / what, ""); };
  const auto hears = [&](const char* what) {
    return test::RunUntil([&] { return std::filesystem::exists(folder / what); }, 60000);
  };
  // Adds to the rules that the account has at this moment and starts an upload. It does not wait
  // for it; the other computer does so by waiting for the rule.
  const auto add_rule = [](int64_t account, const std::string& value, int64_t time) {
    FilterManager::Rules rules = FilterManager::GetInstance()->GetRules(account);
    rules.push_back({});
    rules.back().conditions = {{.type = 3, .value = value}};
    rules.back().operations = {{.type = 1}};
    rules.back().timestamp = time;
    FilterManager::GetInstance()->set_rules(account, rules);
    SyncRulesToCloud(account);
    CloudSyncer::Run();
  };
  // Waits up to a minute until the rules are exactly the wanted ones; a doubled or disabled rule
  // fails the comparison.
  const auto has_rules = [](int64_t account, const std::multiset<std::string>& wanted) {
    const auto read = [account] {
      std::multiset<std::string> values;
      for (const auto& rule : FilterManager::GetInstance()->GetRules(account)) {
        values.insert(rule.conditions.at(0).value + (rule.disable ? "(off)" : ""));
      }
      return values;
    };
    return test::Becomes(read, wanted, 60000);
  };
  test::ClientProcess first(homes_[0].path(), [&](test::Client& client) {
    Computer computer(&services_, &client);
    int64_t account = test::AddOfflineAccount(&client, kEmail);
    computer.LogIn(kMobile);
    add_rule(account, "first", 7);
    // The second process is let go after this step, so it starts when the first has logged in and
    // made its rule.
    client.TellStep();
    EXPECT_TRUE(has_rules(account, {"first", "second"}));
    const auto removed = client.Expect<std::function<void(bool)>>();
    // The account and its data go from this computer first, and then the address is taken from the
    // cloud. The rules have to come back from there or from the other computer.
    AccountLifeSpan::DoRemove(account, true, removed);
    EXPECT_TRUE(std::get<0>(removed.Wait()));
    CloudService::HandleRelateEmails({}, {kEmail}, {});
    // Adding the address again has to wait until the second computer has decided to keep it.
    EXPECT_TRUE(hears("kept"));
    account = test::AddOfflineAccount(&client, kEmail);
    CloudLifespan::GetInstance()->AfterAddAccount(cache::GetAccount(account)->meta);
    add_rule(account, "third", 9);
    EXPECT_TRUE(has_rules(account, {"first", "second", "third"}));
    tell("first agrees");
    // Neither process ends before the other has seen all three rules, since the rules still have
    // to travel between them.
    EXPECT_TRUE(hears("second agrees"));
  });
  test::ClientProcess second(
      homes_[1].path(),
      [&](test::Client& client) {
        Computer computer(&services_, &client);
        const int64_t account = test::AddOfflineAccount(&client, kEmail);
        computer.LogIn(kMobile);
        EXPECT_TRUE(has_rules(account, {"first"}));
        // Listens before the second rule is made. That rule is what the first process waits for
        // before it removes the address, so the message cannot come too early.
        notify::CloudNotificationDelegate observer;
        observer.OnRelatedEmailsRemoved = [&](const auto&) {
          CloudLifespan::GetInstance()->DontRemoveFromCloud(kEmail);
          tell("kept");
        };
        add_rule(account, "second", 8);
        EXPECT_TRUE(has_rules(account, {"first", "second", "third"}));
        tell("second agrees");
        EXPECT_TRUE(hears("first agrees"));
      },
      true);
  // The second process was created in a waiting state, and LetGo must come after the first one's
  // step.
  EXPECT_TRUE(first.WaitForSteps(1));
  second.LetGo();
  EXPECT_TRUE(first.Wait(120000) && second.Wait(120000));
}

// His login has expired, and he cannot prove that the account is his.
TEST_F(CloudAccountTest, ARebuiltAccountBeginsWithoutWhatTheFormerOneHad) {
  test::Client client(homes_[0].path());
  Computer computer(&services_, &client);
  const int64_t account = test::AddOfflineAccount(&client, kEmail);
  MakeThings(&client, account);
  computer.LogIn(kMobile);
  // The settings must be in the cloud before the login is lost. Only then can the test show that
  // the rebuilt account does without them.
  EXPECT_TRUE(test::RunUntil([&] { return services_.Count(R"("kind":"answer","name":"SET_SETTINGS")") > 0; }));
  services_.Order(R"({"do":"refuse_cloud_token"})");
  CloudSyncer::Run();
  // A refused token ends the login on this computer; nobody has logged out.
  EXPECT_TRUE(test::RunUntil([] { return !HasCloudLogin(); }));

  computer.ProveMobile(kMobile);
  services_.Order(R"({"do":"refuse_cloud_token"})");  // he has waited too long
  // This request meets the refusal that was ordered above and uses it up. ProveMobile below then
  // works again.
  CloudService::SendSMS(kMobile, {});                 // is refused; the next one is not

  const auto rebuilt = client.Expect<CloudService::Callback<std::string>>();
  computer.ProveMobile(kMobile);
  // An occasion to synchronise falls between the proof and the rebuilding, and it must not disturb
  // them.
  CloudSyncOccasion::SyncCloudContacts(true);  // he receives mail meanwhile
  CloudService::RebuildCloud(kMobile, GetDeviceInfoJson(), rebuilt);
  EXPECT_EQ(std::get<0>(rebuilt.Wait()), nullptr);
  AppCloudCache* const cloud = cache::GetAppCloudCache();
  EXPECT_FALSE(cloud->HasAnyBinding());
  // The rebuilt account has a token, while its binding, its id and its nickname are empty.
  EXPECT_NE(cloud->GetCloudToken(), "");
  EXPECT_EQ(cloud->GetCloudId() + cloud->GetProfile().nickname, "");
  // What the user made on this computer is still here. The nickname belonged to the former account
  // and is missing.
  EXPECT_EQ(Describe(account), "Work,s,<b>Anna</b>,Minutes<p>Hi</p>,invoice,");

  // It has got no name. Still it is known again, and nobody else's account takes anything of it.
  cloud->SetBinding(1, {kMobile, kMobile, ""});
  cloud->SetProfileField(AppCloudCache::kNickname, "Ben");
  computer.Bind("13700137000", CloudService::kOneMoreLogin);
  // A second number added to the account must not cost it the nickname that was set a moment ago.
  EXPECT_EQ(cloud->GetProfile().nickname, "Ben");
  // The same number leads back to the same account and its nickname "Ben". The other number
  // belongs to a different account, which must not inherit it.
  for (const auto& [mobile, nickname] : {std::pair(kMobile, "Ben"), {kOtherMobile, ""}}) {
    cloud->SetCloudId("");
    SetCloudToken("");  // it has expired
    // Proves the number without binding it, and LogIn then proves it once more. The abandoned
    // attempt must not harm the login.
    computer.ProveMobile(mobile);
    computer.LogIn(mobile);  // the first time he went no further
    EXPECT_TRUE(HasCloudLogin());
    EXPECT_EQ(cloud->GetProfile().nickname, nickname);
  }
}

// Each changes something of its own, and both change one thing. They hear of one another by the push channel.
TEST_F(CloudAccountTest, TwoComputersThatChangeSettingsAtOnceAgree) {
  const std::string files[] = {homes_[0] / "profile", homes_[1] / "profile"}, end = homes_[0] / "end";
  // Returns the work for one process. `number` is captured by value because the parameter is gone
  // when the work runs.
  const auto work = [&](int number) {
    return [&, number](test::Client& client) {
      Computer computer(&services_, &client);
      computer.LogIn(kMobile);
      client.TellStep();
      // Both logins must be through before anything is changed, so that the changes really meet.
      EXPECT_TRUE(test::Becomes([&] { return services_.Count(R"("kind":"answer","name":"BIND")"); }, 2, 60000));
      AppCloudCache* const cloud = cache::GetAppCloudCache();
      // Process 0 sets the company and process 1 the career, which must both survive. The nickname
      // is set by both, "0" against "1", and either may win.
      cloud->SetProfileField(number == 0 ? AppCloudCache::kCompany : AppCloudCache::kCareer, "mine");
      cloud->SetProfileField(AppCloudCache::kNickname, std::to_string(number));
      CloudSyncer::Run();
      EXPECT_TRUE(test::RunUntil(
          [&] {
            // Writes the profile again and again while it waits, so the parent can watch both
            // sides until the file `end` appears.
            test::WriteText(files[number], shared::JsonWrite(cloud->WriteProfile()));
            return std::filesystem::exists(end);
          },
          60000));
    };
  };
  test::ClientProcess first(homes_[0].path(), work(0)), second(homes_[1].path(), work(1), true);
  EXPECT_TRUE(first.WaitForSteps(1));
  second.LetGo();
  EXPECT_TRUE(second.WaitForSteps(1));
  // The files must be equal and contain both separate changes. Equality alone would also hold if
  // both had lost something.
  const auto agree = [&] {
    const std::string one = test::ReadText(files[0]), other = test::ReadText(files[1]);
    return one == other && one.contains(R"("career":"mine","company":"mine")");
  };
  bool agreed = false;  // once: the files are written all the time
  // 3000 rounds with a pause of 10 ms give the two about 30 seconds to agree.
  for (int i = 0; i < 3000 && !agreed; ++i) {
    usleep(10'000);
    agreed = agree();
  }
  EXPECT_TRUE(agreed) << test::ReadText(files[0]) << "\n" << test::ReadText(files[1]);
  // Ends both processes, whether or not they have agreed, so that the waits below return.
  test::WriteText(end, "");
  EXPECT_TRUE(first.Wait() && second.Wait());
}

}  // namespace
}  // namespace qx
