// A list has a place for every row that the store has. What lies behind the first page is listed when the user looks at
// it, wherever that is: pages may be listed in any order, and older_time_ and the model's oldest time go on from the
// top.
#include <algorithm>

#include "engine/uplink/changes_in_parts.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/mail_page/mail_controller.h"
#include "ui/mail_page/mail_list.h"

namespace ui {

// Reads the rows of the mailbox from the store and hands them on through CountPart, ListGathered
// and TakeCount. Starting again drops a count that is under way and a recount that is waiting.
void MailController::CountRows() {
  const MailListKey& key = GetListKey();
  counting_.Cancel();
  recount_.Stop();
  // The reader works on one mailbox, and starred mails lie in several. kAtMe covers just the mails
  // that are here, so there is nothing to count behind them.
  if (hidden_mails_.HasAllRows() || key.mode != MailListKey::kMailbox || key.filter == MailListKey::kAtMe ||
      key.mailbox.Type == entity::kStarred) {
    return;
  }
  RowReader::Gather gather;
  if (const MailModel::GatherCallback find = model_->MakeGather()) {
    gather = [find](const entity::MailMeta& mail) {
      const auto& [type, name] = find(mail);
      // A plain mail gets an empty name. For others the type stands in front, so that equal names
      // of two types stay apart: type 2 with name "x" gives "2x".
      return type == kMailRow ? "" : std::to_string(type) + name;
    };
  }
  const auto reader = std::make_shared<RowReader>(key.mailbox.Id, GetStoreFilter(), IsConversationMode(), gather);
  // Waits for changes in this mailbox as ListStoredMails does, or mails on their way out would be
  // counted.
  qx::ChangesInParts::GetInstance()->RunBehind(counting_.ToWeakCallback([this, reader] { CountPart(reader); }),
                                               key.mailbox);
}

// Reads one part per task, so other work on that thread gets its turn in between. The shared
// reader keeps the rows from part to part, and cancelling counting_ breaks the chain.
void MailController::CountPart(const std::shared_ptr<RowReader>& reader) {
  shared::PostTaskForResult(
      shared::QX_DB,
      [account = GetListKey().mailbox.account_id, reader] {
        storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
        // Without a provider this is false, which ends the count like a last part.
        return provider && reader->ReadPart(provider);
      },
      counting_.ToWeakCallback([this, reader](bool has_more) { has_more ? CountPart(reader) : ListGathered(reader); }));
}

// A row that gathers mails by a rule holds all of them, however old: who deletes it means them all.
void MailController::ListGathered(const std::shared_ptr<RowReader>& reader) {
  const int64_t account = GetListKey().mailbox.account_id;
  std::vector<int64_t> missing = reader->gathered();
  std::erase_if(missing, [&](int64_t id) {
    const cache::MailId mail{account, id};
    return model_->Contains(mail) || hidden_mails_.mails().contains(mail);
  });
  if (missing.empty()) return TakeCount(reader->TakeRows());
  shared::PostTaskForResult(
      shared::QX_DB,
      [account, missing = std::move(missing)] {
        entity::MailMetas mails;
        storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
        if (provider) provider->GetMailMetasByIds(missing, &mails);
        return mails;
      },
      counting_.ToWeakCallback([this, reader](const entity::MailMetas& mails) {
        // Sizes before the merge, since MergeMails marks its mails for preloading. With 3 entries
        // before and 2003 after, the cuts below keep the first 3.
        const size_t summaries = lack_summary_.size(), contents = lack_content_.size();
        MergeMails(mails);
        // Their texts are fetched while their row is on the screen: there may be thousands.
        if (lack_summary_.size() > summaries)
          lack_summary_.erase(lack_summary_.begin() + summaries, lack_summary_.end());
        if (lack_content_.size() > contents) lack_content_.erase(lack_content_.begin() + contents, lack_content_.end());
        TakeCount(reader->TakeRows());
      }));
}

void MailController::TakeCount(std::vector<UnlistedRows::Row> rows) {
  const MailOperationScheduler* const scheduler = MailOperationScheduler::GetInstance();
  counting_.Cancel();
  // The list went on changing during the count. A row that is already shown, hidden or pending
  // would otherwise get a second place.
  std::erase_if(rows, [&, account = GetListKey().mailbox.account_id](const UnlistedRows::Row& row) {
    const cache::MailId mail{account, row.mail};
    return model_->Contains(mail) || hidden_mails_.mails().contains(mail) || scheduler->IsPending(mail);
  });
  const MailList::Anchor anchor = view_->GetScrollAnchor();
  const bool at_top = view_->GetScrollPos().height == 0, at_end = view_->IsSentToEnd();
  // An empty result still has to be set when the model has unlisted places, as they are out of
  // date then.
  if (rows.empty() && model_->unlisted().empty()) return;
  model_->SetUnlisted(UnlistedRows(std::move(rows)));
  view_->Refresh();
  if (at_end) {
    view_->GoToEnd();
  } else if (!at_top) {
    view_->RestoreScrollAnchor(anchor);
  }
  ListInView();
}

// A first synchronisation stores thousands of mails, a few at a time. Counting very many takes the store a while.
void MailController::RecountSoon() {
  // 5000 places give 500, raised to 1000 ms; 60000 places give 6000 ms.
  const int64_t pause_ms = std::max(1000, model_->GetPlaceCount() / 10);
  // A running timer is not started afresh, or a steady stream of mails would put off the count for
  // as long as it lasts.
  if (!recount_.IsRunning()) recount_.Start(pause_ms, [this] { CountRows(); });
}

void MailController::ListInView() {
  constexpr int64_t kRestMs = 10;  // whoever drags the bar passes many by
  if (model_->unlisted().empty() || place_look_.IsRunning()) return;
  // The places are looked up when the timer fires, so they are those where the scrolling has got
  // to by then.
  place_look_.Start(kRestMs, [this] { ListPlaces(); });
}

// Whoever scrolls on does not see that they were not there.
int64_t MailController::FindUnlistedInView() const {
  constexpr int kAhead = 15;
  const std::vector<int> places = view_->GetVisibleItems();
  if (places.empty()) return 0;
  // Gives the time of the first place without a row, or 0. With places 100 to 120 in view, these
  // are searched first, then 121 to 135, then 85 to 99.
  const auto find = [this](int from, int to) -> int64_t {
    for (int place = std::max(from, 0); place <= std::min(to, model_->GetPlaceCount() - 1); ++place) {
      if (!model_->GetRowAt(place)) return model_->GetTimeAt(place);
    }
    return 0;
  };
  if (const int64_t seen = find(places.front(), places.back())) return seen;
  if (const int64_t next = find(places.back() + 1, places.back() + kAhead)) return next;
  return find(places.front() - kAhead, places.front() - 1);
}

void MailController::ListPlaces() {
  // One page at a time. When it is in, ListInView looks again, until no place in view or near it
  // lacks a row.
  if (blocked_ || hidden_mails_.HasAllRows() || place_load_.HasUsed()) return;
  const int64_t newest = FindUnlistedInView();
  if (newest == 0) return;
  ListPage(newest, GetPageSize(), &place_load_, [this](const entity::MailMetas& mails) {
    CheckInline(mails);
    SyncStates(mails, false);
    view_->DidListInView();
    ListInView();
  });
}

void MailController::ListPage(int64_t newest, int count, WeakCallbackFlag* step,
                              std::function<void(const entity::MailMetas&)> then) {
  // The store lists what is older than the limit, so 1 is added to include the mail at newest
  // itself.
  const int64_t before = newest + 1;
  const auto listed = [=, this](const shared::ErrorPtr& error, const entity::MailMetas& mails,
                                const qx::ListMailResult& result) {
    // Freed before the last step, which may want to list the next page with the same flag.
    step->Cancel();
    if (error) return;
    // An empty answer means that nothing is stored from here down, so the span reaches to 0 and
    // the places in it go.
    const UnlistedRows::Span page{before, mails.empty() ? 0 : result.oldest_received};
    MergeMails(mails, true, &page);
    if (GetWholeSelection()) SelectPage(mails);
    const UnlistedRows& rows = model_->unlisted();
    if (!rows.empty()) {
      // Unlisted rows run from new to old, so the first is the topmost gap. Paging goes on from
      // there, with 1 added because the limit itself is left out.
      model_->UpdateOldestTime(rows[0].time + 1);
    } else if (model_->GetCount() > 0) {
      model_->UpdateOldestTime(model_->GetRows().back()->time);
    }
    then(mails);
  };
  ListStoredMails(before, count, step, listed);
}

// Lists the gaps between two rows, a page at a time, and extends the selection after each. It
// takes ids and finds the rows anew on each pass, since a merge may have replaced them.
void MailController::ListBetween(const cache::MailId& from, const cache::MailId& to) {
  constexpr int kLongPage = 1000;
  range_load_.Cancel();
  const MailInfoPtr begin = model_->FindRow(from), end = model_->FindRow(to);
  if (!begin || !end || blocked_) return;
  // The user may select upwards or downwards, so the ends are put in order by time.
  const auto [oldest, newest] = std::minmax(begin->time, end->time);
  const UnlistedRows& rows = model_->unlisted();
  const int next = rows.CountBefore(newest);
  // For ends at 900 and 100 with unlisted rows at 950, 700 and 300, next points at 700 and a page
  // is listed from there. If that row were at 100 or older, the range would be complete.
  if (next >= rows.size() || rows[next].time <= oldest) {
    // Emptied before it runs, so it runs once and may itself set a new one.
    if (const auto run = std::exchange(when_range_listed_, nullptr)) run();
    return;
  }
  ListPage(rows[next].time, kLongPage, &range_load_, [this, from, to](const entity::MailMetas&) {
    view_->SelectRangeTo(to);
    ListBetween(from, to);
  });
}

}  // namespace ui
