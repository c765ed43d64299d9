#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "ui/editor/recipients/match_helper.h"
#include "ui/framework/list_box.h"

namespace ui {

// Who a row stands for.
struct MatchChoice {
  qx::MatchContactResult contact;
  qx::GroupSearch::Groups::value_type group;  // null: it is one address
  bool recent = false;
  bool is_mail_group = false;
};

class MatchItem final : public ListContainerElement {
 public:
  MatchItem(MatchChoice choice, std::string skin);
  const MatchChoice& GetChoice() const { return choice_; }
  Control* GetDeleteButton() const { return delete_; }  // null: the skin has none

 protected:
  void DoInit() override;

 private:
  void ShowDeleteButton(bool hovered);

  const MatchChoice choice_;
  const std::string skin_;
  Control* recent_ = nullptr;
  Control* delete_ = nullptr;
};

// Fills a list with the people whom a typed text could mean, and leads through it. The selected row is the one that
// Return takes. Rows react to a press, as their window has no focus.
class MatchList {
 public:
  using ChooseCallback = std::function<void(const MatchChoice& choice)>;
  enum Order { kGroupsFirst, kContactsFirst };

  MatchList(ListBox* list, std::string skin, ChooseCallback choose);
  void SetDeleteCallback(std::function<void(const std::string& address)> deleted) { deleted_ = std::move(deleted); }

  void ShowMatches(const RecipientMatches& matches, Order order);
  void ShowContacts(const std::vector<qx::MatchContactResult>& contacts);
  void ShowAddresses(const std::vector<std::string>& addresses);
  void Clear() { list_->RemoveAll(); }

  // The first row that begins with the text, else the first person: a mail to one must not go to many because their
  // group has the letters somewhere in its name. None when the text is an address itself, but no row has it: who typed
  // it whole means nobody else.
  void SelectFor(const std::string& typed);
  void SelectNone() { list_->SelectItem(-1, false, false); }
  void Move(int step);    // past the headings
  bool ChooseSelected();  // false: none is
  int GetHeight() const;  // of all rows, in pixels

 private:
  void AddLabel(const std::string& name, const std::string& text_id);
  void AddRow(MatchChoice choice);
  void AddMailGroups(std::vector<entity::QunProfile> groups);
  void AddGroups(const qx::GroupSearch::Groups& groups);
  void AddContacts(const RecipientMatches& matches);
  void DeleteRow(MatchItem* row);

  ListBox* const list_;
  const std::string skin_;
  const ChooseCallback choose_;
  std::function<void(const std::string&)> deleted_;
};

std::string GetMatchText(const qx::MatchContactResult& contact);  // "Name <address>", or the address alone

}  // namespace ui
