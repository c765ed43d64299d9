/*
 * Runs the import of contacts from one CSV file or several vCard files, with an optional target
 * group. Until OK is pressed, the chosen files are kept in paths_ and the chosen group on the
 * group button itself, as data id and text. Import then creates the engine's import object, which
 * calls back for the column mapping of a CSV file, for the group and with the result. AskGroup
 * turns what the button holds into a group id, creating the group if needed, and DidImport closes
 * the window and reports.
 */
#include "ui/contacts/contact_import_window.h"

#include <charconv>

#include "engine/contacts/address_books.h"
#include "engine/contacts/group_factory.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "model/lookup/contact_order.h"
#include "model/notify/notification_center.h"
#include "platform/files/path.h"
#include "platform/window/dialogs.h"
#include "ui/contacts/contact_import_map_window.h"
#include "ui/contacts/group_window.h"
#include "ui/folders/folder_choice.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/string_util.h"
#include "ui/msgbox/msg_box.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

// What the button of groups has as its data; else the id of a group.
constexpr char kNoGroup[] = "GroupAllContact", kFileGroup[] = "GroupFileName";

// Cuts by length from the end, so the same letters earlier in the name stay.
std::string GetStem(const std::string& path) {
  const std::string name = platform::NameOf(path);
  return name.substr(0, name.size() - platform::ExtensionOf(name).size());
}

// Sits over the main window because the import window has been closed by then.
void ShowResult(const std::string& text, MsgBox::IconType icon) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(text);
  box->SetButtonTexts("STRID_OK", "", "");
  box->SetIconType(icon);
  box->ShowModal(GetMainWindowHWND());
}

}  // namespace

// If the window is already open it is only brought forward, and the kind and files given here are
// dropped. SetFiles writes to controls, so it has to wait until the window is created.
void ShowContactImportWindow(WindowId parent, ContactFileKind kind, std::vector<std::string> files) {
  if (DialogWindow::ActivateOpen(ContactImportWindow::kName)) return;
  auto* const window = new ContactImportWindow(kind);
  if (!window->CreateOver(parent)) return;
  if (!files.empty()) window->SetFiles(std::move(files));
  window->ShowAsModal();
}

ContactImportWindow::ContactImportWindow(ContactFileKind kind)
    : FormWindow(kName, "contact", "contact_import_window.xml"), kind_(kind) {}

void ContactImportWindow::InitWindow() {
  platform::SetTitle(GetHandle(), GetStringById("STRID_CONTACT_IMPORT_CONTACT"));
  FindControl<Label>("lab_file_name")
      ->SetTextId(kind_ == ContactFileKind::kCsv ? "STRID_CONTACT_IMPORT_CHOOSE_CSV_FILE"
                                                 : "STRID_CONTACT_IMPORT_CHOOSE_VCF_FILE");
  SetGroup(kNoGroup, GetStringById("STRID_CONTACT_IMPORT_CONTACT_ALL"));
}

void ContactImportWindow::OnClick(const std::string& name) {
  if (name == "btn_cancel") Close(1);
  if (name == "btn_ok") Import();
  if (name == "btn_choose_file") ChooseFile();
  if (name == "btn_choose_group") ShowGroupMenu();
}

void ContactImportWindow::ChooseFile() {
  // A CSV import takes a single file, since Import passes on just the first path.
  const bool csv = kind_ == ContactFileKind::kCsv;
  platform::FileDialogOptions options;
  options.kind = csv ? platform::FileDialogOptions::kOpen : platform::FileDialogOptions::kOpenSeveral;
  options.title = GetStringById("STRID_MAILWRITE_CHOOSE_FILE");
  options.filters = {csv ? std::pair("CSV文件", "*.csv") : std::pair("VCF文件", "*.vcf")};
  platform::ShowFileDialog(GetHandle(), options, ToWeakCallback([this](std::vector<std::string> paths) {
                             if (!paths.empty()) SetFiles(std::move(paths));
                           }));
}

void ContactImportWindow::SetFiles(std::vector<std::string> paths) {
  paths_ = std::move(paths);
  const std::string group = FindControl("btn_choose_group")->GetDataID();
  // Has to be read before file_group_ is replaced: it tells whether the group named after a file
  // was on offer already.
  const bool offered = !file_group_.empty();
  file_group_ = paths_.size() == 1 ? GetStem(paths_.front()) : "";
  // Several files have no common name, so the choice falls back to no group, even if a stored
  // group was chosen. A single file proposes its own name unless the user decided otherwise. For
  // example, friends.vcf sets the group "friends"; if the user switches to no group and then picks
  // work.vcf, no group stays. A stored group stays as well.
  if (paths_.size() > 1) {
    SetGroup(kNoGroup, GetStringById("STRID_CONTACT_IMPORT_CONTACT_ALL"));
  } else if (group == kFileGroup || (group == kNoGroup && !offered)) {
    SetGroup(kFileGroup, file_group_);
  }
  std::string names;
  for (const std::string& path : paths_) names += (names.empty() ? "" : "，") + platform::NameOf(path);
  auto* const label = FindControl<Label>("lab_file_name");
  label->SetText(names);
  label->SetToolTipText(names);
  FindControl("btn_ok")->SetEnabled(true);
}

