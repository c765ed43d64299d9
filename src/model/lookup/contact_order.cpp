/*
 * Holds the two orders of names, finds contacts that are there twice, and moves contacts to the
 * cloud account. CompareNames compares two spelled names directly, while the order of contacts
 * builds a byte key for each name and compares the keys. A move goes through the database first,
 * then the cached contacts, and last the views are read again. All readings of the views go
 * through one loader, whose two flags fold calls that overlap into a single repetition.
 */
#include "model/lookup/contact_order.h"

#include <algorithm>
#include <tuple>

#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "model/lookup/contact_factory.h"
#include "model/notify/notification_center.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/base/weak.h"
#include "shared/pinyin.h"
#include "shared/text.h"
#include "shared/thread_manager.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/contacts/vcard_sync_provider.h"

namespace qx {
namespace {

constexpr int64_t kCloudAccount = -1;

// The order of the values is the order of sorting: SortedName writes them into its key and
// CompareNames ranks by them.
enum ByteClass { kForeign, kLetter, kDigit, kSymbol };

ByteClass ClassifyByte(unsigned char byte) {
  if (byte < 0x20 || byte >= 0x7F) return kForeign;
  // Setting bit 0x20 turns a capital into its small letter: 'A' 0x41 becomes 0x61. The bytes of a
  // UTF-8 character beyond ASCII are all 0x80 or more and have been sorted out above.
  if ((byte | 0x20) >= 'a' && (byte | 0x20) <= 'z') return kLetter;
  return byte >= '0' && byte <= '9' ? kDigit : kSymbol;
}

// Other scripts come first, and each of their pieces by its sound; then Latin letters, digits and signs.
class SortedName {
 public:
  // The key has a class byte before each ASCII character and before each run of other bytes: "a1"
  // becomes 2, 'a', 3, '1'. A run ends with a zero, which is below every class byte, so a run that
  // ends sorts before one that goes on. Letters keep their case, so "B" comes before "a".
  explicit SortedName(const std::string& name) {
    for (size_t i = 0; i < name.size();) {
      size_t end = i;
      while (end < name.size() && ClassifyByte(name[end]) == kForeign) ++end;
      key_ += static_cast<char>(ClassifyByte(name[i]) + 1);  // above the end of a piece
      if (end == i) {
        key_ += name[i++];
        continue;
      }
      key_ += shared::PinyinTranslator::GetInstance()->GetSortKey(std::string_view(name).substr(i, end - i)) + '\0';
      i = end;
    }
  }
  std::strong_ordering operator<=>(const SortedName& other) const = default;

 private:
  std::string key_;
};

struct SortedMatch {
  explicit SortedMatch(const MatchContactResult& match) : name(match.Name), email(&match.Email) {}
  bool operator<(const SortedMatch& other) const {
    const auto order = name <=> other.name;
    return order != 0 ? order < 0 : *email < *other.email;
  }
  SortedName name;
  const std::string* email;
};

// False: none of them had any, or nothing could be written.
bool DetachPersonalContacts(std::set<int64_t> accounts) {
  storage::ContactsStorage* const storage = storage::ContactsStorage::GetInstance();
  if (!storage->vcard_provider()) return false;
  std::erase_if(accounts, [&](int64_t account) {
    std::vector<entity::VCard> cards;
    storage->vcard_provider()->GetVCardsOfAccount(account, false, std::nullopt, false, &cards);
    return std::ranges::find(cards, entity::kPersonalContact, &entity::VCard::Type) == cards.end();
  });
  // When no account is left, a successful call still gives false, and the caller leaves the cache
  // alone.
  if (storage->DetachAccounts(accounts)) return !accounts.empty();
  LOG(ERROR) << "Convert contacts to cloud failed.";
  return false;
}

void DetachCachedContacts(const std::set<int64_t>& accounts) {
  cache::ContactsCache* const cache = cache::GetContactsCache();
  for (const ContactInfoPtr& cached : cache->GetLocalContactViews()) {
    if (!accounts.contains(cached->contact.AccountId)) continue;
    // The change is made in a copy, so whoever holds the cached record does not see it change
    // under him.
    auto moved = std::make_shared<ContactInfo>(*cached);
    moved->contact.AccountId = kCloudAccount;
    cache->SetContact(moved);
  }
}

class ContactViewsLoader {
 public:
  void Reload() {
    // The first call finds reading_ false and starts; one that comes during the reading only sets
    // again_, and ten of them still lead to one more reading.
    again_ = std::exchange(reading_, true);
    if (again_) return;
    ContactFactory::GetAllContactViews(cache::GetActiveAccountIds(true),
                                       weak_.Bind([this](ContactFactory::Views views) { DidRead(std::move(views)); }));
  }

 private:
  void DidRead(ContactFactory::Views views) {
    cache::GetContactsCache()->ReplaceContactViews(std::move(views));
    // This has to be cleared before Reload, which would otherwise take the reading for unfinished
    // and start none.
    reading_ = false;
    if (again_) Reload();
  }

