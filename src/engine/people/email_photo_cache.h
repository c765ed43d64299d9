#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "engine/people/image_bucket.h"
#include "engine/people/photo_downloads.h"
#include "engine/people/portrait_service.h"
#include "entity/portrait.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"

namespace qx {

// Which address has which portrait: in memory, in app.db, and asked of the service again from time to time. Answers go
// to the photo observers, with the address in lower case. UI thread.
class EmailPhotoCache {
 public:
  EmailPhotoCache(const win::ImageBucket* bucket, PhotoDownloads* downloads) : bucket_(bucket), downloads_(downloads) {}

  void Request(const std::string& address);
  const entity::HeadPortraitData* Find(const std::string& address) const;  // null: not asked for in this run
  void ApplyUpdates(const std::vector<PhotoUpdate>& updates);              // those that were learnt elsewhere
  void Save();                                                             // else it happens by itself, a little later

 private:
  using Entry = entity::HeadPortraitData;
  void QueryDatabase();
  void DidQueryDatabase(const std::string& address, const std::vector<Entry>& rows);
  template <class Event>
  void Answer(Event event, const Entry& entry);
  void NoteUse(Entry* entry);
  void QueryService();
  void DidQueryService(bool ok, const std::vector<PhotoUpdate>& portraits);
  bool Apply(const PhotoUpdate& update, Entry* entry);
  void ProvideFile(const Entry& entry);
  void MarkDirty(const std::string& address);

  const win::ImageBucket* const bucket_;
  PhotoDownloads* const downloads_;
  std::map<std::string, Entry> index_;
  std::set<std::string> to_read_, reading_, to_query_, querying_, dirty_;
  platform::Timer save_timer_;
  platform::WeakBinder weak_;
};

}  // namespace qx
