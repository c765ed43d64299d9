/*
 * Synchronises an account with a real CardDAV server, while the test plays the other device by
 * writing to that server directly. A typical test puts cards there with PutThere, changes cards
 * here with SaveHere or DeleteHere, runs Sync and then compares the server, the database and the
 * cache that windows read. Where a server has to misbehave, an HttpServer stands in between or
 * answers alone, often handing the rest on through PassOn. The tests decide who wins in conflicts,
 * when two cards are one person, and that contacts are not dropped without clear word from the
 * server.
 */
#include <gmock/gmock.h>

#include <numeric>
#include <random>
#include <thread>

#include "engine/calendar/typed_servers.h"
#include "engine/contacts/contact_import.h"
#include "engine/contacts/enterprise_book.h"
#include "engine/contacts/group_card.h"
#include "engine/contacts/refused_login.h"
#include "engine/contacts/sync_contact.h"
#include "engine/contacts/sync_contact_flow.h"
#include "entity/settings.h"
#include "entity/vcard.h"
#include "entity/vcard_lines.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "model/cache/drq_contacts_cache.h"
#include "platform/base/ascii.h"
#include "platform/sockets/trust.h"
#include "protocol/base/session_services.h"
#include "protocol/config/local_config.h"
#include "storage/contacts/vcard_sync_provider.h"
#include "tests/engine/contacts/contact_fixture.h"
#include "tests/peers/certificates.h"
#include "tests/peers/radicale.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Our client and another one with the same address book on a real server.
class ContactSyncTest : public test::ContactTest {
 protected:
  // Only the host is set, so the first synchronisation has to find the address book by itself.
  ContactSyncTest() {
    server_.AddUser("anna@example.org", "secret");
    server_.AddAddressBook(Path());
    SetServer(server_.address());
  }

  // The @ of the user name is written as %40, as it stands in the path of a URL.
  static std::string Path(const std::string& name = {}) { return "/anna%40example.org/contacts/" + name; }
  // Replaces the whole configuration. A path or ctag left out is therefore forgotten, even if an
  // earlier synchronisation had stored it.
  void SetServer(const std::string& host, const std::string& path = {}, const std::string& ctag = {}) {
    auto config = std::make_shared<entity::ContactConfig>();
    config->host = host;
    config->path = path;
    config->ctag = ctag;
    cache::ChangeAccount(account_, [&](entity::AccountInfo* info) { info->config.ContactConfig = config; });
  }
  // Waits for the end of a synchronisation; a null result means success.
  shared::ErrorPtr Sync() {
    const auto done = client_.Expect<DoneCallback>();
    SyncContactService::SyncAccount(account_, done);
    return std::get<0>(done.Wait());
  }

  static std::string MakeCard(const std::string& uid, const std::string& lines) {
    return "BEGIN:VCARD\r\nVERSION:3.0\r\nUID:" + uid + "\r\n" + lines + "\r\nEND:VCARD\r\n";
  }
  // The name of the file is the UID with ".vcf", the same that SaveHere uses as Href, so both
  // sides mean one resource by one UID.
  void PutThere(const std::string& uid, const std::string& lines) {
    server_.Put(Path(uid + ".vcf"), MakeCard(uid, lines));
  }
  // What the user's editor hands in.
  int64_t SaveHere(int64_t cid, const std::string& uid, const std::string& lines) {
    // A cid of 0 makes a new card, any other one changes that row. The status marks the card as
    // waiting for upload. Returns the id of the stored row, which a new card gets only here.
    const auto card = std::make_shared<entity::VCard>(entity::VCard{.CID = cid,
                                                                    .AccountId = account_,
                                                                    .Status = entity::kCardToBeUploaded,
                                                                    .Type = kPersonal,
                                                                    .Href = uid + ".vcf"});
    card->Raw = MakeCard(uid, lines);
    const auto saved = client_.Expect<std::function<void(int64_t)>>();
    SyncContact::Modify(card, saved);
    return std::get<0>(saved.Wait());
  }
  void DeleteHere(int64_t cid) {
    // Waits for the callback of the deletion here. Whether the server has lost the card, too, is
    // for the test to find out after a synchronisation.
    const auto deleted = client_.Expect<std::function<void()>>();
    SyncContact::Delele({cid}, deleted);
    deleted.Wait();
  }
  // If the row is gone, the card keeps its defaults, so a CID of 0 tells that the card does not
  // exist any more.
  entity::VCard ReadHere(int64_t cid) {
    return client_.OnDb([&] {
      entity::VCard card;
      Storage()->vcard_provider()->GetVCard(cid, &card);
      return card;
    });
  }
  // "uid=name …", as windows show them.
  std::string Contacts() const {
    // The set sorts the entries, so tests can compare one string whatever order the cache has.
    // Each entry ends with a space, the last one included. Groups do not appear here.
    std::set<std::string> texts;
    for (const ContactInfoPtr& info : cache_->GetContactsOfAccount(account_)) {
      texts.insert(info->contact.Uid + "=" + info->contact.Name + " ");
    }
    return std::accumulate(texts.begin(), texts.end(), std::string());
  }
  // An account without an entry gives a default problem, so comparing with ContactSyncProblem()
  // asks whether all is well.
  ContactSyncProblem GetProblem() const {
    const auto& problems = SyncContactService::GetProblems();
    const auto found = problems.find(account_);
    return found == problems.end() ? ContactSyncProblem() : found->second;
  }
  int64_t CidOf(const std::string& uid) const { return cache_->GetContact(uid)->contact.CID; }
  // Lets a server of the test stand before the real one. The conditions If-Match and If-None-Match
  // have to go through, or the real server would overwrite where it should refuse. Of the answer's
  // headers only ETag and Location are kept.
  test::HttpAnswer PassOn(const test::HttpRequest& request) const {
    std::vector<std::string> headers;
    for (const char* name : {"Depth", "If-Match", "If-None-Match", "Content-Type"}) {
      const std::string value = request.Header(platform::ToLowerAscii(name));
      if (!value.empty()) headers.push_back(name + (": " + value));
    }
    test::HttpAnswer answer = server_.Ask(request.method, request.target, request.body, headers);
    std::erase_if(answer.headers,
                  [](const std::string& line) { return !line.starts_with("ETag") && !line.starts_with("Location"); });
    return answer;
  }
  // Counts in the server's log, which holds the requests of the test itself as well. Comparisons
  // must allow for those, or take the difference between two counts.
  size_t CountRequests(const std::string& method) const {
    size_t count = 0;
    const std::string log = server_.ReadLog(), start = method + " request for";
    for (size_t at = 0; (at = log.find(start, at)) != log.npos; ++at) ++count;
    return count;
  }

  test::Radicale server_;
  cache::ContactsCache* const cache_ = cache::GetContactsCache();
};

