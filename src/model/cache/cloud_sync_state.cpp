/*
 * Tracks one group of settings through upload and download and joins changes of both sides against
 * the last state they shared. Upload() puts the settings in sent, DidUpload() turns them into
 * base, and DidDownload() merges and starts over with the server's copy as base. ToJson() and
 * Read() carry this over a restart.
 */
#include "model/cache/cloud_sync_state.h"

#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/merge_settings.h"
#include "platform/base/log.h"
#include "platform/base/time.h"

namespace cache {

shared::Json CloudSyncState::DidDownload(const std::string& tag, const shared::Json& ours, const shared::Json& theirs) {
  // Has to be asked before base is changed below, because it compares with the base of the last
  // upload.
  const bool crossed = HasCrossed(theirs);
  const bool is_first = was_left || (sync_tag.empty() && sent.IsNull());
  base = AddTaken(base, sent, theirs);
  if (was_lost) {
    base = KeepCommon(base, base, theirs);
  } else if (is_first) {
    base = KeepCommon(base, ours, GetAppCloudCache()->IsFormerAccount() ? base : theirs);
  }
  // With changes waiting here, or after a loss, our settings are merged in. If the download
  // crossed a finished upload, base is what we sent, so it is joined with theirs over previous.
  // Otherwise theirs is taken as it is.
  shared::Json joined = MustUpload() || was_lost ? MergeSettings(base, ours, theirs)
                        : crossed                ? MergeSettings(previous, theirs, base)
                                                 : theirs;
  // If joined has x and y but theirs only x, the group must go up again; with theirs as the new
  // base, y still counts as changed here. All of this is worked out before the assignment resets
  // the other fields.
  const bool must_upload = joined != theirs || (MustUpload() && base.IsNull());
  *this = {.sync_tag = tag, .sync_status = must_upload ? kChanged : kSynchronised, .base = theirs};
  return joined;
}

// Who changes a group knowing our upload needs longer: both sides wait before they synchronise. Only who joins mail
// rules answers at once.
bool CloudSyncState::HasCrossed(const shared::Json& theirs) const {
  constexpr int64_t kCrossingMs = 20'000;
  // An upload at tick 5000 counts as crossed up to tick 24999, no longer at 25000.
  const bool may_have_crossed = uploaded_at != 0 && platform::TicksMs() - uploaded_at < kCrossingMs;
  return may_have_crossed && !HasSentRule(previous, base, theirs);
}

void CloudSyncState::DidUpload(const std::string& tag) {
  sync_tag = tag;
  // Shifts by one place: with base A and sent B, previous becomes A, base B and sent null.
  previous = std::exchange(base, std::exchange(sent, {}));
  uploaded_at = platform::TicksMs();
  was_lost = false;
  if (sync_status == kUploading) sync_status = kSynchronised;
}

// Dropping the tag makes any tag that is not empty count as new at the next login. An upload under
// way becomes kChanged, so it is sent again.
void CloudSyncState::ForgetCopy() {
  *this = {.sync_status = MustUpload() ? kChanged : kIdle,
           .base = base,
           .sent = sent,
           .previous = previous,
           .was_left = !base.IsNull(),
           .was_lost = was_lost};
}

std::vector<shared::Json> CloudSyncState::GetCommon(const shared::Json& theirs) const {
  std::vector<shared::Json> common = {base, sent, previous};
  for (shared::Json& each : common) {
    if (was_lost) each = KeepCommon(each, each, theirs);
  }
  return common;
}

void CloudSyncState::Upload(qx::CloudSettingsRequester* requester, int64_t account, int kind,
                            const std::string& address, const shared::Json& settings) {
  sync_status = settings.IsNull() ? kIdle : kUploading;
  // Kept until the answer comes, as DidUpload() makes it the base.
  sent = settings;
  was_left = false;
  if (!settings.IsNull()) requester->Upload(account, kind, address, shared::JsonWrite(settings), sync_tag);
}

// Leaves out uploaded_at, so a state read back after a restart never counts as crossed.
shared::Json CloudSyncState::ToJson() const {
  shared::Json state = shared::Json::Object{{"SyncStatus", sync_status}, {"SyncTag", sync_tag}};
  if (!base.IsNull()) state.Set("Base", base);
  if (!sent.IsNull()) state.Set("Sent", sent);
  if (!previous.IsNull()) state.Set("Previous", previous);
  if (was_left) state.Set("WasLeft", true);
  if (was_lost) state.Set("WasLost", true);
  return state;
}

// Meant for a fresh state: a field that ToJson() left out as null would otherwise keep its old
// value.
void CloudSyncState::Read(const shared::Json& value) {
  value.Get("SyncStatus", &sync_status);
  value.Get("SyncTag", &sync_tag);
  value.Get("WasLeft", &was_left);
  value.Get("WasLost", &was_lost);
  if (const shared::Json* const stored = value.Find("Base")) base = *stored;
  if (const shared::Json* const stored = value.Find("Sent")) sent = *stored;
  if (const shared::Json* const stored = value.Find("Previous")) previous = *stored;
}

shared::Json ReadStoredObject(std::string_view text, const char* reader) {
  if (text.empty()) return {};
  shared::Json value = shared::JsonRead(text);
  if (value.IsObject()) return value;
  // Logs the length only, which keeps the stored settings out of the log.
  LOG(ERROR) << reader << ": Not dictionary json, " << text.size() << " bytes";
  return {};
}

}  // namespace cache
