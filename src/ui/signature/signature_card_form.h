#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "entity/signature.h"
#include "model/notify/delegates.h"
#include "ui/framework/box.h"

namespace ui {

class RichEdit;

// The fields of a card signature: a service makes the text of them, from the chosen template. UI thread.
class SignatureCardForm final : public VBox {
 public:
  static constexpr int kMostExtraLines = 6;  // that the user adds; a card may have more

  explicit SignatureCardForm(std::function<void()> changed) : changed_(std::move(changed)) {}
  void SetCard(const entity::SignatureAvatar& card);
  entity::SignatureAvatar GetCard() const;  // without id and text
  bool IsComplete() const;                  // it has a name
  void TakeFocus();

 private:
  void DoInit() override;
  void AddLine(const std::string& text, bool by_user);
  void ChooseAvatar();

  const std::function<void()> changed_;
  std::string avatar_;  // its web address
  int lines_ = 0;
  notify::PhotoNotificationDelegate photos_;
};

// The templates of cards, by number and the address of their picture: those that the service names, else the two that
// it has always had. Empty: there is no service.
std::vector<std::pair<std::string, std::string>> GetSignatureTemplates();

}  // namespace ui
