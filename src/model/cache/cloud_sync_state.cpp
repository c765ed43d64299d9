#include "model/cache/cloud_sync_state.h"

#include "platform/base/log.h"

namespace cache {

void CloudSyncState::DidUpload(const std::string& tag) {
  sync_tag = tag;
  if (sync_status == kUploading) sync_status = kSynchronised;
}

void CloudSyncState::Upload(qx::CloudSettingsRequester* requester, int64_t account, int kind,
                            const std::string& address, const shared::Json& settings) {
  sync_status = settings.IsNull() ? kIdle : kUploading;
  if (!settings.IsNull()) requester->Upload(account, kind, address, shared::JsonWrite(settings), sync_tag);
}

shared::Json CloudSyncState::ToJson() const {
  return shared::Json::Object{{"SyncStatus", sync_status}, {"SyncTag", sync_tag}};
}

void CloudSyncState::Read(const shared::Json& value) {
  value.Get("SyncStatus", &sync_status);
  value.Get("SyncTag", &sync_tag);
}

shared::Json ReadStoredObject(std::string_view text, const char* reader) {
  if (text.empty()) return {};
  shared::Json value = shared::JsonRead(text);
  if (value.IsObject()) return value;
  LOG(ERROR) << reader << ": Not dictionary json: " << text;
  return {};
}

}  // namespace cache
