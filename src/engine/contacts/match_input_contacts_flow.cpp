/*
 * Searches the stored addresses for typed text and answers with two lists of proposals. The
 * scheduler makes a new flow for each request; Match keeps the callback and posts Propose to
 * QX_DB, which reads recent contacts, address books and, if wanted, collected addresses, and lets
 * MergeMatches join them. Replacing a flow expires its token, so an overtaken search stops at its
 * next check and its answer is dropped.
 */
#include "engine/contacts/match_input_contacts_flow.h"

#include <algorithm>
#include <iterator>
#include <unordered_set>

#include "model/cache/accounts.h"
#include "platform/base/ascii.h"
#include "shared/pinyin.h"
#include "shared/thread_manager.h"
#include "storage/contacts/contact_address_provider.h"
#include "storage/contacts/contact_ex_provider.h"
#include "storage/contacts/contact_view_provider.h"
#include "storage/contacts/contacts_storage.h"

namespace qx {
namespace {

using Accounts = std::set<int64_t>;

// Stored pinyin has no blanks. So who types "li na" also gets what "lina" finds, as far as its syllables end there.
template <class Match>
std::vector<Match> ReadWithSyllables(const std::string& text, auto read, auto get_name) {
  std::vector<Match> matches, joined;
  read(text, &matches);
  std::string letters = text;
  // Nothing was erased, so a second query would find the same again.
  if (std::erase(letters, ' ') == 0) return matches;
  read(letters, &joined);
  // The joined text finds too much, so the name's syllables are compared with the blanks as typed.
  // "xi an" also reads the rows for "xian": a name spelled xi-an is kept, one with the single
  // syllable xian is not.
  std::ranges::copy_if(joined, std::back_inserter(matches), [&](const Match& match) {
    return shared::PinyinTranslator::GetInstance()->BeginsWithSyllables(get_name(match), text);
  });
  return matches;
}

ContactMatches ReadCollected(storage::ContactAddressProvider* provider, const std::string& text,
                             const Accounts& accounts) {
  if (!provider) return {};
  ContactMatches matches = ReadWithSyllables<MatchContactResult>(
      text, [&](const std::string& typed, ContactMatches* found) { provider->MatchContacts(typed, found); },
      [](const MatchContactResult& match) { return match.Name; });
  // MatchContacts is not told the accounts, so their rows are sorted out afterwards.
  std::erase_if(matches, [&](const MatchContactResult& match) { return !accounts.contains(match.AccountId); });
  return matches;
}

void ReadAddressBooks(const storage::ContactsStorage& storage, const std::string& text, const Accounts& accounts,
                      MatchCandidates* found) {
  storage::ContactViewProvider* const views = storage.contact_view_provider();
  if (!views) return;
  // Personal contacts go to one list, and contacts of any other kind to the second.
  const auto book = [found](entity::ContactKind type) {
    return type == entity::kPersonalContact ? &found->personal : &found->others;
  };

  const auto names = ReadWithSyllables<entity::ContactExData>(
      text,
      [&](const std::string& typed, auto* matches) {
        storage.contact_ex_provider()->MatchContacts(typed, false, 0, matches);
      },
      [](const entity::ContactExData& name) { return name.Data[1]; });
  // Contacts that were found by name. The search by address below skips them, as all their
  // addresses have been proposed already: when "ann" matches both Ann's name and her address, she
  // does not come twice.
  std::unordered_set<int64_t> named;
  for (const entity::ContactExData& name : names) {
    if (!accounts.contains(name.AccountId)) continue;
    named.insert(name.CID);
    for (const std::string& email : views->GetEmails(name.CID)) {
      // The values are given by position and must follow the order in which MatchContactResult
      // declares its fields. Data[1] is the name, as in the reading above.
      book(name.ContactType)->by_name.push_back({0, name.AccountId, name.Data[1], name.Data[2], name.Data[3], email});
    }
  }

  std::vector<entity::ContactView> rows;
  views->MatchEmail(text, &rows);
  for (const entity::ContactView& row : rows) {
    if (!accounts.contains(row.AccountId) || named.contains(row.CID)) continue;
    book(row.ContactType)->by_address.push_back({.AccountId = row.AccountId, .Name = row.Name, .Email = row.email});
  }
}

// Who types fast has replaced the flow before its turn comes: then the next key is not kept waiting.
Proposals Propose(const std::string& text, bool include_local, const Accounts& accounts,
                  const std::weak_ptr<const void>& flow) {
  // The token expires with its flow. The empty result then reaches nobody, because the reply is
  // bound to the same flow.
  if (flow.expired()) return {};
  const storage::ContactsStorage& storage = *storage::ContactsStorage::GetInstance();
  MatchCandidates found;
  found.recent = ReadCollected(storage.recent_contact_provider(), text, accounts);
  ReadAddressBooks(storage, text, accounts, &found);
  // Asked again before this table, which unlike that of the recent contacts is not trimmed and can
  // be long.
  if (include_local && !flow.expired()) found.local = ReadCollected(storage.local_contact_provider(), text, accounts);
  return flow.expired() ? Proposals() : MergeMatches(text, std::move(found));
}

}  // namespace

void MatchInputContactsFlow::Match(const std::string& text, Callback callback) {
  callback_ = std::move(callback);
  // Changes just the ASCII letters; other characters reach the search as typed.
  DoMatch(platform::ToLowerAscii(text));
}

void MatchInputContactsFlow::DoMatch(const std::string& text) {
  shared::PostTaskForResult(
      shared::QX_DB,
      [text, include_local = include_local_, accounts = cache::GetActiveAccountIds(true), flow = weak_.token()] {
        return Propose(text, include_local, accounts, flow);
      },
      weak_.Bind([this](const Proposals& proposals) { DidMatch(proposals); }));
}

void MatchInputContactsFlow::DidMatch(const Proposals& proposals) {
  // Moved into a local variable, because it has to outlive the flow. No member may be used after
  // Complete.
  const Callback callback = std::exchange(callback_, nullptr);
  Complete();  // first: who is answered may ask again, and that destroys this flow
  if (callback) callback(proposals.recent, proposals.others);
}

void MatchInputContactsFlowScheduler::Match(const std::string& text, MatchInputContactsFlow::Callback callback) {
  // The assignment destroys the flow before, and with it the callback that was still waiting.
  flow_ = std::make_unique<MatchInputContactsFlow>();
  flow_->Match(text, std::move(callback));
}

void MatchInputContactsFlowScheduler::MatchEx(const std::string& text, MatchInputContactsFlow::Callback callback) {
  // Kept apart from flow_, so that a search of one kind does not end one of the other.
  flow_ex_ = std::make_unique<MatchInputContactsFlowEx>();
  flow_ex_->Match(text, std::move(callback));
}

}  // namespace qx
