#include "engine/pages/small_pictures.h"

#include <deque>
#include <mutex>

#include "platform/base/worker_pool.h"
#include "platform/files/files.h"
#include "platform/window/small_image.h"

namespace qx {
namespace {

// Runs two of its tasks at a time, so that none of them holds a thread while it waits.
class Queue {
 public:
  void Post(platform::Task task) {
    constexpr int kAtOnce = 2;
    const std::lock_guard lock(lock_);
    waiting_.push_back(std::move(task));
    if (running_ < kAtOnce && platform::WorkerPool::Post([this] { Work(); })) ++running_;
  }

 private:
  void Work() {
    std::unique_lock lock(lock_);
    while (!waiting_.empty()) {
      platform::Task task = std::move(waiting_.front());
      waiting_.pop_front();
      lock.unlock();
      task();
      task = {};
      lock.lock();
    }
    --running_;
  }

  std::mutex lock_;
  std::deque<platform::Task> waiting_;
  int running_ = 0;
};

std::string MakeSmallPicture(const std::string& path, int edge) {
  constexpr int64_t kLongestFile = 64 << 20;
  const auto data = platform::ReadFile(path, kLongestFile);
  const platform::ImagePtr small = data ? platform::DecodeSmallImage(*data, edge) : nullptr;
  return small ? platform::EncodeImage(*small, platform::ImageType::kPng) : "";
}

}  // namespace

void AnswerSmallPicture(const platform::web::SchemeRequestPtr& request, const std::string& path, int edge) {
  static auto* const queue = new Queue;  // never destroyed: a thread may still be busy with it at the end
  queue->Post([request, path, edge] {
    if (request->cancelled()) return;
    std::string picture = MakeSmallPicture(path, edge);
    picture.empty() ? request->NotFound() : request->Answer("image/png", std::move(picture));
  });
}

}  // namespace qx
