#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "model/notify/delegates.h"
#include "platform/base/ascii.h"
#include "ui/framework/list_box.h"

namespace ui {

// One address: marked when the client has its account, else a click offers to add it.
class AddCloudEmailItem final : public ButtonBox {
 public:
  using AddCallback = std::function<void(const std::string& address)>;

  // Once it is in a window.
  void SetEmail(const std::string& address, bool added);
  void SetAdded(bool added);
  void SetStripe(bool on);
  void SetAddCallback(AddCallback callback);  // without one the row offers nothing

 private:
  void DoInit() override;
  bool IsTabStop() const override { return add_button_->IsVisible(); }

  Label* label_ = nullptr;
  Control *verified_ = nullptr, *add_button_ = nullptr;
  AddCallback add_;
  std::string address_;
  bool added_ = false;
};

// Offers the addresses that the cloud account knows as accounts of the client. Letter case makes no other address.
class AddCloudEmailPage final : public VBox {
 public:
  // Those that have an account come first. False: none is left to add.
  bool Refresh(const std::vector<std::string>& addresses);
  void Clear();

 private:
  void DoInit() override;
  void AddRow(const std::string& address, bool added);
  void LayoutRows();
  void LogIn(const std::string& address);  // "": any other one
  void DidLogIn(const std::string& requested, const std::string& address);
  void OnAccountAdded(int64_t account);

  ListBox* list_ = nullptr;
  std::map<std::string, AddCloudEmailItem*, platform::LessIgnoringCase> rows_;
  notify::AccountNotificationDelegate accounts_;
};

}  // namespace ui