TEST_F(ContactSyncTest, TheCompanysBookTellsWhoWorksWhere) {
  constexpr char kBook[] = "/anna%40example.org/company/";
  server_.AddAddressBook(kBook);
  // ORG holds the company and then the departments from the outermost to the innermost. Ann is in
  // Night;shift within Books, where the escaped semicolon belongs to the name.
  const auto put = [&](const std::string& name, const std::string& company) {
    const std::string lines = "FN:" + name + "\r\nN:;" + name + ";;;\r\nORG:" + company + "\r\nEMAIL:" + name + "@x";
    server_.Put(kBook + name + ".vcf", MakeCard(name, lines));
  };
  put("boss", "Shrike");
  put("ann", "Shrike;Books;Night\\;shift");
  put("bob", "Shrike;Books");
  const auto config = std::make_shared<entity::ContactConfig>();
  config->host = server_.address();
  config->path = kBook;
  cache::ChangeAccount(account_, [&](entity::AccountInfo* info) {
    info->config.EPContactConfig = config;
    info->config.Enterprise = true;
  });
  EXPECT_EQ(Sync(), nullptr);
  // Writes the company and each department with the addresses of its direct members. The boss has
  // no department, so he does not show.
  const auto describe = [this] {
    const cache::DRQContactsCache* const book = cache::GetDRQContactsCache(account_);
    std::string text = book->GetOrganization().name + ":";
    for (const storage::DRQDepartment& one : book->GetOrganization().departments) {
      text += " " + one.name + "=";
      for (const std::string& address : book->GetDepartmentMembers(one.id)) text += address;
    }
    return text;
  };
  EXPECT_TRUE(test::Becomes([&] { return describe(); }, "Shrike: Books=bob@x Night;shift=ann@x"));
  // Night;shift had no other member than Ann and must disappear with her.
  server_.Delete(std::string(kBook) + "ann.vcf");
  EXPECT_EQ(Sync(), nullptr);
  EXPECT_TRUE(test::Becomes([&] { return describe(); }, "Shrike: Books=bob@x"));

  // The next start reads what was kept.
  *cache::GetDRQContactsCache(account_) = {};
  // The cache has just been emptied, so whatever shows up now can only come from this load, as no
  // synchronisation runs in between.
  LoadEnterpriseBook(account_);
  EXPECT_TRUE(test::Becomes([&] { return describe(); }, "Shrike: Books=bob@x"));
}

TEST_F(ContactSyncTest, CardsAndGroupsTravelBothWays) {
  // X-PHONETIC is a line that the test later expects back from the server unchanged, after the
  // card was edited and uploaded here.
  PutThere("a", "FN:Ann\r\nN:;Ann;;;\r\nEMAIL:ann@x\r\nX-PHONETIC:a\\,b");
  PutThere("b", "FN:Bob\r\nN:;Bob;;;\r\nEMAIL:bob@x");
  const int64_t cid = SaveHere(0, "c", "FN:Cid\r\nN:;Cid;;;\r\nEMAIL:cid@x");
  EXPECT_EQ(Sync(), nullptr);  // finds the address book
  EXPECT_EQ(cache::GetAccountConfig(account_)->ContactConfig->path, Path());
  EXPECT_EQ(Contacts(), "a=Ann b=Bob c=Cid ");
  EXPECT_EQ(cache_->GetContactView("ann@x")->Name, "Ann");
  EXPECT_THAT(server_.Get(Path("c.vcf")), HasSubstr("EMAIL:cid@x"));
  EXPECT_EQ(ReadHere(cid).Status, 0);

  // Both change, delete and group.
  std::string edited = ReadHere(CidOf("a")).Raw;
  // Inserting before the end keeps all other lines of the card as they came from the server.
  edited.insert(edited.find("END:VCARD"), "TEL:1\r\n");
  const auto card = std::make_shared<entity::VCard>(ReadHere(CidOf("a")));
  card->Raw = edited;
  card->Status = entity::kCardToBeUploaded;
  const auto saved = client_.Expect<std::function<void(int64_t)>>();
  SyncContact::Modify(card, saved);
  saved.Wait();
  DeleteHere(CidOf("b"));
  // The address changes along with the name, so the view by the old address cid@x must be gone
  // after the next run.
  PutThere("c", "FN:Cyd\r\nN:;Cyd;;;\r\nEMAIL:cyd@x");
  PutThere("g", "FN:Friends\r\nN:Friends;;;;\r\nX-QX-ADDRESSBOOK-KIND:group\r\nX-QX-ADDRESSBOOK-MEMBER:a");
  EXPECT_EQ(Sync(), nullptr);
  EXPECT_THAT(server_.Get(Path("a.vcf")), AllOf(HasSubstr("TEL:1"), HasSubstr("X-PHONETIC:a\\,b")));
  EXPECT_EQ(server_.Get(Path("b.vcf")), "");
  EXPECT_EQ(Contacts(), "a=Ann c=Cyd ");
  EXPECT_EQ(cache_->GetContactView("cid@x"), nullptr);
  ASSERT_NE(cache_->FindGroup("g"), nullptr);
  EXPECT_EQ(cache_->FindGroup("g")->members, std::set<std::string>{"a"});

  server_.Delete(Path("a.vcf"));
  server_.Delete(Path("g.vcf"));
  EXPECT_EQ(Sync(), nullptr);
  EXPECT_EQ(Contacts(), "c=Cyd ");
  EXPECT_EQ(cache_->FindGroup("g"), nullptr);
  // Without a change on the server, the synchronisation must not ask for the list or for cards
  // again. The count is compared with the one before, since earlier runs have made REPORTs.
  const size_t reports = CountRequests("REPORT");
  EXPECT_EQ(Sync(), nullptr);
  EXPECT_EQ(CountRequests("REPORT"), reports);  // nothing to fetch
}

TEST_F(ContactSyncTest, WhomAnotherDeviceHasBroughtDoesNotGetThereTwice) {
  PutThere("phone", "FN:Tom Baker\r\nN:Baker;Tom;;;\r\nORG:Inn;Bar\r\nEMAIL:tom@x\r\nBDAY:1980-01-02");
  PutThere("whole", "FN:Ann\r\nN:Li;Ann;;;\r\nORG:Inn\r\nEMAIL:ann@x");
  SetServer(server_.address(), Path());
  // The server's Tom has his name in two parts and a birthday, ours has it in one part and a
  // number. The result must keep the better name, the company and the birthday, and gain TEL:1.
  SaveHere(0, "a-new", "FN:Tom Baker\r\nN:Tom Baker;;;;\r\nORG:;\r\nEMAIL:tom@x\r\nTEL:1");
  SaveHere(0, "b-new", "FN:Ann\r\nN:Ann;;;;\r\nORG:;\r\nEMAIL:ann@x");
  // Finding the same person must work from what is stored, not from a cache that happens to be
  // filled.
  cache_->RemoveContacts(cache_->GetContactsOfAccount(account_));  // as a client has it that was restarted
  EXPECT_EQ(Sync(), nullptr);
  EXPECT_EQ(Contacts(), "phone=Tom Baker whole=Ann ");
  // The third is the joined card of Tom, which has gained a number. Ann brings nothing that the
  // server lacks, so she is not sent.
  EXPECT_EQ(CountRequests("PUT"), 3u);  // two are those of the test
  EXPECT_THAT(vcard::SplitLines(server_.Get(Path("phone.vcf"))),
              testing::IsSupersetOf({"N:Baker;Tom;;;", "ORG:Inn;Bar", "BDAY:1980-01-02", "TEL:1"}));
  EXPECT_THAT(server_.Get(Path("phone.vcf")), Not(HasSubstr("ORG:;")));

  // Also into a book that was listed before.
  PutThere("later", "FN:Bob\r\nN:;Bob;;;\r\nEMAIL:bob@x");
  SaveHere(0, "c-new", "FN:Bob\r\nN:;Bob;;;\r\nEMAIL:bob@x");
  EXPECT_EQ(Sync(), nullptr);
  EXPECT_EQ(Contacts(), "later=Bob phone=Tom Baker whole=Ann ");
  EXPECT_EQ(CountRequests("PUT"), 4u);                         // that of the test
  SaveHere(0, "d-new", "FN:Bob\r\nN:;Bob;;;\r\nEMAIL:bob@x");  // where nothing has changed since
  EXPECT_EQ(Sync(), nullptr);
  EXPECT_EQ(Contacts(), "later=Bob phone=Tom Baker whole=Ann ");
  // A new card must be compared with those already known here even if the server reports no
  // change. Bob is found and not sent a second time.
  EXPECT_EQ(CountRequests("PUT"), 4u);
}

