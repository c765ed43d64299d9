/*
 * Gives the tests of contacts a client with one offline account and short ways to store cards and
 * to query the matching of typed text. Cards are written straight into the storage through the
 * client's OnDb, without any synchronisation. Results of matching are turned into plain text, so
 * that tests can compare them with one string.
 */
#pragma once

#include <string>
#include <vector>

#include "engine/contacts/match_input_contacts_flow.h"
#include "engine/frame/flow_manager.h"
#include "storage/contacts/contact_address_provider.h"
#include "storage/contacts/contacts_storage.h"
#include "tests/engine/offline_account.h"

namespace test {

// A client with one account, and ways into its contacts.db.
class ContactTest : public testing::Test {
 protected:
  static constexpr entity::ContactKind kPersonal = entity::kPersonalContact, kEnterprise = entity::kEnterpriseContact,
                                       kGroup = entity::kContactGroup;
  static storage::ContactsStorage* Storage() { return storage::ContactsStorage::GetInstance(); }

  // The lines come without a final line break, since the frame of the card adds it. By default the
  // card belongs to account -1, not to account_. Returns the CID that the storage has set in the
  // card.
  int64_t SaveCard(const std::string& lines, int64_t account = -1, entity::ContactKind type = kPersonal,
                   const std::string& etag = {}) {
    entity::VCard card = {.AccountId = account, .Type = type, .Etag = etag};
    card.Raw = "BEGIN:VCARD\r\nVERSION:3.0\r\n" + lines + "\r\nEND:VCARD\r\n";
    EXPECT_TRUE(client_.OnDb([&] { return Storage()->SaveContact(&card, true); }));
    return card.CID;
  }
  int64_t SaveContact(const std::string& name, const std::vector<std::string>& emails, int64_t account = -1,
                      entity::ContactKind type = kPersonal) {
    // The UIDs run u1, u2 and so on within one test, so a test may name a contact by the order in
    // which it was saved.
    std::string lines = "FN:" + name + "\r\nUID:u" + std::to_string(++last_uid_);
    for (const std::string& email : emails) lines += "\r\nEMAIL:" + email;
    return SaveCard(lines, account, type);
  }

  // "Name <address>, …"
  static std::string ToText(const qx::ContactMatches& matches) {
    std::string text;
    for (const auto& match : matches) text += (text.empty() ? "" : ", ") + match.Name + " <" + match.Email + ">";
    return text;
  }
  static qx::MatchInputContactsFlowScheduler* Scheduler() {
    return qx::FlowManager::GetInstance()->Get<qx::MatchInputContactsFlowScheduler>();
  }
  // "recent | others"
  std::string Match(const std::string& text, bool with_local = true) {
    const auto matched = client_.Expect<qx::MatchInputContactsFlow::Callback>();
    // Both entry points take the same callback; with_local only chooses between Match and MatchEx.
    with_local ? Scheduler()->Match(text, matched) : Scheduler()->MatchEx(text, matched);
    const auto& [recent, others] = matched.Wait();
    return ToText(recent) + " | " + ToText(others);
  }

  // The order of these members matters: the client needs the folder, and the account needs the
  // client. They are destroyed in reverse, so the folder outlives the client that works in it.
  const TemporaryFolder profile_;
  Client client_{profile_.path()};
  const int64_t account_ = AddOfflineAccount(&client_);
  int last_uid_ = 0;
};

}  // namespace test
