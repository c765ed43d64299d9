#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "engine/cloud/velmark_core.h"
#include "shared/error.h"
#include "ui/framework/weak_callback.h"

namespace ui {

class WindowEx;

// Before large files go to the space of an enterprise account its web session has to be there, for which the user may
// have to type a code that comes by SMS. What keeps him from it he is told here. UI thread.
class VelmarkCheck final : public SupportWeakCallback {
 public:
  static constexpr char kErrorDomain[] = "Velmark";
  using Callback = std::function<void(const shared::ErrorPtr& error)>;

  explicit VelmarkCheck(WindowEx* window) : window_(window) {}
  void Run(int64_t account, Callback done);  // one at a time. At once for the accounts of others

 private:
  void AskForSms(int64_t account, const std::string& url, const std::string& marker, const std::string& cookies);
  void AskToSwitchOn();
  void ShowFailure(const std::string& message);
  void Tell(const std::string& text, const std::string& page);  // page: that helps; "": none
  void Finish(const char* error);                               // null: none

  WindowEx* const window_;
  Callback done_;
  std::unique_ptr<qx::VelmarkLoginObserver> observer_;
};

}  // namespace ui
