#pragma once

#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "platform/base/weak.h"
#include "protocol/http/url_request.h"

namespace qx {

// Fetches a picture into a file, which appears whole or not at all. http and https only, 10 MB at most, and only what
// can be shown. UI thread.
class DownloadPhotoFlow {
 public:
  using Callback = std::function<void(bool ok, const std::string& path)>;  // it may destroy the flow
  // most_side: a picture that is wider or higher is stored smaller; 0: as it comes.
  DownloadPhotoFlow(std::string url, std::string path, int most_side, Callback callback);
  void Start();  // answers later, never at once; dropping the object cancels without an answer

 private:
  void DidFetch(http::Fetcher* fetcher);
  void Finish(bool ok);

  const std::string url_, path_;
  const int most_side_;
  Callback callback_;
  std::unique_ptr<http::URLRequest> request_;
  platform::WeakBinder weak_;
};

// Enough for every place that shows a portrait, and read in no time while a list scrolls.
inline constexpr int kMostPortraitSide = 200;

// All downloads of the photo cache: one for each file, twenty at a time, the others in their order. UI thread.
class PhotoDownloads {
 public:
  using Callback = std::function<void(const std::string& path)>;  // "": it failed
  // `asker`: who asks again under the same name while the file is on its way hears of it once.
  void Fetch(const std::string& url, const std::string& path, const std::string& asker, Callback callback,
             int most_side = 0);

 private:
  struct Download {
    std::unique_ptr<DownloadPhotoFlow> flow;
    std::map<std::string, Callback> askers;
  };
  void StartWaiting();
  void DidDownload(bool ok, const std::string& path);

  std::map<std::string, Download> downloads_;  // by path
  std::deque<DownloadPhotoFlow*> waiting_;
};

}  // namespace qx
