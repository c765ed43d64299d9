/*
 * Checks what Exchange commands put on the wire and how they take answers that are odd, cut off or
 * refused. A scripted server calls answer_ for each request and keeps the request in requests_, so
 * a test sets answer_ first, calls Ask and then looks at the result, error_ or the last request.
 * Answers are mostly built with WbxmlWriter. How folder lists and missing mails are judged is
 * tested by calling the parsing code directly, without a network.
 */
#include "platform/crypto/crypto.h"
#include "protocol/exchange/folder_commands.h"
#include "protocol/exchange/mail_commands.h"
#include "protocol/exchange/provision.h"
#include "protocol/exchange/sync.h"
#include "protocol/exchange/wbxml.h"
#include "tests/peers/http_server.h"
#include "tests/protocol/exchange/exchange_test.h"

namespace as {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// What no real server here says.
class ExchangeRequestTest : public ExchangeTest {
 protected:
  ExchangeRequestTest() {
    StartNetwork();
    server_.url = http_.Url("/as");
    // The plus and the ampersand would change the query of the address if they were not escaped.
    server_.user = "anna+a&b@example.org";
    server_.pass = "secret";
    server_.verify_domain = "OFFICE";
    server_.device_id = "D1";
    // With this value requests announce version 16.0, as a test below checks.
    server_.supported_version = 0x50;
  }

