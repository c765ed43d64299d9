/*
 * Downloads pictures, checks that they can be decoded, and writes them to files. PhotoDownloads
 * keeps one entry per path and starts flows from its queue; a flow fetches on the UI thread, hands
 * decoding and writing to a picture task, and comes back to the main thread to finish. DidDownload
 * then removes the entry, starts the next flow and answers all who asked.
 */
#include "engine/people/photo_downloads.h"

#include <algorithm>

#include "entity/reading_number.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/http/url.h"
#include "platform/system/crash_mark.h"
#include "platform/window/small_image.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

constexpr int64_t kLargestPicture = 10 << 20, kMostPixels = 25'000'000;
constexpr size_t kMostRunning = 20;

// "": it cannot be shown.
std::string FitPicture(std::string data, int most_side) {
  const uint64_t number = entity::GetReadingNumber(data);
  if (platform::CrashMark::IsSuspect(number)) return {};
  // The mark lives until the function returns, so it spans both decodings and the encoding.
  const platform::CrashMark mark(number);
  const int side = most_side == 0 ? kMostPortraitSide : most_side;
  const platform::ImagePtr small = platform::DecodeSmallImage(data, side, kMostPixels);
  if (!small) return {};
  const auto is_still = [&] { return platform::DecodeImage(data, kMostPixels).frames.size() == 1; };
  // With most_side 0 the decoding only proves that the picture can be shown. Otherwise the bytes
  // are kept only for a still picture with both sides below the limit: at 200, one of 120 x 80
  // stays as it is, while a result 200 wide may have been shrunk and is written as PNG.
  const bool fits = most_side == 0 || (std::max(small->width(), small->height()) < side && is_still());
  return fits ? data : platform::EncodeImage(*small, platform::ImageType::kPng);
}

bool WritePicture(const std::string& path, std::string_view data) {
  const std::string folder = platform::FolderOf(path);
  if (platform::CreateFolder(folder)) return platform::WriteFile(path, data);
  LOG(ERROR) << "DownloadCreateDirectory Fail: " << folder;
  return false;
}

}  // namespace

DownloadPhotoFlow::DownloadPhotoFlow(std::string url, std::string path, int most_side, Callback callback)
    : url_(std::move(url)), path_(std::move(path)), most_side_(most_side), callback_(std::move(callback)) {}

void DownloadPhotoFlow::Start() {
  const auto url = platform::http::Url::Parse(url_);
  if (!url || (url->scheme() != "http" && url->scheme() != "https")) {
    // Posted, because StartWaiting still has this flow at the front of its queue, and the callback
    // destroys the flow.
    shared::PostTaskToMain(weak_.Bind([this] { Finish(false); }));
    return;
  }
  request_ = std::make_unique<http::URLRequest>(*url, http::Method::kGet);
  request_->SetFetcherSetupCallback([](http::Fetcher* fetcher) { fetcher->SetBodyLimit(kLargestPicture); });
  request_->SetCompletionCallback([this](http::Fetcher* fetcher) { DidFetch(fetcher); });
  request_->Start();
}

void DownloadPhotoFlow::DidFetch(http::Fetcher* fetcher) {
  if (fetcher->code() != 200) return Finish(false);
  // The task takes copies and a weak callback, as the flow may be dropped meanwhile. The file may
  // then still be written, but nobody is told.
  platform::PostPictureTask([path = path_, most_side = most_side_, data = fetcher->TakeBody(),
                             finish = weak_.Bind([this](bool written) { Finish(written); })]() mutable {
    const std::string picture = FitPicture(std::move(data), most_side);
    const bool written = !picture.empty() && WritePicture(path, picture);
    shared::PostTaskToMain([finish = std::move(finish), written]() mutable { finish(written); });
  });
}

void DownloadPhotoFlow::Finish(bool ok) {
  // The callback may destroy this object, so both it and the path are taken out of the members
  // first.
  std::exchange(callback_, {})(ok, std::string(path_));
}

void PhotoDownloads::Fetch(const std::string& url, const std::string& path, const std::string& asker, Callback callback,
                           int most_side) {
  Download& download = downloads_[path];
  download.askers[asker] = std::move(callback);
  // Later askers join the running download; its URL and most_side stay those of the first.
  if (download.flow) return;
  download.flow =
      std::make_unique<DownloadPhotoFlow>(url, path, most_side, std::bind_front(&PhotoDownloads::DidDownload, this));
  waiting_.push_back(download.flow.get());
  StartWaiting();
}

void PhotoDownloads::StartWaiting() {
  // Entries that do not wait are running: 25 entries with 5 waiting make 20, and no more are
  // started.
  while (!waiting_.empty() && downloads_.size() - waiting_.size() < kMostRunning) {
    waiting_.front()->Start();
    waiting_.pop_front();
  }
}

void PhotoDownloads::DidDownload(bool ok, const std::string& path) {
  // Taken out before the callbacks run, so that one of them can fetch the same path anew. The node
  // also keeps the flow alive until this returns, since the call comes from inside it.
  const auto finished = downloads_.extract(path);
  StartWaiting();
  for (const auto& [asker, callback] : finished.mapped().askers) callback(ok ? path : "");
}

}  // namespace qx