// As before a server that is known, so before one that is found later. But a son whom the user adds himself is another.
TEST_F(ContactSyncTest, WhoWasImportedWithAnOldNumberIsOneWithThatOfTheServer) {
  const std::string tom = "FN:Tom\r\nN:;Tom;;;\r\nEMAIL:tom@x\r\n", ann = "FN:Ann\r\nN:;Ann;;;\r\nEMAIL:ann@x\r\n";
  PutThere("tom", tom + "TEL:11111111");
  PutThere("ann", ann + "TEL:11111111");
  // Adds through BookWriter instead of the editor's way. Tom comes with another number than the
  // server's, and both numbers must end up in one card.
  client_.OnDb([&] {
    BookWriter writer(account_, entity::kCardToBeUploaded);
    StoredContacts stored;
    entity::ContactDetail old(kPersonal);
    return vcard::ReadLines(MakeCard("old", tom + "TEL:22222222"), &old) && writer.Add(old, &stored);
  });
  // The same difference as with Tom, but saved as by the editor: here it makes a person of its
  // own, and both the son and Ann stay.
  SaveHere(0, "son", ann + "TEL:22222222");
  EXPECT_EQ(Sync(), nullptr);
  EXPECT_EQ(Contacts(), "ann=Ann son=Ann tom=Tom ");
  EXPECT_THAT(server_.Get(Path("tom.vcf")), AllOf(HasSubstr("TEL:11111111"), HasSubstr("TEL:22222222")));
}

// They were brought while the server was away. Who says more than the other, or has another number, may be somebody
// else.
TEST_F(ContactSyncTest, WithoutAnAddressTheSamePersonIsOneWithAllThatTheOtherSays) {
  PutThere("phone", "FN:Tom Baker\r\nN:Baker;Tom;;;\r\nTEL;TYPE=CELL:1\r\nBDAY:1980-01-02");
  PutThere("ann", "FN:Ann\r\nN:;Ann;;;\r\nTEL:2");
  PutThere("bob", "FN:Bob\r\nN:;Bob;;;\r\nTEL:3");
  // This one says nothing that the server's Tom does not say, and shares his number, so they are
  // one. The other Ann has no number to share, and the other Bob adds a note, so these two stay
  // apart from their namesakes.
  SaveHere(0, "new", "FN:Tom Baker\r\nN:Tom Baker;;;;\r\nTEL:1");
  SaveHere(0, "other-ann", "FN:Ann\r\nN:;Ann;;;");
  SaveHere(0, "other-bob", "FN:Bob\r\nN:;Bob;;;\r\nTEL:3\r\nNOTE:son");
  // The group names the member "new", a UID that disappears when the card is joined with "phone".
  // The membership must follow to the surviving card, or the group would lose Tom.
  SaveHere(0, "friends", "FN:Friends\r\nN:Friends;;;;\r\nX-QX-ADDRESSBOOK-KIND:group\r\nX-QX-ADDRESSBOOK-MEMBER:new");
  EXPECT_EQ(Sync(), nullptr);
  EXPECT_EQ(Contacts(), "ann=Ann bob=Bob other-ann=Ann other-bob=Bob phone=Tom Baker ");
  EXPECT_EQ(server_.Get(Path("new.vcf")), "");
  EXPECT_THAT(server_.Get(Path("phone.vcf")), HasSubstr("BDAY:1980-01-02"));
  EXPECT_THAT(server_.Get(Path("friends.vcf")), HasSubstr("MEMBER:phone"));
  EXPECT_EQ(Sync(), nullptr);  // those that have gone up are there now, too
  EXPECT_EQ(Contacts(), "ann=Ann bob=Bob other-ann=Ann other-bob=Bob phone=Tom Baker ");
}

// One card that it cannot read suffices for that.
TEST_F(ContactSyncTest, AServerThatCannotGiveItsCardsGetsNewOnes) {
  // Only the request for the contents of cards fails. Listing and uploading work, so the new card
  // can arrive although the synchronisation as a whole reports an error.
  const test::HttpServer broken([&](const test::HttpRequest& request) {
    return request.body.contains("addressbook-multiget") ? test::HttpAnswer{500} : PassOn(request);
  });
  PutThere("phone", "FN:Tom\r\nN:;Tom;;;");
  SetServer("127.0.0.1:" + std::to_string(broken.port()));
  SaveHere(0, "new", "FN:Ann\r\nN:;Ann;;;");
  EXPECT_NE(Sync(), nullptr);
  EXPECT_THAT(server_.Get(Path("new.vcf")), HasSubstr("FN:Ann"));
}

// Judged by the reader on which the server stands.
TEST_F(ContactSyncTest, AnotherReaderFindsInOurCardsWhatTheUserWrote) {
  PutThere("urn:uuid:4fbe", "FN:Ada\r\nN:Byron;Ada;Augusta,King;;\r\nORG:Frame\\, Light;Print\\; Web");
  ASSERT_EQ(Sync(), nullptr);
  const auto card = std::make_shared<entity::VCard>(ReadHere(CidOf("urn:uuid:4fbe")));
  entity::ContactDetail detail;
  ASSERT_TRUE(vcard::ReadLines(card->Raw, &detail));
  // Text with a colon, semicolon, comma, line break and backslash, each of which has its own rule
  // when it is written into a card.
  detail.SetNote("At 10:30; see https://x.example/a,b\nC:\\new");
  detail.AddAddress({.street = "1; left", .locality = "Town, old", .country = "UK"});
  vcard::WriteVCard(detail, &card->Raw);
  // The 13 characters replaced are exactly "UID:urn:uuid:". The card then waits with escaped
  // colons in its UID, and the upload must still bring the plain UID that the server knows.
  card->Raw.replace(card->Raw.find("UID:urn:uuid:"), 13, "UID:urn\\:uuid\\:");  // a former version has waited with it
  card->Status = entity::kCardToBeUploaded;
  const auto saved = client_.Expect<std::function<void(int64_t)>>();
  SyncContact::Modify(card, saved);
  saved.Wait();
  ASSERT_EQ(Sync(), nullptr);
  EXPECT_EQ(GetProblem(), ContactSyncProblem());

  const std::string file = profile_.path() + "/there.vcf";
  test::WriteText(file, server_.Get(Path("urn:uuid:4fbe.vcf")));
  // Parses the card with Python's vobject and prints the parts with bars between them. newline=''
  // keeps Python from changing the line ends before the parser sees them.
  const std::string program =
      "import sys, vobject; c = vobject.readOne(open(sys.argv[1], newline='').read()); a = c.adr.value; "
      "print(c.uid.value, c.n.value.additional, c.org.value, c.note.value, a.street, a.city, a.country, sep='|')";
  FILE* const output = popen(("/usr/bin/python3 -c \"" + program + "\" '" + file + "'").c_str(), "r");
  std::string read;
  // Reads in pieces until fread returns 0, so the length of the output does not matter.
  for (char buffer[4096]; const size_t size = fread(buffer, 1, sizeof buffer, output);) read.append(buffer, size);
  // The exit status shows a script that failed, for instance because the module is not there,
  // apart from one that read something else.
  EXPECT_EQ(pclose(output), 0);
  EXPECT_EQ(read,
            "urn:uuid:4fbe|['Augusta', 'King']|['Frame, Light', 'Print; Web']|"
            "At 10:30; see https://x.example/a,b\nC:\\new|1; left|Town, old|UK\n");
}

