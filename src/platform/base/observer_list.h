#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/base/task_runner.h"

namespace platform {

// Not owned, one thread. Observers may add and remove during a call, themselves too; new ones are called as well.
template <class T>
class ObserverList {
 public:
  ObserverList() = default;
  ObserverList(const ObserverList&) = delete;
  ~ObserverList() { std::fill(list_->observers.begin(), list_->observers.end(), nullptr); }

  void Add(T* observer) {  // once
    auto& all = list_->observers;
    if (std::find(all.begin(), all.end(), observer) == all.end()) all.push_back(observer);
  }
  void Remove(T* observer) {
    auto& all = list_->observers;
    auto found = std::find(all.begin(), all.end(), observer);
    if (found == all.end()) return;
    if (list_->calls == 0) {
      all.erase(found);
    } else {
      *found = nullptr;
    }
  }
  template <class F>
  void Notify(F&& call) {     // call(T&), in the order of adding
    const auto list = list_;  // an observer may destroy this object
    ++list->calls;
    for (size_t i = 0; i < list->observers.size(); ++i) {
      if (T* observer = list->observers[i]) call(*observer);
    }
    if (--list->calls == 0) std::erase(list->observers, nullptr);
  }
  bool empty() const {
    return std::all_of(list_->observers.begin(), list_->observers.end(), [](T* observer) { return !observer; });
  }

 private:
  struct List {
    std::vector<T*> observers;
    int calls = 0;
  };
  const std::shared_ptr<List> list_ = std::make_shared<List>();
};

// Any thread. Each observer is called in a task on the thread that added it, and not after Remove there.
template <class T>
class SharedObserverList {
 public:
  void Add(T* observer) {
    std::lock_guard guard(lock_);
    for (const auto& entry : entries_) {
      if (entry->observer == observer) return;
    }
    entries_.push_back(std::make_shared<Entry>(observer, TaskRunner::Current()));
  }
  void Remove(T* observer) {
    std::lock_guard guard(lock_);
    std::erase_if(entries_, [observer](const auto& entry) {
      if (entry->observer != observer) return false;
      entry->observer = nullptr;
      return true;
    });
  }
  void Notify(std::function<void(T&)> call) {
    std::lock_guard guard(lock_);
    for (const auto& entry : entries_) {
      // The entry changes on the observer's own thread only, so the task may look at it without the lock.
      if (entry->runner) {
        entry->runner->Post([entry, call] {
          if (entry->observer) call(*entry->observer);
        });
      }
    }
  }

 private:
  struct Entry {
    std::atomic<T*> observer;
    std::shared_ptr<TaskRunner> runner;
  };
  std::mutex lock_;
  std::vector<std::shared_ptr<Entry>> entries_;
};

}  // namespace platform
