/*
 * Repairs unprocessed cards on the database thread, batch by batch, while the state stays on the
 * UI thread. Prepare looks whether there are any; DoRepair starts Repair, which posts RepairSome
 * until that reports no more and then calls done.
 */
#include "ui/contacts/contacts_repair.h"

#include <utility>

#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/contacts/vcard_sync_provider.h"

namespace ui {
namespace {

using storage::ContactsStorage;

// Each card for itself: one that cannot be read is marked as well, or it would come again at every start.
bool RepairCard(ContactsStorage* storage, entity::VCard* card) {
  // True counts as progress for RepairSome.
  if (storage->RebuildContact(card)) return true;
  LOG(ERROR) << "Card cannot be read, cid=" << card->CID;
  return !storage->MakeContactDetail(card) && storage->vcard_provider()->SetProcessed(card->CID);
}

// True: there are more. The texts of the cards stay on this thread.
bool RepairSome() {
  // The limit of one transaction. 1200 cards take three rounds of 500, 500 and 200.
  constexpr size_t kAtOnce = 500;
  ContactsStorage* const storage = ContactsStorage::GetInstance();
  std::vector<entity::VCardPtr> cards;
  if (!storage->vcard_provider() || !storage->vcard_provider()->GetUnprocessedRows(&cards)) return false;
  const bool more = cards.size() > kAtOnce;
  if (more) cards.resize(kAtOnce);
  bool repaired = false;
  // True even if a card failed, so that the others in the batch are still stored.
  const bool stored = storage->ExecuteInTransaction([&] {
    for (const entity::VCardPtr& card : cards) repaired |= RepairCard(storage, card.get());
    return true;
  });
  // Without progress or after a failed transaction the same cards would come again without end.
  return more && stored && repaired;
}

}  // namespace

void ContactsRepair::Prepare(std::function<void()> pending) {
  const auto look = [] {
    storage::VCardSyncProvider* const provider = ContactsStorage::GetInstance()->vcard_provider();
    return provider && provider->HasUnprocessedRows();
  };
  shared::PostTaskForResult(shared::QX_DB, look, weak_.Bind([this, pending = std::move(pending)](bool needed) {
    // The state is looked at after the answer has come: a repair that runs or is finished is not
    // set back to pending.
    if (needed && state_ == kNotNeeded) SetPending();
    if (pending && IsPending()) pending();
  }));
}

void ContactsRepair::DoRepair(std::function<void()> done) {
  // If it is not pending, done is dropped without being called.
  if (state_ != kPending) return;
  state_ = kRunning;
  done_ = std::move(done);
  Repair();
}

void ContactsRepair::Repair() {
  shared::PostTaskForResult(shared::QX_DB, RepairSome, weak_.Bind([this](bool more) {
    if (more) return Repair();
    state_ = kFinished;
    if (const auto done = std::exchange(done_, nullptr)) done();
  }));
}

}  // namespace ui
