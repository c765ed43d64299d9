#pragma once

#include <functional>

#include "platform/base/observer_list.h"
#include "shared/thread_check.h"

namespace notify {

// The observers of one source of events, called in the order in which they came. An observer is a struct with a
// function for each event; one that is not set ignores it. UI thread.
template <class AnObserver>
class NotificationList {
 public:
  using Observer = AnObserver;
  void AddObserver(Observer* observer) {
    shared::CheckThread(shared::QX_MAIN);
    observers_.Add(observer);
  }
  void RemoveObserver(Observer* observer) {
    shared::CheckThread(shared::QX_MAIN);
    observers_.Remove(observer);
  }
  // Notify(&Observer::OnMailsMoved, mails)
  template <class... Parameters, class... Args>
  void Notify(std::function<void(Parameters...)> Observer::*event, const Args&... args) {
    shared::CheckThread(shared::QX_MAIN);
    observers_.Notify([&](Observer& observer) {
      // A copy runs: it may replace itself or delete its observer.
      if (const auto function = observer.*event) function(args...);
    });
  }

 private:
  platform::ObserverList<Observer> observers_;
};

}  // namespace notify