TEST_F(ContactSyncTest, AServerThatHasLostItsCardsGetsThemFromTheUser) {
  for (const char* uid : {"a", "b", "c", "d", "e"}) PutThere(uid, "FN:" + std::string(uid) + "\r\nN:;;;;");
  ASSERT_EQ(Sync(), nullptr);
  // To the client this looks as if another device had deleted all five cards at once.
  for (const std::string& path : server_.List(Path())) server_.Delete(path);
  SaveHere(0, "new", "FN:new\r\nN:;;;;");
  const std::string all = "a=a b=b c=c d=d e=e new=new ";
  // The second run finds the server no longer empty, since "new" has gone up. It must not take the
  // missing five for deleted then, either.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(Sync(), nullptr);
    EXPECT_EQ(Contacts(), all);
    // Only the five that were on the server before count as lost; "new" was never there.
    EXPECT_EQ(GetProblem(), (ContactSyncProblem{.kind = ContactSyncProblem::kLostCards, .cards = 5}));
  }
  // He has not answered yet, and goes on with a book that is no longer empty.
  PutThere("d", "FN:d\r\nN:;;;;");  // it comes back from elsewhere
  SaveHere(0, "newer", "FN:newer\r\nN:;;;;");
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(Sync(), nullptr);
    EXPECT_EQ(Contacts(), all + "newer=newer ");
    // Since d is back on the server, a, b, c and e remain missing.
    EXPECT_EQ(GetProblem().cards, 4u);
  }
  const auto restored = client_.Expect<DoneCallback>();
  SyncContactService::RestoreAndSync(account_, restored);
  restored.Wait();
  // The restored a, b, c and e, the d that came back, and new and newer.
  EXPECT_EQ(server_.List(Path()).size(), 7u);
  EXPECT_EQ(GetProblem(), ContactSyncProblem());
  // After the restoring, a single deletion must work as usual.
  DeleteHere(CidOf("newer"));
  EXPECT_EQ(Sync(), nullptr);

  // The whole address book has gone, and there is another one.
  server_.Delete(Path());
  server_.AddAddressBook("/anna%40example.org/other/");
  EXPECT_EQ(Sync(), nullptr);
  EXPECT_EQ(cache::GetAccountConfig(account_)->ContactConfig->path, "/anna%40example.org/other/");
  EXPECT_EQ(Contacts(), all);
  // The new book is empty. Six cards had been on the old one: a to e and new; newer was deleted
  // before.
  EXPECT_EQ(GetProblem().cards, 6u);
  server_.Delete("/anna%40example.org/other/");
  // With no address book left to find, the synchronisation fails and must leave the contacts as
  // they are.
  EXPECT_NE(Sync(), nullptr);
  EXPECT_EQ(GetProblem().kind, ContactSyncProblem::kOther);
  EXPECT_EQ(Contacts(), all);
}

// The old one may be gone for good.
TEST_F(ContactSyncTest, NothingIsLostOnTheWayToAnotherServer) {
  platform::SetExtraCaFile(test::CertificateAuthority::Get().file());
  // However late the other one is there, this one does not get the change before it.
  const test::HttpServer old([&](const test::HttpRequest& request) {
    // Each PUT is refused with 503, so the edit of b stays waiting here, while reading from this
    // server works.
    return request.method == "PUT" ? test::HttpAnswer{503} : PassOn(request);
  });
  SetServer("127.0.0.1:" + std::to_string(old.port()));
  for (const char* uid : {"a", "b"}) PutThere(uid, "FN:" + std::string(uid) + "\r\nN:;;;;");
  ASSERT_EQ(Sync(), nullptr);
  SaveHere(CidOf("b"), "b", "FN:edited\r\nN:;;;;");
  test::Radicale other;
  other.AddUser("anna@example.org", "secret");
  other.AddAddressBook(Path());
  // Try only tests the typed server and login; Store then makes it the account's server.
  TypedServers typed;
  typed.contacts = "localhost:" + std::to_string(other.StartTls());
  const auto done = client_.Expect<TypedServers::Callback>();
  typed.Try("anna@example.org", "secret", done);
  ASSERT_EQ(std::get<0>(done.Wait()).fault, TypedServers::kNone);
  const auto stored = client_.Expect<std::function<void(bool)>>();
  // Not waited for on purpose: the change of servers below falls into a running synchronisation
  // with the old one.
  SyncContactService::SyncAccount(account_);  // with the old one
  typed.Store(account_, stored);
  ASSERT_TRUE(std::get<0>(stored.Wait()));
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(Sync(), nullptr);
    EXPECT_EQ(Contacts(), "a=a b=edited ");
    // Only a is missing on the new server. The waiting edit of b is uploaded there, so b does not
    // count as lost.
    EXPECT_EQ(GetProblem().cards, 1u);
    EXPECT_THAT(other.Get(Path("b.vcf")), HasSubstr("edited"));
  }
}

TEST_F(ContactSyncTest, WhatKeepsACardFromItsServerIsKnown) {
  ASSERT_EQ(Sync(), nullptr);
  const int64_t cid = SaveHere(0, "a", "FN:Ann\r\nN:;;;;\r\nN:Lee;;;;");  // the server wants one name
  // A second card beside the refused one shows that one refusal does not stop the other uploads.
  const int64_t good = SaveHere(0, "b", "FN:Bob\r\nN:;;;;");
  EXPECT_EQ(Sync(), nullptr);
  EXPECT_EQ(ReadHere(good).Status, entity::kCardInStep);
  // The problem names the card by its CID, so that the user can be led to it. Saving it with a
  // single N below clears the problem.
  EXPECT_EQ(GetProblem(), (ContactSyncProblem{.kind = ContactSyncProblem::kRefusedCard, .contact = cid}));
  SaveHere(cid, "a", "FN:Ann\r\nN:;;;;");
  EXPECT_EQ(Sync(), nullptr);
  EXPECT_EQ(GetProblem(), ContactSyncProblem());

  // Nobody is expected to listen on this port, so the connection fails and no login is tried.
  SetServer("127.0.0.1:1", Path());
  EXPECT_NE(Sync(), nullptr);
  EXPECT_EQ(GetProblem().kind, ContactSyncProblem::kNoAnswer);
  SetServer(server_.address(), Path());
  cache::ChangeAccount(account_, [](entity::AccountInfo* info) {
    auto imap = std::make_shared<entity::IMAPServerConfig>(*info->config.IMAPServerConfig);
    // The contacts log in with the password of the mails, so changing it there is enough to make
    // the address book refuse.
    imap->pass = "old";
    info->config.IMAPServerConfig = imap;
  });
  EXPECT_NE(Sync(), nullptr);
  EXPECT_EQ(GetProblem().kind, ContactSyncProblem::kLogin);
}

