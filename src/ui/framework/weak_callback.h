#pragma once

#include <memory>
#include <utility>

#include "platform/base/weak.h"

namespace ui {

using WeakFlag = std::weak_ptr<const void>;  // alive as long as the object that gave it

// Base of what hands out callbacks: controls, windows, animations. A callback does nothing and answers a default value
// once its object is gone.
class SupportWeakCallback {
 public:
  SupportWeakCallback() = default;
  virtual ~SupportWeakCallback() = default;
  WeakFlag GetWeakFlag() { return binder_.token(); }
  template <class F>
  auto ToWeakCallback(F callable) {
    return binder_.Bind(std::move(callable));
  }

 protected:
  platform::WeakBinder binder_;
};

// Member that groups callbacks which end together, such as those of one timer.
class WeakCallbackFlag : public SupportWeakCallback {
 public:
  void Cancel() { binder_.Invalidate(); }
  WeakFlag CancelAndGetWeakFlag() {
    Cancel();
    return GetWeakFlag();
  }
  bool HasUsed() const { return binder_.in_use(); }  // something was handed out since, and not cancelled
};

// A pointer that becomes null when its object goes.
template <class T>
class WeakReference {
 public:
  WeakReference() = default;
  WeakReference(T* object) : object_(object) {
    if (object) flag_ = object->GetWeakFlag();
  }
  T* get() const { return flag_.expired() ? nullptr : object_; }
  T* operator->() const { return get(); }
  explicit operator bool() const { return get() != nullptr; }

 private:
  T* object_ = nullptr;
  WeakFlag flag_;
};

}  // namespace ui
