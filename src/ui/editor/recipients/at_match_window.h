#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>

#include "ui/base/window_ex.h"
#include "ui/editor/recipients/match_list.h"
#include "ui/framework/rich_edit.h"

namespace ui {

// Who is meant by an "@" in a mail: one of its recipients, or anybody whom the typed text finds. It answers once, in a
// task, however it is closed. What is no contact is a name without an address, also an empty one.
class AtMatchWindow final : public WindowEx {
 public:
  using Candidates = std::map<std::string, std::string>;  // names, by address
  using ContactCallback = std::function<void(const qx::MatchContactResult& contact)>;
  using GroupCallback = std::function<void(const qx::GroupSearch::Groups::value_type& group)>;

  AtMatchWindow(Candidates candidates, ContactCallback contact_selected, GroupCallback group_selected);

  std::string GetWindowClassName() const override { return "AtMatchWindow"; }
  std::string GetSkinFolder() const override { return "mail_write_window"; }
  std::string GetSkinFile() const override { return "at_match_list/at_match_window.xml"; }
  void InitWindow() override;
  bool OnKey(const platform::KeyEvent& event) override;
  void OnFocus(bool focused) override;
  void OnClose() override;

 private:
  void OnTextChanged();
  void ShowCandidates();
  void DidMatch(const std::string& text, const RecipientMatches& matches);
  void ShowList();
  void Commit();  // the typed text itself
  void Answer(const MatchChoice& choice);

  const Candidates candidates_;
  ContactCallback contact_selected_;
  GroupCallback group_selected_;
  MatchHelper helper_;
  RichEdit* text_ = nullptr;
  ListBox* list_box_ = nullptr;
  std::optional<MatchList> list_;
};

// At this point of the screen. Null: it could not be made, and nobody is answered.
AtMatchWindow* CreateAtMatchWindow(WindowId owner, Point screen, AtMatchWindow::Candidates candidates,
                                   AtMatchWindow::ContactCallback contact_selected,
                                   AtMatchWindow::GroupCallback group_selected);

}  // namespace ui
