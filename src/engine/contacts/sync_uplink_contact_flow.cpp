/*
 * Sends what the user changed in one address book to its server, first the edited and new cards,
 * then the deletions, one request at a time. uploads_ and deletes_ are worked off from the back:
 * the last element is the one under way, and the handler of its answer removes it and calls
 * DoUpload or DoDelete again. Most errors are logged and cost only their own card. No answer or a
 * refused login ends the run, and what was not sent keeps its mark in the store.
 */
#include "engine/contacts/sync_uplink_contact_flow.h"

#include <algorithm>

#include "engine/contacts/address_books.h"
#include "entity/vcard.h"
#include "platform/base/exit_manager.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"

namespace qx {
namespace {

constexpr uint32_t kUidIsTaken = 515, kUnauthorized = 401, kNoAnswer = -1;
constexpr uint32_t kChangedThere = 412;  // both sides are joined next
constexpr uint32_t kBadRequest = 400;    // by which the cloud's book ends the uploads of a run

// That the cloud has refused so since the start: they go last, or the first would keep back all others for ever.
struct RefusedCards {
  std::set<int64_t> ids;
};

// Another UID, or the first one, also in the frame of a card that lacks it.
std::string WithUid(const std::string& text, const std::string& uid) {
  entity::ContactDetail detail;
  std::string card;
  // A text that cannot be read is returned as it is, since writing it anew could lose what it
  // holds.
  if (!vcard::ReadLines(text, &detail)) return text;
  detail.SetUid(uid);
  vcard::WriteVCard(detail, &card);
  return card;
}

// Servers refuse a card without its frame or its UID, and an edited one whose UID reads otherwise than before: former
// versions have escaped its colons.
void Repair(entity::VCard* card) {
  if (card->Href.empty()) card->Href = platform::NewGuid() + ".vcf";  // else it would replace the whole address book
  constexpr uint32_t kWhole = vcard::kBegin | vcard::kVersion | vcard::kUid | vcard::kEnd;
  entity::ContactDetail detail;
  if (!vcard::ReadLines(card->Raw, &detail)) return;
  const bool escaped = std::ranges::any_of(detail.lines, [](const std::string& line) { return line.contains("\\:"); });
  // All four parts must be there. A card that has them and no escaped colon in any line goes out
  // exactly as it is stored; one that lacks only its UID is written anew with a fresh one.
  if ((detail.flags & kWhole) == kWhole && !escaped) return;
  card->Raw = WithUid(card->Raw, detail.uid.value.empty() ? platform::NewGuid() : detail.uid.value);
}

}  // namespace

void SyncUplinkContactFlow::Start() {
  LOG(INFO) << "Contact uplink start," << ToText(*context_->param);
  // Without a path it is not known where to send; the downlink looks for the address book and then
  // calls for a second uplink.
  if (context_->param->host.empty() || context_->param->path.empty()) return Finish(nullptr);
  context_->cards.GetLocalContacts(
      entity::kCardToBeUploaded,
      weak_.Bind([this](Cards cards, const shared::ErrorPtr& error) { DidReadChanged(std::move(cards), error); }));
}

void SyncUplinkContactFlow::DidReadChanged(Cards cards, const shared::ErrorPtr& error) {
  if (error) Log(error);
  uploads_ = std::move(cards);
  const auto waits = [this](const entity::VCard& card) { return !new_cards_ && card.Etag.empty(); };
  // Without an etag the server has not confirmed the card. Such cards wait for the second uplink,
  // after the download, and has_left_any_ asks for it.
  has_left_any_ = std::erase_if(uploads_, waits) > 0;
  std::ranges::reverse(uploads_);
  const std::set<int64_t>& refused = platform::Lazy<RefusedCards>::Get()->ids;
  // The front is sent last. Cards 1, 2, 3 with 1 refused are turned into 3, 2, 1 and then into 1,
  // 3, 2, so they go as 2, 3, 1.
  std::ranges::stable_partition(uploads_, [&](const entity::VCard& card) { return refused.contains(card.CID); });
  DoUpload();
}

void SyncUplinkContactFlow::DoUpload() {
  if (uploads_.empty()) return DoReadDeleted();
  entity::VCard card = uploads_.back();
  // The text as it was stored, before Repair changes the copy. A renamed card comes here a second
  // time with another UID, and must not replace it.
  if (!renamed_.contains(card.CID)) edited_ = card.Raw;
  Repair(&card);
  // Noted before it is sent, so that the text is known here even if the answer gets lost. A card
  // that cannot be noted is not sent in this run.
  context_->cards.WillUpload(card, weak_.Bind([this, card](bool noted) {
    if (noted) return DoPut(card);
    uploads_.pop_back();
    DoUpload();
  }));
}

void SyncUplinkContactFlow::DoPut(const entity::VCard& card) {
  request_ = context_->requests.Put(
      card.Href, card.Etag, card.Raw,
      [this, card](const std::string& etag, const shared::ErrorPtr& error) { DidUpload(card, etag, error); });
  request_->Start();
}

void SyncUplinkContactFlow::DidUpload(const entity::VCard& card, const std::string& etag,
                                      const shared::ErrorPtr& error) {
  if (!error) {
    entity::VCard uploaded = card;
    uploaded.Etag = etag;
    return etag.empty() ? DoReadBack(card) : StoreUpload(std::move(uploaded));
  }
  Log(error);
  // The other cards would fare no better, so they are left for a later run.
  if (EndsRun(error)) return Finish(error);
  uploads_.pop_back();
  // Each card gets one new UID in a run: insert() fails the second time, and the card then counts
  // as refused. With its new name and no etag it goes as a new card, and next, since it is pushed
  // to the back.
  if (error->code == kUidIsTaken && renamed_.insert(card.CID).second) {
    LOG(ERROR) << "Contact uplink," << ToText(*context_->param) << ", need update uid.";
    const std::string uid = platform::NewGuid();
    entity::VCard renamed = card;
    renamed.Raw = WithUid(card.Raw, uid);
    renamed.Href = uid + ".vcf";
    renamed.Etag.clear();
    uploads_.push_back(std::move(renamed));
  } else if (error->code != kChangedThere) {
    refused_ = card.CID;
  }
  if (error->code == kBadRequest && context_->param->account_id == kLocalBook) {
    platform::Lazy<RefusedCards>::Get()->ids.insert(card.CID);
    // The rest would be refused in this run too. In the next one the noted card goes last, so the
    // others get through before it; the deletions still follow now.
    uploads_.clear();
  }
  DoUpload();
}

// Servers that change a card as they take it do not say its etag.
void SyncUplinkContactFlow::DoReadBack(const entity::VCard& card) {
  request_ =
      context_->requests.Multiget({card.Href}, [this, card](carddav::Cards cards, const shared::ErrorPtr& error) {
        DidReadBack(card, std::move(cards), error);
      });
  request_->Start();
}

void SyncUplinkContactFlow::DidReadBack(entity::VCard card, carddav::Cards cards, const shared::ErrorPtr& error) {
  if (error) Log(error);
  const auto found = cards.find(webdav::DecodeHref(card.Href));
  // What the server made of the card is unknown, so nothing is stored as uploaded.
  if (found == cards.end() || found->second.status != 200) {
    uploads_.pop_back();
    return DoUpload();
  }
  card.Etag = found->second.etag;
  // The server's own text is kept with its etag, as the two belong together.
  card.Raw = found->second.data;
  StoreUpload(std::move(card));
}

void SyncUplinkContactFlow::StoreUpload(entity::VCard card) {
  uploads_.pop_back();
  // edited_ is handed over here, before DoUpload sets it for the next card.
  context_->cards.DidUpload(std::move(card), edited_, weak_.Bind([this](const shared::ErrorPtr& error) {
    if (error) Log(error);
    DoUpload();
  }));
}

void SyncUplinkContactFlow::DoReadDeleted() {
  context_->cards.GetLocalContacts(
      entity::kCardToBeDeleted,
      weak_.Bind([this](Cards cards, const shared::ErrorPtr& error) { DidReadDeleted(std::move(cards), error); }));
}

void SyncUplinkContactFlow::DidReadDeleted(Cards cards, const shared::ErrorPtr& error) {
  if (error) Log(error);
  deletes_ = std::move(cards);
  std::erase_if(deletes_, [](const entity::VCard& card) { return card.Href.empty(); });  // that is the address book
  std::ranges::reverse(deletes_);
  DoDelete();
}

void SyncUplinkContactFlow::DoDelete() {
  if (deletes_.empty()) return Finish(nullptr);
  request_ =
      context_->requests.Delete(deletes_.back().Href, deletes_.back().Etag,
                                [this](bool deleted, const shared::ErrorPtr& error) { DidDelete(deleted, error); });
  request_->Start();
}

void SyncUplinkContactFlow::DidDelete(bool deleted, const shared::ErrorPtr& error) {
  if (error) Log(error);
  if (EndsRun(error)) return Finish(error);
  const int64_t cid = deletes_.back().CID;
  deletes_.pop_back();
  // A card that the server did not delete stays in the store with its mark, and a later run tries
  // again; the card goes from here only after it has gone there.
  if (!deleted) return DoDelete();
  context_->cards.DeleteVCards({cid}, weak_.Bind([this](const auto& deleted, const shared::ErrorPtr& error) {
    if (error) Log(error);
    DoDelete();
  }));
}

void SyncUplinkContactFlow::Finish(const shared::ErrorPtr& error) {
  LOG(INFO) << "Contact uplink finish," << ToText(*context_->param);
  // After an error something may be unsent, so the caller runs the uplink again if the server
  // answers the download.
  has_left_any_ |= error != nullptr;
  const DoneCallback done = done_;  // it may delete this flow
  done(error);
}

bool SyncUplinkContactFlow::EndsRun(const shared::ErrorPtr& error) const {
  return error && (error->code == kNoAnswer || error->code == kUnauthorized);
}

void SyncUplinkContactFlow::Log(const shared::ErrorPtr& error) const {
  LOG(ERROR) << "Contact uplink," << ToText(*context_->param) << ", error " << shared::ToText(error);
}

}  // namespace qx