TEST_F(ContactSyncTest, TheServerIsFoundByTheAddress) {
  PutThere("a", "FN:Ann\r\nN:;Ann;;;");
  platform::SetExtraCaFile(test::CertificateAuthority::Get().file());
  const std::string address = "https://localhost:" + std::to_string(server_.StartTls());
  // Tells the client where the domain of the address has its contacts. With ContactConfig empty
  // there is no other hint at a server.
  LocalConfig::GetInstance()->SetTableForTests({{"example.org", {.carddav_server = address}}});
  cache::ChangeAccount(account_, [](entity::AccountInfo* info) { info->config.ContactConfig = nullptr; });
  const auto done = client_.Expect<DoneCallback>();
  SyncContactService::FindServerAndSync(account_, done);
  EXPECT_EQ(std::get<0>(done.Wait()), nullptr);
  EXPECT_TRUE(cache::GetAccountConfig(account_)->ContactConfig->ssl);
  EXPECT_EQ(Contacts(), "a=Ann ");
}

// Else each check for mail would fail to log in there.
TEST_F(ContactSyncTest, AServerThatWantsAnotherPasswordIsLeftAlone) {
  platform::SetExtraCaFile(test::CertificateAuthority::Get().file());
  const std::string address = "https://localhost:" + std::to_string(server_.StartTls());
  LocalConfig::GetInstance()->SetTableForTests({{"example.org", {.carddav_server = address}}});
  cache::ChangeAccount(account_, [](entity::AccountInfo* info) {
    auto imap = std::make_shared<entity::IMAPServerConfig>(*info->config.IMAPServerConfig);
    imap->pass = "of the mails";
    info->config.IMAPServerConfig = imap;
    info->config.ContactConfig = nullptr;
  });
  const auto done = client_.Expect<DoneCallback>();
  SyncContactService::FindServerAndSync(account_, done);
  done.Wait();
  // A refused login must not leave a configuration behind. The refusal itself is remembered for
  // this account and service.
  EXPECT_EQ(cache::GetAccountConfig(account_)->ContactConfig, nullptr);
  EXPECT_TRUE(IsRefused(account_, DavService::kContacts));  // also the next start leaves it alone
}

TEST_F(ContactSyncTest, AGroupThatTheServerCannotKeepStaysHere) {
  std::string changes;
  // Builds the answer of a server that knows one resource, with the given properties reported as
  // found.
  const auto answer = [](const std::string& href, const std::string& properties) {
    return test::HttpAnswer{207, "<multistatus xmlns='DAV:'><response><href>" + href + "</href><propstat><prop>" +
                                     properties + "</prop><status>HTTP/1.1 200 OK</status></propstat></response>" +
                                     "</multistatus>"};
  };
  // Accepts uploads and deletions but gives back a plain card without kind and members, as a
  // server would that cannot keep groups. Its ctag is always 2, while the configuration starts
  // with 1, so there is something to fetch.
  test::HttpServer server([&](const test::HttpRequest& request) {
    if (request.method == "PUT" || request.method == "DELETE") {
      changes += request.method + " " + request.target + " ";
      return test::HttpAnswer{204};
    }
    if (request.body.contains("getctag")) return answer("/b/", "<getctag>2</getctag>");
    if (!request.body.contains("multiget")) return answer("/b/", "");
    // Cuts the asked path out of the request and answers with it, so that the client takes the
    // card for the one it asked for.
    const size_t begin = request.body.find("/b/"), end = request.body.find('<', begin);
    return answer(request.body.substr(begin, end - begin),
                  "<getetag>e</getetag><address-data>" + MakeCard("x", "FN:Friends") + "</address-data>");
  });
  SetServer("127.0.0.1:" + std::to_string(server.port()), "/b/", "1");
  const int64_t group =
      SaveCard("FN:Friends\r\nUID:g\r\nX-QX-ADDRESSBOOK-KIND:group\r\nX-QX-ADDRESSBOOK-MEMBER:a", account_, kGroup);
  // SaveCard sets neither an Href nor a status, so both are added to make the group one that waits
  // for its upload.
  client_.OnDb([&] {
    entity::VCard card;
    Storage()->vcard_provider()->GetVCard(group, &card);
    card.Href = "g.vcf";
    card.Status = entity::kCardToBeUploaded;
    return Storage()->vcard_provider()->Save(&card);
  });
  EXPECT_EQ(Sync(), nullptr);
  // The group moves to account -1 with its members, instead of being replaced by the poorer card
  // of the server.
  EXPECT_EQ(ReadHere(group).AccountId, -1);
  EXPECT_THAT(ReadHere(group).Raw, HasSubstr("MEMBER:a"));
  EXPECT_EQ(Sync(), nullptr);
  // The log covers both runs: one try, the removal of what the server made of it, and nothing more
  // in the second run.
  EXPECT_EQ(changes, "PUT /b/g.vcf DELETE /b/g.vcf ");
}

TEST_F(ContactSyncTest, AGroupGoesWhereItsMembersAre) {
  PutThere("a", "FN:Ann\r\nN:;Ann;;;");
  PutThere("b", "FN:Bob\r\nN:;Bob;;;");
  ASSERT_EQ(Sync(), nullptr);
  SaveContact("Local", {"l@x"});  // u1
  // Returns the CID of the new group, or 0 if none was stored.
  const auto create = [&](const std::string& name, const std::set<std::string>& members) {
    StoredContacts stored;
    EXPECT_TRUE(client_.OnDb([&] { return CreateGroupCard(name, members, &stored); }));
    return stored.groups.empty() ? 0 : stored.groups[0]->cid;
  };
  const auto add = [&](int64_t group, const std::string& member) {
    StoredContacts stored;
    const auto edit = [&](entity::ContactDetail* card) { AddGroupMembers({member}, card); };
    EXPECT_TRUE(client_.OnDb([&] { return EditGroupCard(group, edit, &stored); }));
  };
  // Mixed holds a contact of the account and a local one, so it stays at account -1. Friends
  // starts empty and goes to the server once Ann is in it.
  const int64_t friends = create("Friends", {}), mixed = create("Mixed", {"a", "u1"});
  add(friends, "a");
  ASSERT_EQ(Sync(), nullptr);
  EXPECT_EQ(ReadHere(mixed).AccountId, -1);
  const std::string path = Path(ReadHere(friends).Href);
  std::string there = server_.Get(path);
  EXPECT_THAT(there, AllOf(HasSubstr("FN:Friends"), HasSubstr("X-QX-ADDRESSBOOK-MEMBER:a\r\n")));

  // Both change it, the other one on a phone.
  there.insert(there.find("END:VCARD"), "X-ADDRESSBOOKSERVER-MEMBER:urn:uuid:b\r\n");
  server_.Put(path, there);
  // A local contact added to a group that is on the server already does not take the group away
  // from there; its UID is uploaded like the others.
  add(friends, "u1");
  ASSERT_EQ(Sync(), nullptr);
  ASSERT_EQ(Sync(), nullptr);
  EXPECT_EQ(cache_->GetGroup(friends)->members, (std::set<std::string>{"a", "b", "u1"}));
  EXPECT_THAT(server_.Get(path), AllOf(HasSubstr("MEMBER:urn:uuid:b"), HasSubstr("MEMBER:u1")));
  // A telephone took it for a person.
  server_.Put(path, MakeCard(cache_->GetGroup(friends)->uid, "FN:Friends\r\nN:Friends;;;;\r\nTEL:1"));
  ASSERT_EQ(Sync(), nullptr);
  ASSERT_EQ(Sync(), nullptr);
  EXPECT_EQ(cache_->GetGroup(friends)->members.size(), 3u);
  EXPECT_THAT(server_.Get(path), AllOf(HasSubstr("MEMBER:urn:uuid:b"), HasSubstr("TEL:1")));

  DeleteHere(friends);
  ASSERT_EQ(Sync(), nullptr);
  // Only the cards of Ann and Bob remain, so the group is deleted there, too.
  EXPECT_EQ(server_.List(Path()).size(), 2u);
}

