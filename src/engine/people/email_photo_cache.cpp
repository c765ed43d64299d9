/*
 * Answers requests for portraits from an index in memory and fills it in stages: the database
 * first, then the portrait service, then a download of the picture. Addresses wait in to_read_ and
 * reading_ for the database and in to_query_ and querying_ for the service, so that one is not
 * asked for twice at a time. Observers hear of each stage. Changed entries gather in dirty_ and
 * are written together. Addresses are keys in small letters throughout.
 */
#include "engine/people/email_photo_cache.h"

#include "model/notify/notification_center.h"
#include "platform/base/ascii.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "shared/thread_manager.h"
#include "storage/app/head_portrait_provider.h"
#include "storage/app/main_storage.h"

namespace qx {
namespace {

using Observer = notify::PhotoNotification::Observer;

constexpr int64_t kSaveDelayMs = 15000;

notify::PhotoNotification* Observers() {
  return notify::PhotoNotification::GetList();
}

storage::HeadPortraitProvider* GetProvider() {
  return storage::MainStorage::GetInstance()->head_portrait_provider();
}

}  // namespace

// A file that is missing is announced when it has come.
template <class Event>
void EmailPhotoCache::Answer(Event event, const Entry& entry) {
  const std::string path = entry.Url.empty() ? "" : bucket_->GetPath(entry.Url, 0);
  if (path.empty() || platform::PathExists(path)) return Observers()->Notify(event, false, entry.Email, path);
  ProvideFile(entry);
}

void EmailPhotoCache::Request(const std::string& any_case) {
  const std::string address = platform::ToLowerAscii(any_case);
  if (address.empty()) return;
  if (const auto found = index_.find(address); found != index_.end()) {
    Answer(&Observer::OnPhotoRequested, found->second);
    NoteUse(&found->second);
    return QueryService();
  }
  // True tells observers that the answer is still open; Answer passes false.
  Observers()->Notify(&Observer::OnPhotoRequested, true, address, std::string());
  // Only the first waiting address posts the task: three new ones in a row share one read. Those
  // being read or waiting already are skipped.
  if (reading_.contains(address) || !to_read_.insert(address).second || to_read_.size() > 1) return;
  shared::PostTaskToMain(weak_.Bind([this] { QueryDatabase(); }));
}

const entity::HeadPortraitData* EmailPhotoCache::Find(const std::string& address) const {
  const auto found = index_.find(platform::ToLowerAscii(address));
  return found == index_.end() ? nullptr : &found->second;
}

void EmailPhotoCache::ApplyUpdates(const std::vector<PhotoUpdate>& updates) {
  for (const PhotoUpdate& update : updates) {
    const std::string address = platform::ToLowerAscii(update.address);
    if (address.empty()) continue;
    // UpdateTime -1 lets even an update of time 0 count as newer. RequestTime is now, since the
    // service need not be asked for what has just come.
    const Entry fresh{.Email = address, .UpdateTime = -1, .RequestTime = platform::NowSeconds()};
    Entry& entry = index_.try_emplace(address, fresh).first->second;
    Apply(update, &entry);
    // Also done when the update was not newer, in case the file has been lost.
    if (entry.Url.empty() || !platform::PathExists(bucket_->GetPath(entry.Url, 0))) ProvideFile(entry);
  }
  Save();
}

void EmailPhotoCache::Save() {
  save_timer_.Stop();
  std::vector<Entry> rows;
  // at() throws for an unknown address, so only addresses in the index may be marked dirty.
  // exchange empties the set, and later changes start a new one.
  for (const std::string& address : std::exchange(dirty_, {})) rows.push_back(index_.at(address));
  if (rows.empty()) return;
  shared::PostTaskToDb([rows = std::move(rows)] {
    if (storage::HeadPortraitProvider* provider = GetProvider()) provider->Save(rows);
  });
}

// What a list asks for at once is read together, so that the service is asked for all of it together, too.
void EmailPhotoCache::QueryDatabase() {
  using Rows = std::map<std::string, std::vector<Entry>>;
  // Must come before the exchange below empties to_read_, or a second request would read the same
  // addresses again.
  reading_.insert(to_read_.begin(), to_read_.end());
  shared::PostTaskForResult(
      shared::QX_DB,
      [addresses = std::exchange(to_read_, {})] {
        Rows rows;
        storage::HeadPortraitProvider* const provider = GetProvider();
        for (const std::string& address : addresses) {
          // Creates a row list even when nothing is found, so that each address comes back and
          // leaves reading_.
          std::vector<Entry>& found = rows[address];
          if (provider) provider->Get(address, &found);
        }
        return rows;
      },
      weak_.Bind([this](const Rows& rows) {
        for (const auto& [address, found] : rows) DidQueryDatabase(address, found);
        QueryService();
      }));
}

void EmailPhotoCache::DidQueryDatabase(const std::string& address, const std::vector<Entry>& rows) {
  reading_.erase(address);
  // An entry that ApplyUpdates has made during the read stays; the row from the database may be
  // older.
  const auto [found, is_new] = index_.try_emplace(address, rows.empty() ? Entry() : rows.front());
  Entry& entry = found->second;
  entry.Email = address;
  if (is_new && rows.empty()) {
    // Nothing is known yet, so the answer stays open; NoteUse then lines the address up for the
    // service if it is due.
    Observers()->Notify(&Observer::OnPhotoLoaded, true, address, std::string());
  } else {
    Answer(&Observer::OnPhotoLoaded, entry);
  }
  NoteUse(&entry);
}

void EmailPhotoCache::NoteUse(Entry* entry) {
  entry->AccessTime = platform::NowSeconds();
  ++entry->Weight;
  MarkDirty(entry->Email);
  if (!PortraitService::GetInstance()->query_addresses || !IsPortraitQueryDue(entry->RequestTime)) return;
  if (!querying_.contains(entry->Email)) to_query_.insert(entry->Email);
}

// One query at a time; what is asked for meanwhile goes together in the next, unless the user wants no portraits then.
void EmailPhotoCache::QueryService() {
  if (!querying_.empty()) return;
  std::erase_if(to_query_, [this](const auto& address) { return !IsPortraitQueryDue(index_.at(address).RequestTime); });
  if (to_query_.empty()) return;
  // querying_ is empty here, so the swap also leaves to_query_ empty for what comes next.
  querying_.swap(to_query_);
  for (const std::string& address : querying_) {
    // Noted before the answer, so that a failed query is not repeated at once but waits until it
    // is due again.
    index_.at(address).RequestTime = platform::NowSeconds();
    MarkDirty(address);
  }
  PortraitService::GetInstance()->query_addresses(
      std::vector(querying_.begin(), querying_.end()),
      weak_.Bind([this](bool ok, const std::vector<PhotoUpdate>& portraits) { DidQueryService(ok, portraits); }));
}

void EmailPhotoCache::DidQueryService(bool ok, const std::vector<PhotoUpdate>& portraits) {
  std::map<std::string, PhotoUpdate> updates;
  if (ok) {  // whom the service does not mention has no portrait
    // Blank updates with the present time come first; portraits in the answer then replace theirs.
    // After a failure there are no blanks, and known pictures stay.
    for (const std::string& address : querying_) updates[address].update_time = platform::NowSeconds();
  }
  for (const PhotoUpdate& portrait : portraits) updates[platform::ToLowerAscii(portrait.address)] = portrait;
  for (const auto& [address, update] : updates) {
    const auto found = index_.find(address);
    if (found == index_.end() || !Apply(update, &found->second)) continue;
    ProvideFile(found->second);
  }
  // Must be empty before the next line, or QueryService would return at once and the waiting
  // addresses would stay.
  querying_.clear();
  QueryService();
}

// False: it is not newer. The time is that of the picture: one that the service left out for a while comes back with
// its old one.
bool EmailPhotoCache::Apply(const PhotoUpdate& update, Entry* entry) {
  // An entry emptied at 500 takes a picture of time 300 again; one that still has a url refuses
  // it.
  const bool is_back = entry->Url.empty() && !update.url.empty();
  if (update.update_time <= entry->UpdateTime && !is_back) return false;
  const std::string old_url = std::exchange(entry->Url, update.url);
  entry->LUrl = update.large_url;
  entry->UpdateTime = update.update_time;
  MarkDirty(entry->Email);
  if (!old_url.empty()) {
    // The old file has to go even if the url is the same, or ProvideFile would find it and
    // announce the old picture.
    bucket_->Remove(old_url);
    Observers()->Notify(&Observer::OnPhotoChanged, entry->Email);
  }
  return true;
}

void EmailPhotoCache::ProvideFile(const Entry& entry) {
  // Holds a copy of the address, since the download may end long after this call.
  const auto tell = [address = entry.Email](const std::string& path) {
    Observers()->Notify(&Observer::OnPhotoReady, address, path);
  };
  const std::string path = entry.Url.empty() ? "" : bucket_->GetPath(entry.Url, 0);
  if (path.empty() || platform::PathExists(path)) return tell(path);
  downloads_->Fetch(entry.Url, path, entry.Email, tell, kMostPortraitSide);
}

void EmailPhotoCache::MarkDirty(const std::string& address) {
  dirty_.insert(address);
  // A running timer is not started anew, so steady changes cannot put off the saving: the first
  // waits 15 seconds at most, and the others go with it.
  if (!save_timer_.IsRunning()) save_timer_.Start(kSaveDelayMs, [this] { Save(); });
}

}  // namespace qx
