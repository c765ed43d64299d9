/*
 * Turns the cards of a company's address book into a tree of departments with the people in them,
 * and puts it into the contacts cache. LoadEnterpriseBook reads the stored tree on QX_FILE and
 * falls back to RebuildEnterpriseBook when that fails. The rebuild reads the cards on QX_DB, then
 * makes and writes the book on QX_FILE. Both ways end in ShowBook, which fills the cache before it
 * tells the observers.
 */
#include "engine/contacts/enterprise_book.h"

#include <algorithm>
#include <map>
#include <string>
#include <vector>

#include "entity/vcard.h"
#include "entity/vcard_lines.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/drq_contacts_cache.h"
#include "model/lookup/contact_order.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "shared/thread_manager.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/contacts/drq_address_book.h"
#include "storage/contacts/vcard_sync_provider.h"

namespace qx {
namespace {

using Cards = std::vector<entity::VCard>;

constexpr int32_t kRoot = 1;  // the company itself

// Receives what ReadDRQAddressBook finds in the file and is also what MakeBook returns, so
// ShowBook treats both alike. The header and the lite cards are not kept.
struct Book final : storage::DRQAddressBookVistor {
  void OnHeader(int, int, int, int64_t) override {}
  void OnCard(const storage::DRQCard& card) override { cards.push_back(card); }
  void OnLiteCard(const storage::DRQCard&) override {}
  void OnOrganisation(const storage::DRQOrganisation& read) override { organisation = read; }

  storage::DRQOrganisation organisation;
  std::vector<storage::DRQCard> cards;
};

// The department, the units within it, and so on.
std::vector<std::string> GetUnits(const entity::ContactOrganization& organization) {
  constexpr size_t kMostLevels = 30;  // each is a row within a row
  std::vector<std::string> units = {organization.unit};
  const std::string& further = organization.further;  // as it stands in the card
  // Text before the first ';' would be added to the first unit, so `further` has to begin with
  // one. An escaped character is copied along with its backslash and does not split: "Sales" with
  // ";North\;East;Team 2" gives "Sales", "North;East" and "Team 2".
  for (size_t i = 0; i < further.size(); ++i) {
    if (further[i] == ';') {
      units.emplace_back();
      continue;
    }
    units.back() += further[i];
    if (further[i] == '\\' && i + 1 < further.size()) units.back() += further[++i];
  }
  // Starts at 1, since the first unit did not come from the raw text. Unescaping before the split
  // would turn an escaped semicolon into a separator.
  for (size_t i = 1; i < units.size(); ++i) units[i] = vcard::Unescape(units[i]);
  std::erase(units, "");
  // Levels beyond the limit are cut off, and the person then belongs to the deepest one left.
  // Empty levels are gone by now and do not count.
  units.resize(std::min(units.size(), kMostLevels));
  return units;
}

Book MakeBook(const Cards& rows) {
  Book book;
  std::map<std::string, int> companies;
  std::map<std::string, storage::DRQDepartment> departments;
  for (const entity::VCard& row : rows) {
    entity::ContactDetail card(entity::kEnterpriseContact);
    if (!vcard::ReadLines(row.Raw, &card)) continue;
    if (!card.org.organization.empty()) ++companies[card.org.organization];
    // The id is the whole path, joined by line breaks, such as "1\nSales\nNorth". Two units called
    // North under different parents thus stay apart. Someone without a unit keeps the id "1" and
    // belongs to the company itself.
    std::string id = std::to_string(kRoot);
    for (const std::string& unit : GetUnits(card.org)) {
      const std::string parent = id;
      id += '\n' + unit;
      // Every level on the way gets an entry, so a parent id is either the root or a department in
      // the map. One that is there already is left as it is.
      departments.try_emplace(id, storage::DRQDepartment{id, parent, unit});
    }
    // A person with two addresses appears twice, and one without an address not at all, though the
    // departments on that card still count.
    for (const entity::ContactDetailItem& email : card.emails) book.cards.push_back({email.value, id});
  }
  book.organisation.id = kRoot;
  // The name on most cards wins. With a tie it is the first in the order of the map, and with no
  // names at all the company's name stays empty.
  const auto company = std::ranges::max_element(companies, {}, &std::pair<const std::string, int>::second);
  if (company != companies.end()) book.organisation.name = company->first;
  for (auto& [id, department] : departments) book.organisation.departments.push_back(std::move(department));
  // The order is by name across all levels, as the tree itself lies in the parent ids. Equal names
  // keep the order of their ids.
  std::ranges::stable_sort(book.organisation.departments,
                           [](const auto& a, const auto& b) { return CompareNames(a.name, b.name); });
  return book;
}

std::string GetFile(const entity::AccountMeta& account) {
  return account.data_path + "/departments.txt";
}

void ShowBook(int64_t account, const Book& book) {
  // Asked for again here, since the account may have gone while the tasks ran.
  cache::DRQContactsCache* const cache = cache::GetDRQContactsCache(account);
  if (!cache) return;
  cache->SetAddressBook(book.organisation, book.cards);
  notify::ContactsNotification::GetList()->Notify(&notify::ContactsNotification::Observer::OnContactsChanged);
}

}  // namespace

void LoadEnterpriseBook(int64_t account) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  const cache::DRQContactsCache* const cache = cache::GetDRQContactsCache(account);
  if (!meta || !cache || cache->IsLoaded()) return;
  const auto read = [file = GetFile(*meta)] {
    Book book;
    const bool ok = storage::ReadDRQAddressBook(file, &book);
    return std::pair(ok, std::move(book));
  };
  shared::PostTaskForResult(shared::QX_FILE, read, [account](const std::pair<bool, Book>& result) {
    result.first ? ShowBook(account, result.second) : RebuildEnterpriseBook(account);
  });
}

void RebuildEnterpriseBook(int64_t account) {
  const auto read = [account] {
    Cards cards;
    storage::VCardSyncProvider* const provider = storage::ContactsStorage::GetInstance()->vcard_provider();
    const bool ok = provider && provider->GetVCardsOfAccount(account, true, std::nullopt, true, &cards);
    return std::pair(ok, std::move(cards));
  };
  shared::PostTaskForResult(shared::QX_DB, read, [account](std::pair<bool, Cards> result) {
    const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
    // When the cards could not be read, the file and the cache stay as they were.
    if (!result.first || !meta) return;
    const auto make = [cards = std::move(result.second), file = GetFile(*meta)] {
      Book book = MakeBook(cards);
      if (!storage::WriteDRQAddressBook(file, platform::NowSeconds(), book.cards, {}, book.organisation)) {
        LOG(WARNING) << "The departments of a company were not stored.";
        // Without the file the next LoadEnterpriseBook makes the book anew. The one just made is
        // shown all the same.
        platform::DeletePath(file, false);  // an old one would be taken for them
      }
      return book;
    };
    shared::PostTaskForResult(shared::QX_FILE, make, [account](const Book& book) { ShowBook(account, book); });
  });
}

}  // namespace qx
