#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "model/cache/cloud_settings_requester.h"
#include "shared/json.h"

namespace cache {

// How one group of settings stands to its copy in the cloud account.
struct CloudSyncState {
  enum Status : int32_t { kIdle, kChanged, kUploading, kSynchronised };

  bool MustUpload() const { return sync_status == kChanged || sync_status == kUploading; }
  bool IsNew(const std::string& tag) const { return !tag.empty() && tag != sync_tag; }
  // What came from there, joined with what was changed here since both sides had the same. The latter still has to go,
  // also when it went at the same time as this came: then the server has only one of the two changes.
  shared::Json DidDownload(const std::string& tag, const shared::Json& ours, const shared::Json& theirs);
  void DidUpload(const std::string& tag);  // what has changed meanwhile still has to go
  // After a logout. The next login joins what was changed here meanwhile to what is there. It deletes nothing there,
  // and here only what has been deleted in the same cloud account. What may have arrived there stays known.
  void ForgetCopy();
  // What both sides have had, or may have had, since the last download. theirs: what has come from there.
  std::vector<shared::Json> GetCommon(const shared::Json& theirs) const;
  // `settings` null: there is nothing to send.
  void Upload(qx::CloudSettingsRequester* requester, int64_t account, int kind, const std::string& address,
              const shared::Json& settings);

  shared::Json ToJson() const;
  void Read(const shared::Json& value);  // what is missing stays

  std::string sync_tag;  // the server's version of the group; "": never synchronised
  int32_t sync_status = kIdle;
  shared::Json base;        // what both sides had last; null: not known
  shared::Json sent;        // is on its way, or nobody knows whether it has arrived
  shared::Json previous;    // the base before the last upload
  int64_t uploaded_at = 0;  // ticks; 0: not in this run of the client
  bool was_left = false;    // the user has logged out since they had the base
  // The cloud account has lost the group since then, with the address: what it lacks was not deleted there.
  bool was_lost = false;

 private:
  bool HasCrossed(const shared::Json& theirs) const;
};

// Of a stored text. Null: it is empty, or no object, which is logged under that name.
shared::Json ReadStoredObject(std::string_view text, const char* reader);

}  // namespace cache
