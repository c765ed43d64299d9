#pragma once

// ShowContactWindow shows or adds somebody, ShowContactSimpleWindow is the card beside the pointer. ContactEditView
// edits a card in place and writes only the lines whose text was changed. Groups are changed through GroupFactory
// alone. Files of other programs come in through engine/contacts/contact_import.h; what they may look like is known in
// contact_files.cpp.
//
// The contacts tab has groups, the list (contact_list.h, virtual, sorted on another thread) and the card that is read
// and edited (contact_edit_view.h). It follows the contacts cache; what comes in one burst is shown once.

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "entity/search_hit.h"
#include "model/notify/delegates.h"
#include "platform/base/timer.h"
#include "ui/base/mail_qun_tab.h"
#include "ui/base/tab_pages.h"
#include "ui/contacts/contact_list_rows.h"
#include "ui/contacts/group_list.h"
#include "ui/menu/menu_item.h"

namespace ui {

class ContactEditView;
class ContactMetaList;
class LoadingState;
class MailQunList;
class MailQunPage;
class RichEdit;

// The page of the contacts tab: groups, the contacts of one of them, and the one that is read and edited. While there
// is a text in the search field, the groups are those that hold results. The lists follow the contacts cache. UI
// thread.
class ContactsPage final : public ContactsTabPage, public MailQunTab {
 public:
  void OnEnter() override;
  void OnLeave() override { EndEditing(); }
  void TakeFocus() override;

  void EndEditing() override;  // stores what is typed
  bool LeaveField() override;
  void Relayout() override;  // the columns to the width of the page
  void NewContact() override;
  void DeleteSelectedContacts() override;
  void ShowMailQuns() override { GoToQun(""); }

 private:
  void DoInit() override;
  void InitLists();
  void ObserveContacts();

  // The address book. Changes that come together are shown once.
  void Repair();
  void ReloadSoon();
  void Reload();
  void ShowGroup(bool anew);  // anew: from its top, with the first contact selected
  void DidSort(ContactRows rows);
  void ShowRows(ContactRows rows, bool anew);

  // Searching.
  bool IsSearching() const { return !search_text_.empty(); }
  void OnSearchText();
  void Search();
  void SearchQuns(const std::vector<qx::MatchContactResult>& contacts);
  void DidSearch(const std::vector<qx::MatchContactResult>& contacts);
  void ShowFound(bool anew);

  // The right column.
  void DidSelect();
  void KeepEdited(const qx::ContactInfos& removed);
  void DidCreate(int64_t cid);
  void ShowRight(const char* name);  // one of its boxes; null: none
  void UpdateButtons();
  void UpdateFloatingLetter();

  // Mail groups; contacts_page_quns.cpp.
  void InitQuns();
  bool IsShowingQuns() const { return GetShownGroup().kind == ContactGroupInfo::kMailQuns; }
  bool ShowQuns();  // when they are chosen. False: contacts are
  void DidSelectQun(const std::string& address);
  void GoToQun(const std::string& address);
  void OpenQunForm(void (*show)(platform::WindowId owner), const char* counter);  // or asks for the login that it needs
  MenuItems MakeQunMenu(int place);  // 1 the groups' own, 2 the button above the list

  // Columns.
  void InitColumns();
  void FitCommands();
  void MoveColumn(Box* column, int way);
  void StoreColumns();

  // Commands; contacts_page_actions.cpp.
  bool OnClick(const std::string& name);
  void ShowAddMenu();
  void ShowAddToMenu();
  void ShowRemoveMenu();
  void ShowContactMenu();
  void ShowGroupMenu(const ContactGroupInfo& group);
  void ShowMenu(const MenuItems& items, Point screen);
  std::function<void()> Run(void (ContactsPage::*command)());  // for an item of a menu
  void CreateGroup();
  void AddToGroup(const std::string& uid);
  void LeaveGroup();
  void ShowHistory();

  // The server; contacts_page_sync.cpp.
  void SyncContacts();  // of all accounts
  void ShowSyncProblem();
  void SolveSyncProblem();
  std::shared_ptr<void> TurnRefresh();  // until the last copy is gone

  const ContactGroupInfo& GetShownGroup() const;
  Point GetPlaceBelow(const char* button) const;
  template <class T = Control>
  T* Find(const char* name) const {
    return static_cast<T*>(FindSubControl(name));
  }

  ContactGroupList *groups_ = nullptr, *found_groups_ = nullptr;
  ContactMetaList* list_ = nullptr;
  MailQunList* quns_ = nullptr;
  MailQunPage* qun_page_ = nullptr;
  ContactEditView* edit_ = nullptr;
  RichEdit* search_ = nullptr;
  LoadingState* refresh_ = nullptr;
  Box *letter_ = nullptr, *left_ = nullptr, *middle_ = nullptr, *right_ = nullptr;
  std::pair<int, int> wished_;  // widths of groups and list, at 96 DPI

  int64_t problem_account_ = 0;  // whose trouble with its server is shown; 0: there is none

  bool entered_ = false, loaded_ = false;
  bool creating_ = false;  // the contact that is edited is not stored yet
  int64_t wanted_ = 0;     // the contact to be selected once it is listed

  enum Sorting { kIdle, kSorting, kSortAgain };  // on another thread
  Sorting sorting_ = kIdle;
  bool show_anew_ = false;

  std::string search_text_;
  bool searching_ = false;  // a search runs; the newest text comes next
  std::string found_text_;
  ContactRows found_;
  std::vector<std::string> found_quns_;  // addresses

  platform::Timer reload_timer_, repair_timer_;
  notify::ContactsNotificationDelegate contacts_;
  notify::MailQunNotificationDelegate qun_events_;
  notify::CloudNotificationDelegate cloud_events_;
};

}  // namespace ui
