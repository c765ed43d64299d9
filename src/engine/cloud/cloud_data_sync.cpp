/*
 * Brings the rows in the store, their states in the cache and the copies in the cloud account into
 * step, as a chain of asynchronous steps. Each step sends a command or posts work to QX_DB, and
 * the answer starts the next. What the user changed is compared with the cloud's list and uploaded
 * row by row, then deletions go, then what is new there is fetched and what is gone is dropped.
 * The steps share the member lists, which hold one run's work, and a run ends in Finish. Content
 * goes into the store before the cache gets it.
 */
#include "engine/cloud/cloud_data_sync.h"

#include <algorithm>
#include <optional>
#include <set>

#include "engine/cloud/cloud_login.h"
#include "engine/cloud/cloud_syncer.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "protocol/cloud/cloud_bodies.h"
#include "shared/thread_manager.h"
#include "storage/app/cloud_row_providers.h"
#include "storage/app/main_storage.h"

namespace qx {
namespace {

// No step here gives a stored row kUploading or kDeleting: these go only to kind_.set_state. So a
// run that breaks off leaves rows that kOfUser finds again.
const std::set<int> kOfUser = {kBeforeCloud, kChanged, kDeleted};
const std::set<int> kAll = {kBeforeCloud, kInStep, kUploading, kDeleting, kChanged, kDeleted};

const entity::CloudRow* Find(const std::vector<entity::CloudRow>& rows, const std::string& id) {
  const auto found = std::ranges::find(rows, id, &entity::CloudRow::UID);
  return found == rows.end() ? nullptr : &*found;
}

// Below the tag of the cloud's copy a row keeps what was sent since, a line for each, until there is an answer: so it
// is known again, and what another computer has made of it meanwhile is not taken for ours.
std::string MakeMark(const entity::CloudRow& sent) {
  // The line break comes first, so the cloud's tag is what stands before the first one. A row with
  // tag t1 that was sent in two versions holds t1 and two lines with hashes; one that never got a
  // tag holds only its marks.
  return "\n" + platform::crypto::HashHex(platform::crypto::HashKind::kSha256, sent.Meta + sent.Content);
}

}  // namespace

template <class Result>
void CloudDataSync::Store(std::function<Result(CloudDataKind::Provider* provider)> work,
                          std::function<void(const Result&)> next) {
  // The work gets a copy of get_provider and not `this`, since it runs on QX_DB. Only the answer
  // is bound to weak_: after Stop the work may still be done, but no step follows it.
  shared::PostTaskForResult(
      shared::QX_DB,
      [get_provider = kind_.get_provider, work = std::move(work)] {
        CloudDataKind::Provider* const provider = get_provider(*storage::MainStorage::GetInstance());
        return provider ? std::optional<Result>(work(provider)) : std::nullopt;
      },
      weak_.Bind([this, next = std::move(next)](const std::optional<Result>& result) {
        result ? next(*result) : Finish(false);
      }));
}

void CloudDataSync::Send(cloud::CommandKind kind, const std::string& body,
                         std::function<void(const shared::Json& answer)> next) {
  protocol::TokenRegistry::GetInstance()
      ->GetProvider(kind_.slot)
      ->CreateCommand(kind)
      .Execute(body, weak_.Bind([this, kind, next = std::move(next)](const cloud::CloudCommandResult& result) {
        // What the cloud does not take keeps nothing else from going.
        const bool is_refused = (kind == kind_.save || kind == kind_.remove) && result.error &&
                                result.error->domain == cloud::kCloudErrorDomain;
        result.error && !(is_refused && HasCloudLogin()) ? Finish(false) : next(result.body);
      }));
}

void CloudDataSync::Run() {
  if (!kind_.is_ready()) return;
  if (std::exchange(running_, true)) {
    again_ = true;
    return;
  }
  if (kind_.slot == protocol::TokenRegistry::kCommonData) return DoList();
  Store<Rows>(
      [](CloudDataKind::Provider* provider) {
        Rows rows;
        provider->GetByStatus(kOfUser, &rows);
        return rows;
      },
      [this](const Rows& rows) { DidReadChanged(rows); });
}

void CloudDataSync::Stop() {
  // First no answer can come in any more, then again_ is cleared, since Finish would otherwise
  // start a new run at once.
  weak_.Invalidate();
  again_ = false;
  if (running_) Finish(false);
}

void CloudDataSync::DidReadChanged(const Rows& rows) {
  mine_ = rows;
  for (const entity::CloudRow& row : rows) {
    row.Status == kDeleted ? deleted_.push_back(row.UID) : changed_.push_back(row);
  }
  // A row with only a mark counts, too: it was sent, and the cloud may have it though no answer
  // came.
  const auto may_have_copy = [](const entity::CloudRow& row) {
    return row.Status == kBeforeCloud || !row.Etag.empty();
  };
  std::ranges::any_of(rows, may_have_copy) ? DoAskForCopies() : DoUpload();
}

void CloudDataSync::DoAskForCopies() {
  Send(kind_.list, xqp::cloud::BuildCtagBody(""), [this](const shared::Json& answer) { DidAskForCopies(answer); });
}

// Another computer may have changed them meanwhile: they are fetched with the rest. One that has a tag was there before
// the logout, and goes here when it is missing in the list.
void CloudDataSync::DidAskForCopies(const shared::Json& answer) {
  xqp::cloud::DataList list;
  if (!kind_.parse_list(answer, &list)) return Finish(false);
  for (const entity::CloudRow& row : mine_) {
    if (row.Status == kBeforeCloud || row.Etag.empty() || !list.etags) continue;
    const auto there = list.etags->find(row.UID);
    // With t1 and a mark below it `known` is t1: t1 in the list means that the copy is unchanged,
    // t2 that it must be fetched. With only a mark `known` is empty, so a copy with any tag is
    // fetched and compared.
    const std::string known = row.Etag.substr(0, row.Etag.find('\n'));
    if (there != list.etags->end() && there->second != known) theirs_.push_back(row.UID);
  }
  Ids copies;
  std::erase_if(changed_, [&](const entity::CloudRow& row) {
    // An account that has none may leave its list out: no tag was sent that would say the same.
    const bool has_copy =
        row.Status == kBeforeCloud && list.etags && (!row.Etag.empty() || list.etags->contains(row.UID));
    if (has_copy) copies.push_back(row.UID);
    return has_copy;
  });
  if (copies.empty()) return DoAskForTheirs();
  // DidList stops when the list has the stored tag. The rows that become kInStep below need the
  // full comparison, to be fetched or, when the list lacks them, dropped.
  config::StoreAppText(kind_.tag_key, "");
  const auto store = [copies](CloudDataKind::Provider* provider) {
    Rows rows;
    Ids untouched;
    if (!provider->GetByStatus({kBeforeCloud}, &rows)) return std::optional<Ids>();
    // The user may have edited or deleted a row since it was read: only those that are still
    // kBeforeCloud give way.
    std::ranges::copy_if(copies, std::back_inserter(untouched), [&](const std::string& id) { return Find(rows, id); });
    return provider->SetStatus(untouched, kInStep) ? std::optional(untouched) : std::nullopt;
  };
  Store<std::optional<Ids>>(store, [this](const std::optional<Ids>& untouched) {
    if (!untouched) return Finish(false);
    for (const std::string& id : *untouched) {
      if (kind_.get_state(id) == kBeforeCloud) kind_.set_state(id, kInStep);
    }
    DoAskForTheirs();
  });
}

void CloudDataSync::DoAskForTheirs() {
  if (theirs_.empty()) return DoUpload();
  Send(kind_.fetch, kind_.build_ids(theirs_), [this](const shared::Json& answer) { DidAskForTheirs(answer); });
}

void CloudDataSync::DidAskForTheirs(const shared::Json& answer) {
  Rows theirs, kept;
  if (!kind_.parse_rows(answer, &theirs)) return Finish(false);
  for (entity::CloudRow& row : theirs) {
    const entity::CloudRow* const mine = Find(mine_, row.UID);
    if (!mine || (mine->Content == row.Content && mine->Meta == row.Meta)) continue;
    // The cloud's copy was sent from here and only the answer got lost, so this is no conflict and
    // our row goes as planned.
    if (mine->Etag.contains(MakeMark(row))) continue;
    if (mine->Status == kDeleted) {
      std::erase(deleted_, row.UID);
      kind_.set_state(row.UID, kInStep);
    } else {
      // The cloud's version gets a new id and no tag, and is uploaded as an item of its own; ours
      // keeps the old id and replaces the copy there.
      kind_.rename(platform::NewGuid(), &row);
      row.Etag.clear();
      row.Status = kChanged;
      changed_.push_back(row);
    }
    kept.push_back(std::move(row));
  }
  Store<bool>([kept](CloudDataKind::Provider* provider) { return provider->Save(kept); },
              [this, kept](bool stored) {
                if (!stored) return Finish(false);
                kind_.take(kept);
                DoUpload();
              });
}

void CloudDataSync::DoUpload() {
  if (changed_.empty()) return DoDelete();
  const entity::CloudRow row = changed_.front();
  kind_.set_state(row.UID, kUploading);
  if (row.Status == kBeforeCloud) return DoSend(row);
  // The mark is stored before the row is sent. If the answer gets lost, the next run finds t2 in
  // the list where the row knows t1, fetches the copy, and the hash shows that it is ours.
  const auto mark = [id = row.UID, mark = MakeMark(row)](CloudDataKind::Provider* provider) {
    Rows rows;
    const bool read = provider->GetByStatus(kAll, &rows);
    const entity::CloudRow* const now = Find(rows, id);
    if (!now || now->Etag.contains(mark)) return read;
    // The row as it is now gets the mark; saving the one read at the start would undo an edit made
    // meanwhile.
    entity::CloudRow marked = *now;
    marked.Etag += mark;
    return provider->Save({marked});
  };
  Store<bool>(mark, [this, row](bool stored) { stored ? DoSend(row) : Finish(false); });
}

void CloudDataSync::DoSend(const entity::CloudRow& row) {
  Send(kind_.save, kind_.build_row(row), [this, row](const shared::Json& answer) { DidUpload(row, answer); });
}

void CloudDataSync::DidUpload(const entity::CloudRow& sent, const shared::Json& answer) {
  changed_.pop_front();
  bool done = false;
  std::string etag;
  if (!xqp::cloud::ParseEtagResult(answer, &done, &etag) || !done) {
    LOG(WARNING) << "The cloud account does not take " << sent.UID;
    // The store still has the old status, so a later run tries again. A state other than
    // kUploading was set meanwhile, and stays.
    if (kind_.get_state(sent.UID) == kUploading) kind_.set_state(sent.UID, sent.Status);
    return DoUpload();
  }
  const auto store = [sent, etag](CloudDataKind::Provider* provider) {
    Rows rows;
    if (!provider->GetByStatus(kAll, &rows)) return false;
    const entity::CloudRow* const now = Find(rows, sent.UID);
    if (!now) {  // deleted before the cloud was known to have it
      // The cloud has just taken an item that is gone here. This row makes the next run delete it
      // there; without it the list would bring the item back.
      provider->Save({{.UID = sent.UID, .Etag = etag, .Status = kDeleted}});
      return false;
    }
    entity::CloudRow row = *now;
    row.Etag = etag;
    // If A was sent and the row holds B by now, it gets the new tag, without the marks, but keeps
    // its status: B goes in a later run.
    const bool in_step = row.Status != kDeleted && row.Content == sent.Content && row.Meta == sent.Meta;
    if (in_step) row.Status = kInStep;
    return provider->Save({row}) && in_step;
  };
  Store<bool>(store, [this, sent](bool in_step) {
    if (kind_.get_state(sent.UID) == kUploading) kind_.set_state(sent.UID, in_step ? kInStep : sent.Status);
    DoUpload();
  });
}

void CloudDataSync::DoDelete() {
  if (deleted_.empty()) return DoList();
  for (const std::string& id : deleted_) kind_.set_state(id, kDeleting);
  // deleted_ is emptied only when the answer is there: until then Finish needs the ids to set them
  // back to kDeleted.
  Send(kind_.remove, kind_.build_ids(deleted_),
       [this](const shared::Json& answer) { DidDelete(std::exchange(deleted_, {}), answer); });
}

// What the cloud could not delete is tried again, unless its list shows that it is gone.
void CloudDataSync::DidDelete(const Ids& ids, const shared::Json& answer) {
  // Of a and b with b failed, only a is gone. An answer that cannot be read counts as a failure of
  // all.
  Ids gone = ids, failed;
  if (!xqp::cloud::ParseOptFailedResult(answer, &failed)) failed = ids;
  std::erase_if(gone, [&](const std::string& id) { return std::ranges::count(failed, id) > 0; });
  for (const std::string& id : failed) kind_.set_state(id, kDeleted);
  if (!failed.empty()) config::StoreAppText(kind_.tag_key, "");  // else the list would only say that nothing is new
  Store<bool>([gone](CloudDataKind::Provider* provider) { return provider->Delete(gone); },
              [this, gone](bool) {
                kind_.drop(gone);
                DoList();
              });
}

void CloudDataSync::DoList() {
  Send(kind_.list, xqp::cloud::BuildCtagBody(config::GetAppString(kind_.tag_key)),
       [this](const shared::Json& answer) { DidList(answer); });
}

void CloudDataSync::DidList(const shared::Json& answer) {
  xqp::cloud::DataList list;
  if (!kind_.parse_list(answer, &list)) return Finish(false);
  // Without its list an answer tells nothing of what there is, and deletes nothing.
  if (!list.etags || list.ctag == config::GetAppString(kind_.tag_key)) return Finish(true);
  // The tag waits in tag_ until DoDropDeleted stores it as the last step, so a run that breaks off
  // compares the whole list again.
  tag_ = list.ctag;
  etags_ = *list.etags;
  const auto read = [](CloudDataKind::Provider* provider) {
    Rows rows;
    return provider->GetByStatus(kAll, &rows) ? std::optional(rows) : std::nullopt;
  };
  Store<std::optional<Rows>>(read, [this](const std::optional<Rows>& rows) {
    if (!rows) return Finish(false);
    for (const auto& [id, etag] : etags_) {
      const entity::CloudRow* const row = Find(*rows, id);
      if (!row || (row->Status == kInStep && row->Etag != etag)) missing_.push_back(id);
    }
    DoFetch();
  });
}

void CloudDataSync::DoFetch() {
  constexpr size_t kAtOnce = 50;
  if (missing_.empty()) return DoDropDeleted();
  // With 120 missing ids three requests follow one another, of 50, 50 and 20.
  const Ids ids(missing_.begin(), missing_.begin() + std::min(missing_.size(), kAtOnce));
  missing_.erase(missing_.begin(), missing_.begin() + ids.size());
  Send(kind_.fetch, kind_.build_ids(ids), [this](const shared::Json& answer) { DidFetch(answer); });
}

void CloudDataSync::DidFetch(const shared::Json& answer) {
  Rows rows;
  if (!kind_.parse_rows(answer, &rows)) return Finish(false);
  std::erase_if(rows, [this](const entity::CloudRow& row) { return !etags_.contains(row.UID); });
  const auto store = [rows](CloudDataKind::Provider* provider) {
    Rows edited, taken = rows;
    // Read again in the task that writes, since the user may have changed a row after the list was
    // compared.
    if (!provider->GetByStatus(kOfUser, &edited)) return std::optional<Rows>();
    std::erase_if(taken, [&](const entity::CloudRow& row) { return Find(edited, row.UID) != nullptr; });
    return provider->Save(taken) ? std::optional(taken) : std::nullopt;
  };
  Store<std::optional<Rows>>(store, [this](const std::optional<Rows>& taken) {
    if (!taken) return Finish(false);
    kind_.take(*taken);
    DoFetch();
  });
}

void CloudDataSync::DoDropDeleted() {
  const auto drop = [etags = etags_](CloudDataKind::Provider* provider) {
    Rows rows;
    Ids gone;
    // A kInStep row that the list lacks was deleted elsewhere, and a kDeleted one has nothing left
    // to delete there. Those with kChanged or kBeforeCloud stay, since the cloud may never have
    // had them.
    if (!provider->GetByStatus({kInStep, kDeleted}, &rows)) return std::optional<Ids>();
    for (const entity::CloudRow& row : rows) {
      if (!etags.contains(row.UID)) gone.push_back(row.UID);
    }
    return provider->Delete(gone) ? std::optional(gone) : std::nullopt;
  };
  Store<std::optional<Ids>>(drop, [this](const std::optional<Ids>& gone) {
    if (!gone) return Finish(false);
    kind_.drop(*gone);
    config::StoreAppText(kind_.tag_key, tag_);
    Finish(true);
  });
}

void CloudDataSync::Finish(bool complete) {
  if (!complete) {
    for (const entity::CloudRow& row : changed_) {
      if (kind_.get_state(row.UID) == kUploading) kind_.set_state(row.UID, row.Status);
    }
    for (const std::string& id : deleted_) kind_.set_state(id, kDeleted);
  }
  mine_.clear();
  changed_.clear();
  deleted_.clear();
  missing_.clear();
  theirs_.clear();
  // This must come before Run below, which would otherwise only set again_ and return.
  running_ = false;
  if (kind_.slot == protocol::TokenRegistry::kOwnData) CloudSyncOccasion::DidRun(kind_.tag_key, complete);
  if (std::exchange(again_, false)) Run();
}

bool ForgetStoredCopies(storage::CloudRowProvider* provider, bool keep_tags) {
  std::vector<entity::CloudRow> rows;
  std::vector<std::string> deleted;
  if (!provider->GetByStatus(kAll, &rows)) return false;
  for (entity::CloudRow& row : rows) {
    if (row.Status == kDeleted) deleted.push_back(row.UID);
    // With `keep_tags` a kInStep row with t1 becomes kBeforeCloud with t1: if the next list lacks
    // it, DidAskForCopies puts it in step and DoDropDeleted deletes it. Without the tag it is
    // uploaded.
    row.Status = row.Status == kInStep || row.Status == kBeforeCloud ? kBeforeCloud : kChanged;
    if (!keep_tags) row.Etag.clear();
  }
  std::erase_if(rows, [&](const entity::CloudRow& row) { return std::ranges::count(deleted, row.UID) > 0; });
  return provider->Save(rows) && provider->Delete(deleted);
}

}  // namespace qx