TEST_F(ContactSyncTest, AConflictLosesNoField) {
  // This state, once synchronised, is the common ground against which the changes of both sides
  // are judged below.
  PutThere("a", "FN:Ann\r\nN:;Ann;;;\r\nTEL:0\r\nTEL:1\r\nTITLE:Cook");
  PutThere("b", "FN:Bob\r\nN:;Bob;;;");
  PutThere("c", "FN:Cid\r\nN:;Cid;;;");
  PutThere("d", "FN:Dan\r\nN:;Dan;;;\r\nORG:Inn\r\nNOTE:at 9:00");
  ASSERT_EQ(Sync(), nullptr);
  ASSERT_EQ(Sync(), nullptr);
  // Compared with the common state this drops TEL:0, adds an address and a note and changes the
  // title. The server meanwhile adds TEL:2 and another note. The result has to hold TEL:1, TEL:2,
  // the address, both notes and the title Chef, as only this side changed that.
  SaveHere(CidOf("a"), "a", "FN:Ann\r\nN:;Ann;;;\r\nTEL:1\r\nEMAIL:ann@x\r\nNOTE:mine\r\nTITLE:Chef");
  DeleteHere(CidOf("b"));
  SaveHere(CidOf("c"), "c", "FN:Cid\r\nN:;Cid;;;\r\nNOTE:new");
  // "ORG:Inn;" and "9\:00" mean the same as the server's lines. They must not count as changes, so
  // the server's spelling stays and only TEL:1 is new.
  SaveHere(CidOf("d"), "d", "FN:Dan\r\nN:;Dan;;;\r\nORG:Inn;\r\nNOTE:at 9\\:00\r\nTEL:1");  // as our editor writes
  PutThere("a", "FN:Ann\r\nN:;Ann;;;\r\nTEL:0\r\nTEL:1\r\nTEL:2\r\nNOTE:theirs\r\nTITLE:Cook");
  // Deleted here and changed there: the changed card comes back. For c it is the other way round,
  // and the card edited here is uploaded again.
  PutThere("b", "FN:Bob\r\nN:;Bob;;;\r\nTEL:3");
  PutThere("d", "FN:Dan\r\nN:;Dan;;;\r\nORG:Inn\r\nNOTE:at 9:00\r\nTEL:2");
  server_.Delete(Path("c.vcf"));

  EXPECT_EQ(Sync(), nullptr);
  EXPECT_EQ(Contacts(), "a=Ann b=Bob c=Cid d=Dan ");  // what somebody still works on is not deleted
  const std::string there = server_.Get(Path("a.vcf"));
  for (const char* line : {"TEL:1", "TEL:2", "EMAIL:ann@x", "mine", "theirs", "TITLE:Chef"}) {
    EXPECT_THAT(there, HasSubstr(line));
  }
  for (const char* line : {"TEL:0", "Cook"}) EXPECT_THAT(there, Not(HasSubstr(line)));  // deleted and changed here
  EXPECT_THAT(server_.Get(Path("b.vcf")), HasSubstr("TEL:3"));
  EXPECT_THAT(server_.Get(Path("c.vcf")), HasSubstr("NOTE:new"));
  for (const char* line : {"\r\nORG:Inn\r\n", "\r\nNOTE:at 9:00\r\n", "TEL:1", "TEL:2"}) {
    EXPECT_THAT(ReadHere(CidOf("d")).Raw, HasSubstr(line));
  }
  EXPECT_THAT(ReadHere(CidOf("d")).Raw, Not(HasSubstr("ORG:Inn;")));
  for (const char* uid : {"a", "b", "c", "d"}) EXPECT_EQ(ReadHere(CidOf(uid)).Status, 0) << uid;
}

TEST_F(ContactSyncTest, AnOpenEditorDoesNotUndoWhatOthersChanged) {
  PutThere("a", "FN:Ann\r\nN:;Ann;;;\r\nTEL:0\r\nTEL:1\r\nTITLE:Cook");
  ASSERT_EQ(Sync(), nullptr);
  const auto card = std::make_shared<entity::VCard>(ReadHere(CidOf("a")));
  // The state in which the editor was opened. It has to be kept, since the stored card changes
  // while the editor is open.
  const std::string original = card->Raw;
  PutThere("a", "FN:Ann\r\nN:;Ann;;;\r\nTEL:0\r\nTEL:1\r\nTEL:2\r\nTITLE:Cook");
  ASSERT_EQ(Sync(), nullptr);
  card->Raw = MakeCard("a", "FN:Ann\r\nN:;Ann;;;\r\nTEL:1\r\nTITLE:Chef");
  card->Status = entity::kCardToBeUploaded;
  const auto saved = client_.Expect<std::function<void(int64_t)>>();
  // With the original, the difference can be taken from what the user saw. TEL:0 was removed by
  // him, while the missing TEL:2 only means that he never saw it. Without it, the removal and the
  // ignorance would look alike.
  SyncContact::Modify(card, saved, original);
  saved.Wait();
  ASSERT_EQ(Sync(), nullptr);
  const std::string there = server_.Get(Path("a.vcf"));
  for (const char* line : {"TEL:1", "TEL:2", "TITLE:Chef"}) EXPECT_THAT(there, HasSubstr(line));
  for (const char* line : {"TEL:0", "Cook"}) EXPECT_THAT(there, Not(HasSubstr(line)));
}