// The button is the only place where the choice is kept; AskGroup reads both values back from it.
void ContactImportWindow::SetGroup(const std::string& id, const std::string& text) {
  auto* const button = FindControl<Button>("btn_choose_group");
  button->SetDataID(id);
  button->SetText(text);
}

void ContactImportWindow::ShowGroupMenu() {
  MenuItems items;
  const auto add = [&](const std::string& id, const std::string& text) {
    items.push_back({.menu_name = id, .text = text, .chosen = ToWeakCallback([=, this] { SetGroup(id, text); })});
  };
  const std::string all = GetStringById("STRID_CONTACT_IMPORT_CONTACT_ALL");
  if (!file_group_.empty()) {
    add(kFileGroup, file_group_);
    items.push_back({.separator = true});
  }
  add(kNoGroup, all);
  for (const qx::GroupInfoPtr& group : qx::GetSortedGroups()) {
    // A group named like the entry for no group is left out, as the two could not be told apart.
    // The id is written as decimal digits, which AskGroup parses again.
    if (group->name != all) add(std::to_string(group->cid), group->name);
  }
  items.push_back({.separator = true});
  items.push_back({.menu_name = "CreateGroup",
                   .text_id = "STRID_CONTACT_IMPORT_CREATE_NEW_GROUP",
                   .chosen = ToWeakCallback([this] { CreateGroup(); })});
  ShowChoiceMenu(FindControl<Button>("btn_choose_group"), items);
}

// The new group is put on the button like one picked from the menu, with its real id.
void ContactImportWindow::CreateGroup() {
  ShowCreateGroupWindow(GetHandle(), {}, false, ToWeakCallback([this](int64_t cid, const std::string& name) {
                          SetGroup(std::to_string(cid), name);
                        }));
}

void ContactImportWindow::Import() {
  // import_ is not reset after a run, so it also keeps a second click from starting another
  // import.
  if (paths_.empty() || import_) return;
  FindControl("btn_ok")->SetVisible(false);
  FindControl("btnbox_logging")->SetVisible(true);
  FindControl("box_content")->SetEnabled(false);
  import_ = std::make_unique<qx::ContactImport>(
      [this](const shared::ErrorPtr& error, int64_t imported, int64_t failed) { DidImport(error, imported, failed); },
      [this](const std::function<void(int64_t)>& go_on) { AskGroup(go_on); }, qx::GetBookForImport(GetShownAccount()));
  if (kind_ == ContactFileKind::kVCard) return import_->ImportVCF(paths_);
  import_->ImportCSV(paths_.front(),
                     [this](const std::vector<std::string>& columns, std::function<void(std::vector<int>)> go_on) {
                       // When the user gives up there, go_on receives an empty list.
                       CreateAndShowContactImportMapWindow(GetHandle(), columns, std::move(go_on));
                     });
}

void ContactImportWindow::AskGroup(const std::function<void(int64_t group)>& go_on) {
  const auto* const button = FindControl<Button>("btn_choose_group");
  const std::string id = button->GetDataID(), name = button->GetText();
  int64_t cid = 0;
  // Id 0 stands for no group. The test for kNoGroup must come first: it is no number, so it would
  // otherwise go on to the search by name and could create a group with that text. A stored group
  // such as "42" parses to 42, while kFileGroup fails to parse and continues below.
  if (id == kNoGroup || std::from_chars(id.data(), id.data() + id.size(), cid).ec == std::errc()) return go_on(cid);
  // A group that already has the file's name is used again, so importing the same file twice does
  // not make a second one.
  for (const qx::GroupInfoPtr& group : cache::GetContactsCache()->GetAllGroups()) {
    if (group->name == name) return go_on(group->cid);
  }
  // Created in the book that Import selects by the same call. The callback holds only go_on and
  // does not touch the window.
  qx::GroupFactory::CreateGroup(
      name, {}, [go_on](int64_t created, const qx::GroupInfoPtr&) { go_on(created); },
      qx::GetBookForImport(GetShownAccount()));
}

// Nothing after Close uses a member of the window. An error gives a warning, and a negative count
// ends without any message; neither notifies the observers. Otherwise they are told before the box
// appears, and a single failed contact is enough to turn it into a warning.
void ContactImportWindow::DidImport(const shared::ErrorPtr& error, int64_t imported, int64_t failed) {
  Close(1);
  if (error) return ShowResult(GetStringById("STRID_CONTACT_IMPORT_ERROR_READ_FILE"), MsgBox::kIconWarning);
  if (imported < 0) return;
  notify::ContactsNotification::GetList()->Notify(&notify::ContactsNotification::Observer::OnContactsChanged);
  ShowResult(failed == 0 ? FormatString(GetStringById("STRID_CONTACT_IMPORT_DONE_WITHOUT_ERROR"), imported)
                         : FormatString(GetStringById("STRID_CONTACT_IMPORT_DONE_WITH_ERROR"), imported, failed),
             failed == 0 ? MsgBox::kIconCorrect : MsgBox::kIconWarning);
}

}  // namespace ui