  bool reading_ = false, again_ = false;
  platform::WeakBinder weak_;
};

}  // namespace

std::string GetNamePinyin(const std::string& name) {
  std::string full, initials, index_letter;
  return shared::PinyinTranslator::GetInstance()->Translate(name, &full, &initials, &index_letter) ? full : name;
}

bool NameBeginsWith(const std::string& name, const std::string& text) {
  const std::string typed = platform::ToLowerAscii(text);
  const shared::NameSpelling spelling = shared::SpellName(name);
  return std::ranges::any_of(std::initializer_list<std::string>{name, spelling.full, spelling.initials},
                             [&](const std::string& one) { return platform::ToLowerAscii(one).starts_with(typed); });
}

bool CompareNames(const std::string& a, const std::string& b) {
  const auto spell = [](const std::string& name) {
    const bool plain = std::ranges::all_of(name, [](char c) { return ClassifyByte(c) != kForeign; });
    return plain ? name : GetNamePinyin(name);
  };
  const std::string first = spell(a), second = spell(b);
  const auto [x, y] = std::ranges::mismatch(first, second);
  // One name begins with the other, or they are equal: the shorter comes first, and an empty one
  // before all.
  if (x == first.end() || y == second.end()) return first.size() < second.size();
  // Class first, then the letter without its case, then the byte itself: "adam" comes before
  // "Bob", and "A" before "a". A byte that is still outside ASCII counts as a letter and, being
  // above 'z', follows the Latin ones.
  const auto rank = [](unsigned char byte) {
    const ByteClass kind = ClassifyByte(byte);
    return std::tuple(kind == kForeign ? kLetter : kind, kind == kLetter ? byte | 0x20 : byte, byte);
  };
  return rank(*x) < rank(*y);
}

bool CompareNamesPinyinLast(const std::string& a, const std::string& b) {
  return SortedName(a) < SortedName(b);
}

NameKind GetNameKind(std::string_view name, std::string_view address) {
  if (name == address) return NameKind::kBare;
  const size_t at = address.find('@');
  // No name at all says no more than the address, and must not push a real one aside.
  if (name.empty() && at != address.npos) return NameKind::kBare;
  return name == address.substr(0, at == address.npos ? 0 : at) ? NameKind::kUserNamed : NameKind::kNamed;
}

void ContactOrder::SortByName(std::vector<MatchContactResult>* matches) {
  // The keys are made once for each match, not at each comparison. They point to the addresses
  // inside the matches, so indices are sorted and the matches move only afterwards.
  const std::vector<SortedMatch> keys(matches->begin(), matches->end());
  std::vector<size_t> order(keys.size());
  for (size_t i = 0; i < order.size(); ++i) order[i] = i;
  std::stable_sort(order.begin(), order.end(), [&](size_t a, size_t b) { return keys[a] < keys[b]; });
  std::vector<MatchContactResult> sorted;
  sorted.reserve(order.size());
  for (const size_t index : order) sorted.push_back(std::move((*matches)[index]));
  *matches = std::move(sorted);
}

GroupInfos GetSortedGroups() {
  GroupInfos groups = cache::GetContactsCache()->GetAllGroups();
  std::ranges::stable_sort(groups, [](const auto& a, const auto& b) { return CompareNames(a->name, b->name); });
  return groups;
}

std::vector<std::vector<int64_t>> FindDuplicateContacts(const ContactInfos& contacts) {
  std::map<std::tuple<int64_t, std::string_view, std::set<std::string>>, std::vector<int64_t>> people;
  for (const ContactInfoPtr& info : contacts) {
    const std::string_view name = shared::TrimAscii(info->contact.Name);
    // As a set in lower case, neither the order of the addresses nor a repeated one makes a
    // difference: "A@x, b@x" equals "b@x, a@x, a@x".
    std::set<std::string> emails;
    for (const std::string& email : info->emails) {
      if (!email.empty()) emails.insert(platform::ToLowerAscii(email));
    }
    // Contacts without a name or an address are left out, since an empty field would agree with
    // any other empty one.
    if (info->contact.ContactType != entity::kPersonalContact || name.empty() || emails.empty()) continue;
    people[{info->contact.AccountId, name, std::move(emails)}].push_back(info->contact.CID);
  }
  std::vector<std::vector<int64_t>> duplicates;
  for (auto& [person, ids] : people) {
    std::ranges::sort(ids);
    if (ids.size() > 1) duplicates.push_back(std::move(ids));
  }
  return duplicates;
}

void MoveContactsToCloud() {
  if (!cache::GetAppCloudCache()->HasAnyBinding()) return;
  std::set<int64_t> accounts;
  for (const int64_t account : cache::GetAccountIds()) {
    if (!cache::HasContactServer(account)) accounts.insert(account);
  }
  shared::PostTaskForResult(
      shared::QX_DB, [accounts] { return DetachPersonalContacts(accounts); },
      [accounts](bool moved) {
        // The cache follows only when the database has moved something, or it would show contacts
        // under an account where they are not stored.
        if (!moved) return;
        DetachCachedContacts(accounts);
        ReloadContactViews();
      });
}

void ReloadContactViews() {
  platform::Lazy<ContactViewsLoader>::Get()->Reload();
}

}  // namespace qx