// Whatever a server says instead of an answer, the address book stays.
TEST_F(ContactSyncTest, NoCardGoesWithoutTheServersWord) {
  const int64_t cid = SaveContact("Ann", {"ann@x"}, account_);
  // Both texts are captured by reference, so changing them between runs changes what the server
  // says.
  std::string listing, cards = "<multistatus xmlns='DAV:'/>";
  // Tells the requests apart by their bodies: the contents of cards, the ctag of the book, and
  // anything else, which gets the listing.
  test::HttpServer odd([&](const test::HttpRequest& request) {
    if (request.body.contains("addressbook-multiget")) return test::HttpAnswer{207, cards};
    if (request.body.contains("getctag")) {
      return test::HttpAnswer{207,
                              "<multistatus xmlns='DAV:'><response><href>/b/</href><propstat><prop><getctag>2</getctag>"
                              "</prop><status>HTTP/1.1 200 OK</status></propstat></response></multistatus>"};
    }
    return test::HttpAnswer{207, listing};
  });
  SetServer("127.0.0.1:" + std::to_string(odd.port()), "/b/", "1");
  // An empty answer, a page of HTML, XML that breaks off, a list without entries and a list of
  // another path. Each must fail as a synchronisation, and none may be read as an empty address
  // book.
  for (const char* body :
       {"", "<html>Sign in</html>", "<multistatus xmlns='DAV:'><response>", "<multistatus xmlns='DAV:'/>",
        // The address book has moved.
        "<multistatus xmlns='DAV:'><response><href>/new/b/a%40x.vcf</href><propstat><prop>"
        "<getetag>e</getetag></prop></propstat></response></multistatus>"}) {
    listing = body;
    EXPECT_NE(Sync(), nullptr) << body;
    EXPECT_EQ(ReadHere(cid).CID, cid);
  }
  // It lists the card under another host, but does not give it.
  client_.OnDb([&] {
    entity::VCard card;
    Storage()->vcard_provider()->GetVCard(cid, &card);
    card.Href = "a@x.vcf";
    return Storage()->vcard_provider()->Save(&card);
  });
  // The card is listed with an error of its own. That is no statement that it is gone, so it
  // stays, and the run as a whole succeeds.
  listing =
      "<multistatus xmlns='DAV:'><response><href>/b/a%40x.vcf</href><status>HTTP/1.1 500 Oops</status></response>"
      "</multistatus>";
  EXPECT_EQ(Sync(), nullptr);
  EXPECT_EQ(ReadHere(cid).CID, cid);
  listing =
      "<multistatus xmlns='DAV:'><response><href>https://other/b/a%40x.vcf</href><propstat><prop><getetag>e</getetag>"
      "</prop><status>HTTP/1.1 200 OK</status></propstat></response></multistatus>";
  EXPECT_EQ(Sync(), nullptr);
  EXPECT_EQ(ReadHere(cid).CID, cid);
  EXPECT_EQ(cache::GetAccountConfig(account_)->ContactConfig->ctag, "1");  // so it is asked again
  // Only now does the server say of this very card that it is not found, and only now does it go
  // here.
  cards =
      "<multistatus xmlns='DAV:'><response><href>/b/a%40x.vcf</href><status>HTTP/1.1 404 Not Found</status></response>"
      "</multistatus>";
  EXPECT_EQ(Sync(), nullptr);
  EXPECT_EQ(ReadHere(cid).CID, 0);
}

// The server has taken the card, and its answer was lost. The user deletes it before the next synchronisation, or while
// that has just found the card there.
// Each of two computers has made one while it had no line.
TEST_F(ContactSyncTest, TwoNewGroupsOfOneNameAreOneAndKnownOnesStayApart) {
  for (const char* uid : {"a", "b"}) PutThere(uid, "FN:" + std::string(uid) + "\r\nN:;;;;");
  ASSERT_EQ(Sync(), nullptr);
  StoredContacts stored;
  ASSERT_TRUE(client_.OnDb([&] { return CreateGroupCard("Friends", {"a"}, &stored); }));
  // The group has not been uploaded yet, so it may be joined with one of the same name that
  // appears on the server.
  const int64_t friends = stored.groups.at(0)->cid;
  const std::string group = "FN:Friends\r\nN:Friends;;;;\r\nX-QX-ADDRESSBOOK-KIND:group\r\nX-QX-ADDRESSBOOK-MEMBER:b";
  PutThere("g", group);
  ASSERT_EQ(Sync(), nullptr);
  // The cards a and b and one group: ours has gone into g instead of being uploaded beside it.
  EXPECT_EQ(server_.List(Path()).size(), 3u);
  EXPECT_THAT(server_.Get(Path("g.vcf")), AllOf(HasSubstr("MEMBER:a\r\n"), HasSubstr("MEMBER:b\r\n")));
  EXPECT_EQ(cache_->GetGroup(friends)->members, (std::set<std::string>{"a", "b"}));

  // Both sides already know the first Friends, so another group with the same name is one of its
  // own: four files there and two groups here.
  PutThere("h", group);
  ASSERT_EQ(Sync(), nullptr);
  EXPECT_EQ(server_.List(Path()).size(), 4u);
  EXPECT_EQ(cache_->GetAllGroups().size(), 2u);
}

TEST_F(ContactSyncTest, ACardWhoseUploadBrokeOffIsDeletedThereToo) {
  ASSERT_EQ(Sync(), nullptr);
  for (const bool found : {false, true}) {
    const int64_t cid = SaveHere(0, "u", "FN:Ann");
    // Puts the same card on the server behind the client's back, which is the state after an
    // upload whose answer never came.
    PutThere("u", "FN:Ann");
    DeleteHere(cid);
    // The second round also hands the card to the storage as a running synchronisation would that
    // has just found it, after the user has deleted it. This must not bring it back.
    if (found) {
      std::string etag;
      for (const std::string& header : server_.Ask("GET", Path("u.vcf")).headers) {
        // Six is the length of "ETag: ", so only the value remains.
        if (header.starts_with("ETag: ")) etag = header.substr(6);
      }
      const auto taken = client_.Expect<std::function<void(const StoredContacts&, const shared::ErrorPtr&)>>();
      ContactSyncVCardDefaultStorage({.account_id = account_})
          .UpdateVCards({{.CID = cid,
                          .AccountId = account_,
                          .Type = kPersonal,
                          .Etag = etag,
                          .Href = "u.vcf",
                          .Raw = MakeCard("u", "FN:Ann")}},
                        taken);
      EXPECT_EQ(std::get<1>(taken.Wait()), nullptr);
    }
    ASSERT_EQ(Sync(), nullptr);
    EXPECT_EQ(Contacts(), "");
    EXPECT_EQ(server_.Get(Path("u.vcf")), "");
  }
}