  // An empty function would throw when the server calls it. Both members stand before the server,
  // so they outlive it.
  std::function<test::HttpAnswer(const test::HttpRequest&)> answer_;
  std::vector<test::HttpRequest> requests_;
  test::HttpServer http_{[this](const test::HttpRequest& request) {
    requests_.push_back(request);
    return answer_(request);
  }};
};

// Answers for one folder, "inbox", with key "7" and more to come; the caller fills in the
// commands.
std::string MakeSync(const std::function<void(WbxmlWriter*)>& add_commands) {
  WbxmlWriter body;
  body.Add("AirSync:Sync", [&] {
    body.Add("AirSync:Collections", [&] {
      body.Add("AirSync:Collection", [&] {
        body.Add("AirSync:SyncKey", "7");
        body.Add("AirSync:CollectionId", "inbox");
        body.Add("AirSync:Status", 1);
        body.Add("AirSync:Commands", [&] { add_commands(&body); });
        body.Add("AirSync:MoreAvailable");
      });
    });
  });
  return body.Take();
}

TEST_F(ExchangeRequestTest, EveryByteOfAMailArrives) {
  // Control characters, bytes that are no UTF-8, the end of a CDATA section and an entity all have
  // to come through unchanged. There is no zero byte, as an inline WBXML string ends at one.
  const std::string mail =
      "Subject: x\r\n\r\n\x01\x0c\x7f\xe4\xff ]]> &amp; \xe8\x93\x9d\r\n" + std::string(70'000, 'x');
  const std::string whole = MakeSync([&](WbxmlWriter* body) {
    // The same mail once as an inline string and once as opaque data; the reader must make no
    // difference between them.
    for (const bool opaque : {false, true}) {
      body->Add("AirSync:Add", [&] {
        body->Add("AirSync:ServerId", opaque ? "2" : "1");
        body->Add("AirSync:ApplicationData", [&] {
          body->Add("Email:Flag");  // nothing in it, and what follows is not in it either
          body->Add("Email:Read", 1);
          body->Add("AirSyncBase:Body", [&] {
            body->Add("AirSyncBase:Type", 4);
            opaque ? body->AddOpaque("AirSyncBase:Data", mail) : body->Add("AirSyncBase:Data", mail);
          });
        });
      });
    }
    // An empty flag element takes the flag away. Only the flag may be reported as changed, since
    // nothing is said of the read mark.
    body->Add("AirSync:Change", [&] {
      body->Add("AirSync:ServerId", "3");
      body->Add("AirSync:ApplicationData", [&] { body->Add("Email:Flag"); });
    });
    body->Add("AirSync:Delete", [&] { body->Add("AirSync:ServerId", "4"); });
  });
  std::string body = whole;
  // Reads `body` by reference, so each assignment below is the next answer.
  answer_ = [&](const test::HttpRequest&) { return test::HttpAnswer{200, body}; };
  const auto answer = Ask(SyncRequestSerializer());
  ASSERT_TRUE(answer && answer->collections.size() == 1);
  const SyncCollectionResult& inbox = answer->collections[0];
  EXPECT_EQ(inbox.sync_key, "7");
  EXPECT_TRUE(inbox.more_available);
  ASSERT_EQ(inbox.added.size(), 2u);
  for (const AddSyncItem& each : inbox.added) {
    EXPECT_EQ(each.body_data, mail);
    EXPECT_TRUE(each.read);
    EXPECT_EQ(each.flag_status, 0);
  }
  ASSERT_EQ(inbox.changed.size(), 1u);
  EXPECT_EQ(inbox.changed[0].changed, ChangeSyncItem::kFlag);
  EXPECT_THAT(inbox.deleted, ElementsAre("4"));

  // A piece of an answer is none: its key would pass by the mails that are missing.
  for (const size_t size : {whole.size() - 1, whole.size() / 2, size_t{3}, size_t{1}}) {
    body = whole.substr(0, size);
    EXPECT_FALSE(Ask(SyncRequestSerializer())) << size;
    EXPECT_EQ(error_->category, shared::Error::kNet);
  }
  // Seven bytes that take a hundred: a text of the table, named again and again.
  body = std::string("\x03\x01\x6a\x15", 4) + std::string(20, 'x') + std::string("\0\x45\x4e", 3);
  // Each round adds two bytes that stand for twenty letters, so five rounds make the hundred. The
  // length is given because the piece ends in a zero byte, which a plain literal would lose.
  for (int i = 0; i < 5; ++i) body += std::string("\x83\0", 2);
  body += "\x01\x01";
  EXPECT_FALSE(ReadWbxml(body));
  body = MakeSync([](WbxmlWriter* mails) {
    for (int i = 0; i < 100'000; ++i) mails->Add("AirSync:Add");
  });
  EXPECT_FALSE(Ask(SyncRequestSerializer())) << "it would keep the store busy for minutes";
  body = "";  // nothing is new
  EXPECT_TRUE(Ask(SyncRequestSerializer())->collections.empty());
  // For a folder list an empty body has no such meaning and is an error.
  EXPECT_FALSE(Ask(FolderSyncRequestSerializer()));
}

TEST_F(ExchangeRequestTest, SaysWhoAsksAndWhat) {
  answer_ = [&](const test::HttpRequest&) { return test::HttpAnswer{}; };
  const std::string mail = "Subject: x\r\n\r\n]]>\xe4\r\n" + std::string(20'000, 'y');
  SendEmailRequestSerializer command;
  command.mime = std::make_shared<const std::string>(mail);
  EXPECT_TRUE(Ask(command));
  ASSERT_EQ(requests_.size(), 1u);
  const test::HttpRequest request = requests_[0];
  // The address carries the escaped user, while the login below has the plain one with the domain
  // before it.
  EXPECT_EQ(request.target, "/as?User=anna%2Ba%26b%40example.org&DeviceId=D1&DeviceType=PC&Cmd=SendMail");
  EXPECT_EQ(request.Header("authorization"),
            "Basic " + platform::crypto::Base64Encode("OFFICE\\anna+a&b@example.org:secret"));
  EXPECT_EQ(request.Header("ms-asprotocolversion"), "16.0");
  // No policy has been agreed on yet, which is said with "0".
  EXPECT_EQ(request.Header("x-ms-policykey"), "0");
  auto body = ReadWbxml(request.body);
  ASSERT_TRUE(body);
  std::string sent;
  body->Take("ComposeMail:Mime", &sent);
  EXPECT_EQ(sent, mail);
  EXPECT_THAT(WBXMLToXML(request.body), testing::Not(HasSubstr("Subject")));  // which the log gets

  for (const int status : {118, 120}) {  // who hears that it was sent before has sent it
    WbxmlWriter answer;
    answer.Add("ComposeMail:SendMail", [&] { answer.Add("ComposeMail:Status", status); });
    // The text moves into the function, since the writer ends with this round of the loop.
    answer_ = [text = answer.Take()](const test::HttpRequest&) { return test::HttpAnswer{200, text}; };
    EXPECT_EQ(Ask(command) != nullptr, status == 118);
  }
  answer_ = [&](const test::HttpRequest&) { return test::HttpAnswer{}; };
  // Ask takes a copy of the command and gives it the current server_, so the same command now goes
  // to an older server. That one gets the bare mail as the body, and the wish to keep a copy moves
  // into the address.
  server_.supported_version = 0x8;
  EXPECT_TRUE(Ask(command));
  EXPECT_THAT(requests_.back().target, testing::EndsWith("Cmd=SendMail&SaveInSent=T"));
  EXPECT_EQ(requests_.back().body, mail);
  server_.supported_version = 0x50;

  // The first key comes alone; only with it there are changes to get.
  for (const std::string key : {"", "0", "5"}) {
    SyncRequestSerializer sync;
    sync.collections = {{.sync_key = key, .collection_id = "A & <B>", .window_size = 250}};
    Ask(std::move(sync));
    const std::string xml = WBXMLToXML(requests_.back().body);
    EXPECT_THAT(xml, HasSubstr("<AirSync:SyncKey>" + (key.empty() ? "0" : key) + "<"));
    EXPECT_THAT(xml, HasSubstr("<AirSync:WindowSize>100<"));
    EXPECT_EQ(xml.contains("AirSync:GetChanges"), key == "5");
  }
}

// Ids name what the client asks for, and none is the account itself.
TEST(FolderSyncTest, AFolderWithoutAnIdIsNone) {
  // The two items differ in what counts here: the first has a name and a type but an empty id, and
  // it is dropped.
  const auto mailboxes = FolderSyncItemsToMailboxes({{"", "", "Nameless", 12}, {"1", "0", "Work", 12}});
  ASSERT_EQ(mailboxes.size(), 1u);
  EXPECT_EQ(mailboxes[0].Id, "1");
}

// What a server does not say of a mail is no reason to call it gone.
TEST(FindMailsTest, OnlyWhatTheServerSaysIsMissing) {
  // kMail has a sender and kNameless an empty subject, which both prove a mail. kHusk has only a
  // read mark, kNothing no property at all. kNotFound and kFault have a status and no properties.
  enum Answer { kMail, kNameless, kHusk, kNotFound, kFault, kNothing };
  // Asks for one mail fewer than there are answers, so the last answer is a second one for mail
  // "0": five answers belong to 0, 1, 2, 3 and 0 again. At least two answers are needed, or the
  // remainder below would divide by zero.
  const auto find = [](const std::vector<Answer>& answers) {
    FindMailsRequestSerializer command;
    for (size_t i = 0; i + 1 < answers.size(); ++i) command.mail_ids.push_back(std::to_string(i));
    WbxmlWriter body;
    body.Add("ItemOperations:ItemOperations", [&] {
      body.Add("ItemOperations:Status", 1);
      body.Add("ItemOperations:Response", [&] {
        for (size_t i = 0; i < answers.size(); ++i) {
          body.Add("ItemOperations:Fetch", [&] {
            body.Add("ItemOperations:Status", answers[i] == kNotFound ? 6 : answers[i] == kFault ? 3 : 1);
            body.Add("AirSync:ServerId", std::to_string(i % command.mail_ids.size()));
            // Leaves only this Fetch; the loop goes on with the next answer.
            if (answers[i] == kNotFound || answers[i] == kFault) return;
            body.Add("ItemOperations:Properties", [&] {
              if (answers[i] != kNothing) body.Add("Email:Read", 0);
              if (answers[i] == kMail) body.Add("Email:From", "a@example.org");
              if (answers[i] == kNameless) body.Add("Email:Subject");
            });
          });
        }
      });
    });
    return command.Parse(body.Take()).value().missing;
  };
  using testing::ElementsAre;
  using testing::IsEmpty;
  // Mail 0 is a husk both times and mail 3 is not found, so these two are missing; the empty
  // subject saves mail 2. In the cases below, a second answer for mail 0 that differs from the
  // first, or a fault, leaves nothing to be called missing.
  EXPECT_THAT(find({kHusk, kMail, kNameless, kNotFound, kHusk}), ElementsAre("0", "3"));
  EXPECT_THAT(find({kMail, kHusk, kMail}), ElementsAre("1"));
  EXPECT_THAT(find({kHusk, kHusk, kNothing}), IsEmpty()) << "the folder went meanwhile";
  EXPECT_THAT(find({kHusk, kFault, kHusk}), IsEmpty());
  EXPECT_THAT(find({kHusk, kHusk, kMail}), IsEmpty()) << "it was not readable for a moment";
  EXPECT_THAT(find({kMail, kNotFound, kNotFound}), IsEmpty()) << "the folder went meanwhile";
}

TEST_F(ExchangeRequestTest, FailuresReachWhoCanRepairThem) {
  // Notes the HTTP codes it is shown. It repairs nothing and says so with false, and the error
  // still reaches the caller.
  struct Handler : ExchangeHTTPErrorHandler {
    bool HandleHttpError(const http::Fetcher& fetcher) override {
      codes.push_back(fetcher.code());
      return false;
    }
    std::vector<int> codes;
  } handler;
  handler_ = &handler;
  // Would give a good answer, so that a request that followed the redirect would succeed and be
  // noticed.
  test::HttpServer open([](const test::HttpRequest&) { return test::HttpAnswer{200, MakeSync([](WbxmlWriter*) {})}; });
  test::HttpServer encrypted(
      [&](const test::HttpRequest&) {
        // A 307 keeps method and body, so following it would repeat the whole request over an open
        // line.
        return test::HttpAnswer{307, "", {"Location: " + open.Url("/as")}};
      },
      test::CertificateAuthority::Get().Issue("IP:127.0.0.1"));

  answer_ = [&](const test::HttpRequest&) { return test::HttpAnswer{449}; };
  EXPECT_FALSE(Ask(SyncRequestSerializer()));
  EXPECT_EQ(error_->code, 449u);
  EXPECT_THAT(error_->description, testing::Not(HasSubstr("anna")));
  answer_ = [&](const test::HttpRequest&) { return test::HttpAnswer{.talk = [](test::Peer& peer) { peer.Reset(); }}; };
  EXPECT_FALSE(Ask(SyncRequestSerializer()));
  EXPECT_EQ(error_->code, 0u);  // no server has refused anything
  server_.url = "https://127.0.0.1:" + std::to_string(encrypted.port()) + "/as";
  EXPECT_FALSE(Ask(SyncRequestSerializer()));
  EXPECT_EQ(open.connections(), 0);
  // Neither the broken connection nor the redirect was shown to the handler.
  EXPECT_THAT(handler.codes, ElementsAre(449));
}

TEST_F(ExchangeRequestTest, APolicyIsAskedForAndAccepted) {
  // Runs one whole negotiation and returns the key, or the error's description with its code. An
  // empty key would look like waiting and run into the time limit.
  const auto run = [&](int versions) {
    requests_.clear();
    server_.supported_version = versions;
    std::string result;
    Provision provision(std::make_shared<entity::ActiveSyncServerConfig>(server_));
    provision.Start([&](const std::string& key, const shared::ErrorPtr& error) {
      result = error ? error->description + " " + std::to_string(error->code) : key;
    });
    EXPECT_TRUE(test::RunUntil([&] { return !result.empty(); }));
    return result;
  };
  int status = 1, policy_status = 1;
  bool has_key = true;
  answer_ = [&](const test::HttpRequest& request) {
    // Tells the two rounds apart by the key in the header: "0" gets "first", and whoever returns
    // with "first" gets "final".
    const bool first = request.Header("x-ms-policykey") == "0";
    WbxmlWriter body;
    body.Add("Provision:Provision", [&] {
      // This status belongs to another block and must not be taken for that of the negotiation.
      body.Add("Settings:DeviceInformation", [&] { body.Add("Settings:Status", 5); });
      body.Add("Provision:Status", status);
      body.Add("Provision:Policies", [&] {
        body.Add("Provision:Policy", [&] {
          body.Add("Provision:Status", policy_status);
          if (has_key) body.Add("Provision:PolicyKey", first ? "first" : "final");
        });
      });
    });
    return test::HttpAnswer{200, body.Take()};
  };
  EXPECT_EQ(run(kVersion14_1), "final");
  ASSERT_EQ(requests_.size(), 2u);
  EXPECT_TRUE(ReadWbxml(requests_[0].body)->Find("Settings:DeviceInformation"));
  EXPECT_EQ(requests_[1].Header("x-ms-policykey"), "first");
  EXPECT_THAT(requests_[1].body, HasSubstr("first"));
  EXPECT_THAT(WBXMLToXML(requests_[1].body), testing::Not(HasSubstr("first")));  // it is a secret
  EXPECT_EQ(run(kVersion14_0), "final");
  EXPECT_FALSE(ReadWbxml(requests_[0].body)->Find("Settings:DeviceInformation"));
  // Status 1 without a key is an error, not an empty key.
  has_key = false;
  EXPECT_EQ(run(kVersion14_1), "Exchange.No policy key 1");
  // This policy status means that there is no policy: the key is "0", without an error. Below, the
  // outer status of 141 outweighs it.
  policy_status = 2;
  EXPECT_EQ(run(kVersion14_1), "0");
  status = 141;
  EXPECT_EQ(run(kVersion14_1), "Exchange.No policy key 141");
}

}  // namespace
}  // namespace as
