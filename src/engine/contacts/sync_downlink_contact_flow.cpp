#include "engine/contacts/sync_downlink_contact_flow.h"

#include <algorithm>

#include "engine/contacts/contact_merger.h"
#include "model/lookup/contact_factory.h"
#include "platform/base/log.h"

namespace qx {
namespace {

constexpr size_t kFetchAtOnce = 50, kSaveAtOnce = 200;

}  // namespace

void SyncDownlinkContactFlow::Start() {
  LOG(INFO) << "Contact downlink start," << ToText(*context_->param);
  if (context_->param->host.empty()) return Finish(nullptr);
  context_->param->path.empty() ? DoFindAddressBook() : DoGetState();
}

void SyncDownlinkContactFlow::Run(ContactSyncRequests::Request request) {
  request_ = std::move(request);
  request_->Start();
}

DoneCallback SyncDownlinkContactFlow::Then(std::function<void()> next) {
  return weak_.Bind([this, next = std::move(next)](const shared::ErrorPtr& error) { error ? Finish(error) : next(); });
}

void SyncDownlinkContactFlow::DoFindAddressBook() {
  was_located_ = true;
  locator_ = std::make_unique<AddressBookLocator>(
      context_->param, Then([this] { context_->SaveConfig(Then([this] { DoGetState(); })); }));
  locator_->Start();
}

void SyncDownlinkContactFlow::DoGetState() {
  Run(context_->requests.GetState([this](const carddav::BookState& state, const shared::ErrorPtr& error) {
    const bool gone = error ? error->code == 404 || error->code == 410 : state.is_other_thing;
    if (gone && !was_located_) {
      LOG(WARNING) << "Contact downlink," << ToText(*context_->param) << ", the address book has moved";
      context_->param->path.clear();
      return DoFindAddressBook();
    }
    if (error) return Finish(error);
    if (gone) return Finish(MakeContactSyncError(0, "There is no address book"));
    if (state.ctag.empty()) return Finish(MakeContactSyncError(4, " Can not find CARDDAV:getctag"));
    new_ctag_ = state.ctag;
    DoListLocalCards();
  }));
}

void SyncDownlinkContactFlow::DoListLocalCards() {
  context_->cards.GetLocalContacts(std::nullopt, weak_.Bind([this](Cards cards, const shared::ErrorPtr& error) {
    if (error) return Finish(error);
    local_ = std::move(cards);
    // Without any card here the tag may be that of a database that was lost.
    // Cards that the server had lost may be there again.
    const bool misses_any = std::ranges::any_of(
        local_, [](const entity::VCard& card) { return card.Etag.empty() && card.Status == entity::kCardInStep; });
    if (new_ctag_ != context_->param->ctag || local_.empty() || misses_any) return DoQueryServerCards();
    const bool has_new = std::ranges::any_of(local_, [](const entity::VCard& card) { return card.Etag.empty(); });
    has_new ? DoMerge() : Finish(nullptr);  // who is new here may be there already
  }));
}

// Nothing is deleted here on the word of a query, and not every server knows it.
void SyncDownlinkContactFlow::DoQueryServerCards() {
  Run(context_->requests.QueryEtags([this](carddav::Cards cards, const shared::ErrorPtr& error) {
    cards.erase("");
    const bool has_all = std::ranges::all_of(local_, [&](const entity::VCard& card) {
      const bool is_new = card.Etag.empty() && card.Status != entity::kCardInStep;
      return is_new || cards.contains(webdav::DecodeHref(card.Href));
    });
    error || cards.empty() || !has_all ? DoListServerCards() : DidListServerCards(std::move(cards));
  }));
}

void SyncDownlinkContactFlow::DoListServerCards() {
  Run(context_->requests.GetEtags([this](carddav::Cards cards, const shared::ErrorPtr& error) {
    if (error) return Finish(error);
    // An empty address book names itself. Else its cards are called otherwise by now, and none of ours may go for that.
    const bool named = cards.erase("") > 0;
    if (cards.empty() && !named) return Finish(MakeContactSyncError(0, "The listing lacks the address book"));
    DidListServerCards(std::move(cards));
  }));
}

void SyncDownlinkContactFlow::DidListServerCards(carddav::Cards cards) {
  Cards changed, gone;
  size_t known = 0;
  for (entity::VCard& card : local_) {
    const auto listed = cards.extract(webdav::DecodeHref(card.Href));
    if (!listed) {
      if (card.Status == entity::kCardInStep) {
        gone.push_back(std::move(card));
      } else if (card.Status == entity::kCardToBeUploaded && card.Etag.empty()) {
        readded_any_ = true;  // it is new there
      } else {
        (card.Status == entity::kCardToBeUploaded ? readded_ : deleted_).push_back(card.CID);
      }
      continue;
    }
    ++known;
    if (listed.mapped().etag.empty()) {
      complete_ = false;
    } else if (listed.mapped().etag != card.Etag) {
      card.Href = listed.mapped().href;
      changed.push_back(std::move(card));
    }
  }
  local_.clear();
  TakeGoneCards(std::move(gone), known);
  to_fetch_ = std::move(changed);  // first: one of ours is known there before others are compared with it
  for (auto& [key, card] : cards) {
    if (card.etag.empty()) {
      complete_ &= card.status == 200;  // or it is no card
      continue;
    }
    to_fetch_.push_back({.AccountId = context_->param->account_id,
                         .Type = context_->param->enterprise ? entity::kEnterpriseContact : entity::kPersonalContact,
                         .Href = std::move(card.href)});
  }
  changed_any_ = !to_fetch_.empty() || !deleted_.empty();
  DoNext();
}

// A server that misses nearly all of the user's cards has lost them, or is another one; the few that it knows were
// added since. What lies here is all that is left then, and the user is asked. Until he has answered such a card has no
// etag: by then the server may know many others.
void SyncDownlinkContactFlow::TakeGoneCards(const Cards& cards, size_t known) {
  constexpr size_t kFew = 3, kTimesAsMany = 4;
  const size_t gone = std::ranges::count_if(cards, [](const entity::VCard& card) { return !card.Etag.empty(); });
  const bool is_loss = was_located_ || (gone > kFew && gone >= kTimesAsMany * known);
  size_t contacts = 0;
  for (const entity::VCard& card : cards) {
    if (context_->param->enterprise || (!is_loss && !card.Etag.empty())) {
      deleted_.push_back(card.CID);
      continue;
    }
    (context_->param->restore ? readded_ : lost_cards_).push_back(card.CID);
    contacts += card.Type != entity::kContactGroup;
  }
  if (lost_cards_.empty()) return;
  LOG(ERROR) << "Contact downlink," << ToText(*context_->param) << ", the server has lost " << lost_cards_.size()
             << " cards; they stay here";
  lost_ = std::max<size_t>(contacts, 1);
  complete_ = false;  // it is asked again
}

void SyncDownlinkContactFlow::DoNext() {
  if (!lost_cards_.empty()) return DoKeep();  // first: the next run would take fetched ones for known
  const bool all_fetched = next_ == to_fetch_.size();
  if (fetched_.size() >= kSaveAtOnce || (all_fetched && !fetched_.empty())) return DoSave();
  if (!all_fetched) return DoFetch();
  if (!deleted_.empty()) return DoDelete();
  if (!readded_.empty()) return DoReadd();
  DoMerge();
}

void SyncDownlinkContactFlow::DoFetch() {
  const size_t end = std::min(next_ + kFetchAtOnce, to_fetch_.size());
  Cards asked(to_fetch_.begin() + next_, to_fetch_.begin() + end);
  next_ = end;
  std::vector<std::string> hrefs;
  for (const entity::VCard& card : asked) hrefs.push_back(card.Href);
  Run(context_->requests.Multiget(hrefs, [this, asked](const carddav::Cards& cards, const shared::ErrorPtr& error) {
    error ? Finish(error) : DidFetch(asked, cards);
  }));
}

void SyncDownlinkContactFlow::DidFetch(Cards asked, const carddav::Cards& cards) {
  for (entity::VCard& card : asked) {
    const auto found = cards.find(webdav::DecodeHref(card.Href));
    if (found == cards.end()) {
      complete_ = false;
    } else if (found->second.status == 200) {
      card.Etag = found->second.etag;
      card.Raw = found->second.data;
      fetched_.push_back(std::move(card));
    } else if (card.CID > 0) {  // deleted since it was listed
      deleted_.push_back(card.CID);
    }
  }
  DoNext();
}

// What is stored shows also when this flow has been stopped meanwhile; the same holds for the next step.
void SyncDownlinkContactFlow::DoSave() {
  const auto next = Then([this] { DoNext(); });
  context_->cards.UpdateVCards(std::exchange(fetched_, {}),
                               [next](const StoredContacts& stored, const shared::ErrorPtr& error) {
                                 ContactFactory::UpdateContactViews({}, stored.contacts);
                                 ContactFactory::UpdateGroups({}, stored.groups);
                                 next(error);
                               });
}

void SyncDownlinkContactFlow::DoDelete() {
  const auto next = Then([this] { DoNext(); });
  context_->cards.DeleteVCards(std::exchange(deleted_, {}), [next](const Ids& deleted, const shared::ErrorPtr& error) {
    ContactFactory::UpdateContactViews(deleted, {});
    ContactFactory::UpdateGroups(deleted, {});
    next(error);
  });
}

void SyncDownlinkContactFlow::DoReadd() {
  readded_any_ = true;
  context_->cards.ReaddVCards(std::exchange(readded_, {}), Then([this] { DoNext(); }));
}

void SyncDownlinkContactFlow::DoKeep() {
  context_->cards.ForgetEtags(std::exchange(lost_cards_, {}), Then([this] { DoNext(); }));
}

// An upload that came between would show others both, and half of what is merged. The tag comes last: a client that
// ends before it lists and merges again.
void SyncDownlinkContactFlow::DoMerge() {
  if (context_->param->enterprise) return DoSaveCtag();
  LOG(INFO) << "Contact downlink merge.";
  const auto done = [this](const Ids& removed, const Ids& merged, const Ids& groups) {
    LOG(INFO) << "Contact downlink did merge " << removed.size() << " " << merged.size() << " " << groups.size();
    DoSaveCtag();
  };
  storage::ContactMerger::MergeContacts(weak_.Bind(done));
}

void SyncDownlinkContactFlow::DoSaveCtag() {
  if (!complete_) {  // the next run lists again
    LOG(WARNING) << "Contact downlink," << ToText(*context_->param) << ", the server left cards out";
    return Finish(nullptr);
  }
  context_->param->ctag = new_ctag_;
  context_->SaveConfig(Then([this] { Finish(nullptr); }));
}

void SyncDownlinkContactFlow::Finish(const shared::ErrorPtr& error) {
  if (error) {
    LOG(ERROR) << "Contact downlink failure," << ToText(*context_->param) << ", error " << shared::ToText(error);
  }
  const DoneCallback done = done_;  // it may delete this flow
  done(error);
}

}  // namespace qx
