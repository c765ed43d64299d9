#pragma once

#include <string>

#include "engine/cloud/qun_service.h"
#include "ui/base/form_window.h"
#include "ui/framework/weak_callback.h"

namespace ui {

class ComboBox;
class RichEdit;

// What the forms for a new group and for joining one have in common: the account for which it is, the group's address
// and the user's name there. One that was sent waits for its answer.
class QunForm : public FormWindow {
 protected:
  QunForm(const char* name, const char* skin);

  Control* CreateControl(const std::string& element) override;
  void InitWindow() override;
  void OnClick(const std::string& name) override;

  virtual bool IsComplete() const;
  virtual void Send(const std::string& account) = 0;

  std::string GetTypedText(const char* field) const;
  std::string GetQunAddress() const;  // whole
  std::string GetMyName(const std::string& account) const;
  void ShowFault(const char* field, const char* label, const std::string& text);  // "": it is right again
  void LetCorrect(const char* field);
  bool CheckAddress();  // false: the user is told what is wrong
  void SetBusy(bool busy);
  void UpdateButton();

 private:
  void FillAccounts();

  ComboBox* accounts_ = nullptr;
  bool busy_ = false;
};

class CreateQunWindow final : public QunForm {
 public:
  static constexpr char kName[] = "CreateQunWindow";
  CreateQunWindow() : QunForm(kName, "create_qun_window.xml") {}

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  bool IsComplete() const override;
  void Send(const std::string& account) override;
  void CreateQun(const std::string& account, const std::string& avatar);
  void DidCreate(const shared::ErrorPtr& error, const std::string& address);

  std::string avatar_file_;
};

class JoinToQunWindow final : public QunForm {
 public:
  static constexpr char kName[] = "JoinToQunWindow";
  JoinToQunWindow() : QunForm(kName, "join_to_qun_window.xml") {}

 private:
  void InitWindow() override;
  void Send(const std::string& account) override;
  void DidApply(const shared::ErrorPtr& error);
};

void ShowCreateQunWindow(WindowId owner);
void ShowJoinToQunWindow(WindowId owner);

// What is wrong with the name of a group, for the user. "": nothing. An empty name is right.
std::string CheckQunName(const std::string& name);

}  // namespace ui
