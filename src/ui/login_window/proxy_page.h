#pragma once

#include <functional>
#include <map>

#include "protocol/proxy/custom_proxy.h"
#include "ui/framework/box.h"

namespace ui {

class ListBox;
class RichEdit;

// The page of the login window on which the user names a proxy, before there is an account whose server could be
// reached. "btn_proxy_cancel" is the window's.
class ProxyPage : public VBox {
 public:
  void Open();  // with the proxies that the user has named before
  void SetAppliedCallback(std::function<void()> applied) { applied_ = std::move(applied); }

 protected:
  void DoInit() override;

 private:
  void ChooseType(int type);
  void KeepFields();  // what is typed belongs to the type that is chosen
  void ShowFields();
  void UpdateButtons();
  void Verify();
  void DidVerify(int result);
  void Apply();
  void SetBusy(bool busy);

  int type_ = 0;
  std::map<int, proxy::CustomProxy> proxies_;  // by type
  RichEdit *server_ = nullptr, *port_ = nullptr, *user_ = nullptr, *password_ = nullptr;
  std::function<void()> applied_;
};

}  // namespace ui