// The server has taken what was sent, and the client has not heard of it. What the user does next holds.
TEST_F(ContactSyncTest, ALostAnswerUndoesNothing) {
  std::atomic<bool> broken = false;
  const test::HttpServer between([&](const test::HttpRequest& request) {
    test::HttpAnswer answer = PassOn(request);
    // The request has already been passed on when the answer is replaced by silence, so the server
    // holds the card and the client does not know it.
    if (broken && request.method == "PUT") answer.talk = [](test::Peer&) {};
    return answer;
  });
  SetServer("127.0.0.1:" + std::to_string(between.port()));
  ASSERT_EQ(Sync(), nullptr);
  const std::string name = "FN:Ann\r\nN:;Ann;;;\r\nNOTE:";
  const int64_t cid = SaveHere(0, "a", name + "first");
  for (const char* note : {"second", "third"}) {  // one is new there, the other changed
    broken = true;
    // The result is not checked, as this run may well fail. What counts is the server's state and
    // the run after it.
    Sync();
    broken = false;
    EXPECT_NE(server_.Get(Path("a.vcf")), "");
    // The text on the server now differs from the last one the client knows of. It is the user's
    // own earlier text, so the new note must replace it and not be joined with it as in a
    // conflict.
    SaveHere(cid, "a", name + note);
    ASSERT_EQ(Sync(), nullptr);
    EXPECT_THAT(server_.Get(Path("a.vcf")), HasSubstr(std::string("NOTE:") + note + "\r\n"));
    // Leaves a change waiting, so that the next round loses the answer to a change of a known
    // card. After the last round it is what must go up without a call of Sync.
    SaveHere(cid, "a", name + "between");
  }
  // And without a word of the user's.
  EXPECT_TRUE(test::RunUntil([&] { return server_.Get(Path("a.vcf")).contains("NOTE:between"); }));
}

// Whatever happens while a synchronisation runs, the next ones make both sides alike.
TEST_F(ContactSyncTest, BothSidesAgreeInTheEnd) {
  ASSERT_EQ(Sync(), nullptr);
  std::atomic<bool> ending = false;
  // The other device: it writes and deletes among only 20 UIDs, t0 to t19, so that the same cards
  // are hit again and again. The answers are not looked at, since deleting a card that is not
  // there is part of the game. The seeds are fixed, but the interleaving of the threads is not.
  std::thread other([&] {
    std::minstd_rand random(1);
    for (int i = 0; i < 300 && !ending; ++i) {
      const std::string uid = "t" + std::to_string(random() % 20);
      if (random() % 3 == 0) {
        server_.Ask("DELETE", Path(uid + ".vcf"));
      } else {
        server_.Ask("PUT", Path(uid + ".vcf"), MakeCard(uid, "FN:" + uid + "\r\nN:;;;;\r\nTEL:" + std::to_string(i)));
      }
    }
  });
  std::minstd_rand random(2);
  for (int i = 0; i < 80; ++i) {
    const auto done = client_.Expect<DoneCallback>();
    SyncContactService::SyncAccount(account_, done);
    // Taken while the synchronisation runs, so a chosen contact may have changed or gone by the
    // time it is edited or deleted.
    const ContactInfos contacts = cache_->GetContactsOfAccount(account_);
    const std::string uid = "o" + std::to_string(i), lines = "\r\nN:;;;;\r\nNOTE:" + std::to_string(i);
    // A third of the steps adds a card; the rest is split evenly between deleting and editing one
    // of those known here, among them cards of the other device.
    if (contacts.empty() || random() % 3 == 0) {
      SaveHere(0, uid, "FN:" + uid + lines);
    } else {
      const ContactInfoPtr& some = contacts[random() % contacts.size()];
      random() % 2 ? DeleteHere(some->contact.CID)
                   : void(SaveHere(some->contact.CID, some->contact.Uid, "FN:" + some->contact.Name + lines));
    }
    // Only every third run or so is waited for. Otherwise the next request comes while the last is
    // still at work.
    if (random() % 3 == 0) done.Wait();
  }
  ending = true;
  other.join();
  // Now nobody changes anything any more, and three quiet runs must be enough to settle whatever
  // was left over.
  for (int i = 0; i < 3; ++i) ASSERT_EQ(Sync(), nullptr);
  std::map<std::string, std::string> there, here;
  for (const std::string& path : server_.List(Path())) there[path.substr(Path().size())] = server_.Get(path);
  std::vector<entity::VCard> cards;
  client_.OnDb(
      [&] { return Storage()->vcard_provider()->GetVCardsOfAccount(account_, false, std::nullopt, true, &cards); });
  // The order of the lines carries no meaning here, so both cards are compared sorted.
  const auto sort_lines = [](const std::string& card) {
    std::vector<std::string> lines = vcard::SplitLines(card);
    std::ranges::sort(lines);
    return lines;
  };
  for (const entity::VCard& card : cards) {
    EXPECT_EQ(card.Status, 0) << card.Href;
    // A card that the server lacks gets an empty entry in the map here, so this comparison fails
    // for it.
    EXPECT_EQ(sort_lines(card.Raw), sort_lines(there[card.Href]));
    here[card.Href] = card.Raw;
  }
  // Two empty sides would agree as well; this makes sure that something was compared.
  EXPECT_GT(here.size(), 10u);
  EXPECT_EQ(here.size(), there.size());
  EXPECT_EQ(cache_->GetContactsOfAccount(account_).size(), there.size());
}

TEST_F(ContactSyncTest, TheTokenOfTheMailsOpensTheContacts) {
  std::string authorization;
  test::HttpServer server([&](const test::HttpRequest& request) {
    authorization = request.Header("authorization");
    return test::HttpAnswer{401};
  });
  SetServer("127.0.0.1:" + std::to_string(server.port()));
  cache::ChangeAccount(account_, [](entity::AccountInfo* info) {
    auto imap = std::make_shared<entity::IMAPServerConfig>(*info->config.IMAPServerConfig);
    // Makes the account log in with a token instead of a password.
    imap->verifyMethod = 1;
    info->config.IMAPServerConfig = imap;
  });
  EXPECT_EQ(Sync()->category, shared::Error::kLogic);  // there is none
  mail::GetSessionServices().get_access_token = [](const auto&...) {
    // A token that cannot be fetched for want of a connection must count as a fault of the net,
    // unlike the case above, where no token exists.
    return mail::SessionServices::Token::Unreachable;
  };
  EXPECT_EQ(Sync()->category, shared::Error::kNet);  // no reason to ask for a login
  mail::GetSessionServices().get_access_token = [](const auto&, const auto&, auto*, std::string* token) {
    *token = "t0ken";
    return mail::SessionServices::Token::Ok;
  };
  // The server refuses everything, so the token was sent and the code of its answer has reached
  // the caller.
  EXPECT_EQ(Sync()->code, 401u);
  EXPECT_EQ(authorization, "Bearer t0ken");
  // The services are shared by the whole process, so the replaced function must not stay behind
  // for other tests.
  mail::GetSessionServices().get_access_token = nullptr;
}

TEST_F(ContactSyncTest, ALargeBookComesInPages) {
  constexpr int kCards = 1200;
  std::vector<std::pair<std::string, std::string>> cards;
  for (int i = 0; i < kCards; ++i) {
    const std::string uid = "u" + std::to_string(i);
    cards.emplace_back(uid + ".vcf",
                       MakeCard(uid, "FN:Name " + uid + "\r\nN:Name;" + uid + ";;;\r\nEMAIL:" + uid + "@x"));
  }
  // Puts the cards there in one go, without a PUT for each.
  server_.Fill(Path(), cards);
  EXPECT_EQ(Sync(), nullptr);
  EXPECT_EQ(cache_->GetContactsOfAccount(account_).size(), size_t{kCards});
  // 1200 cards in pages of 50 make 24 REPORTs, and one more comes on top of the pages: 25. A
  // single card is never fetched with GET.
  EXPECT_EQ(CountRequests("REPORT"), size_t{1 + kCards / 50});
  EXPECT_EQ(CountRequests("GET"), 0u);
}

}  // namespace
}  // namespace qx
