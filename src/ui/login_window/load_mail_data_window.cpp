/*
 * Leads the user through taking over old mail data: it searches for folders, lets him choose one,
 * loads it and shows the outcome. The mode decides between importing an earlier product, using a
 * whole data folder after a restart, and loading single accounts one after another. state_ is the
 * visible page and changes only in EnterState. candidates_ holds the folders found until the user
 * edits the path, and Load then takes the typed one. What callers want done afterwards waits in
 * closed_ and after_ until the window has gone.
 */
#include "ui/login_window/load_mail_data_window.h"

#include "engine/import/old_data.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "shared/ini_file.h"
#include "shared/paths.h"
#include "shared/thread_manager.h"
#include "shared/win.h"
#include "ui/base/quit.h"
#include "ui/base/window_hooks.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/list_box.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window_builder.h"
#include "ui/login_window/server_form.h"
#include "ui/utils/byte_count.h"
#include "ui/utils/file_dialogs.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

// The order must match the State enum, since EnterState and FindInPage use the state as index
// here.
constexpr const char* kPages[] = {"lmd_search",  "lmd_select",  "lmd_load_quorvane", "lmd_load_zephy_rine",
                                  "lmd_restart", "lmd_success", "lmd_failure",       "lmd_exist"};  // by state

// A relative path would lead to another folder after the next start.
bool IsLastingFolder(const std::string& path) {
  return path.starts_with('/') && platform::IsFolder(path);
}

// False: profile.ini may hold other settings, which must not get lost.
bool WriteDataPath(const std::string& folder) {
  const std::string file = shared::GetPath(shared::paths::FILE_PROFILE_INI);
  shared::IniFile profile;
  if (!profile.Load(file)) {
    LOG(ERROR) << "Failed to open [profile.ini].";
    // A file that doesn't exist yet is no failure: the profile then starts empty and gets DataPath
    // alone. One that exists but can't be read is left as it is.
    if (platform::PathExists(file)) return false;
  }
  profile.SetValue("DataPath", folder);
  return profile.Save();
}

void AddRow(const migration::AccountOutcome& account, ListBox* list) {
  // The kind of an outcome is the index here: failed, exists, imported.
  static constexpr struct {
    const char *icon, *text_id;
  } kRows[] = {{"../public/bar/failed.svg", "STRID_LMD_ACCOUNT_FAILED"},
               {"../public/icon/dash-lg.svg", "STRID_LMD_ACCOUNT_EXISTS"},
               {"../public/icon/check-lg_on.svg", "STRID_LMD_ACCOUNT_IMPORTED"}};
  auto* const row = new ListContainerElement;
  BuildBoxFromXmlCached(row, "load_mail_data/account_row.xml");
  row->FindSubControl("icon")->SetBkImage(kRows[account.kind].icon);
  auto* const email = static_cast<Label*>(row->FindSubControl("lab_email"));
  email->SetText(account.email);
  auto* const state = static_cast<Label*>(row->FindSubControl("lab_state"));
  state->SetTextId(kRows[account.kind].text_id);
  if (account.kind == migration::AccountOutcome::kFailed) {
    // For a failed account the reason replaces the general text from the table.
    state->SetTextId(GetFaultTextId(account.fault));
    for (Label* label : {email, state}) label->SetStateTextColor(kStateNormal, "error");
  }
  list->Add(row);
}

}  // namespace

const char* GetFaultTextId(migration::AccountFault fault) {
  static constexpr const char* kTexts[] = {
      "STRID_LMD_ACCOUNT_FAILED",   "STRID_MIGRATE_NO_FOLDER",          "STRID_MIGRATE_NO_SETTINGS",
      "STRID_MIGRATE_UNKNOWN_KIND", "STRID_MIGRATE_ACCOUNT_NOT_STORED", "STRID_MIGRATE_TAKES_NONE",
      "STRID_MIGRATE_NOT_YET",      "STRID_MIGRATE_NEEDS_LOGIN"};
  // The first entry is the general text. Clamping keeps the index within 0 to 7, so an unknown
  // value can't read past the table.
  return kTexts[std::clamp<int>(static_cast<int>(fault), 0, std::ssize(kTexts) - 1)];
}

LoadMailDataWindow::LoadMailDataWindow(Mode mode, std::function<void()> closed)
    : DialogWindow(kName, "load_mail_data", "load_window.xml"), mode_(mode), closed_(std::move(closed)) {}

void LoadMailDataWindow::InitWindow() {
  const char* const title = mode_ == kEarlierProduct ? "STRID_LMD_LOAD_ZEPHY_RINE" : "STRID_LMD_LOAD_QUORVANE";
  SetTextId(title);
  FindControl<Label>("lab_title")->SetTextId(title);
  FindControl("rch_path")->AttachTextChange([this](const EventArgs&) {
    // filling_ is set while DidSearch writes to the field. Without this test its own text would
    // count as typing and throw away the folders just found.
    if (!filling_) OnPathChanged();
    return true;
  });
}

Control* LoadMailDataWindow::FindInPage(const char* name) const {
  // Looks only inside the current page, since different pages may use the same control names.
  // state_ must therefore be set first.
  return FindSubControlByName(FindControl(kPages[state_]), name);
}

void LoadMailDataWindow::EnterState(State state, const std::string& text) {
  // Set before the lookups below, which search the page of state_.
  state_ = state;
  for (int i = 0; i < kStateCount; ++i) FindControl(kPages[i])->SetVisible(i == state);
  // Not every page has a result label or an OK button, so both are tested before use.
  if (auto* const result = static_cast<Label*>(FindInPage("lab_result"))) result->SetText(text);
  // An import that is running can't be broken off by closing the window.
  FindControl("closebtn")->SetEnabled(state != kLoadZephyrine);
  if (Control* const button = FindInPage("btn_ok")) button->SetFocus();
}

// Looking.

void LoadMailDataWindow::DoSearch() {
  EnterState(kSearch);
  const bool earlier = mode_ == kEarlierProduct;
  FindControl<Label>("lab_search")->SetTextId(earlier ? "STRID_LMD_SEARCH_ZEPHY_RINE" : "STRID_LMD_SEARCH_QUORVANE");
  // The earlier product never ran on this system; its folder was brought along, and only the user knows where it is.
  if (earlier) return void(shared::PostTaskToMain(ToWeakCallback([this] { DidSearch({}); })));
  // The search may end after the window was closed. The weak callback then does nothing.
  const auto did_search = ToWeakCallback([this](const std::vector<std::string>& folders) { DidSearch(folders); });
  qx::FindQuorvaneData(mode_ == kLoadAccounts, did_search);
}

void LoadMailDataWindow::DidSearch(const std::vector<std::string>& folders) {
  EnterState(kSelect);
  // Several folders can be taken together only when single accounts are loaded.
  const bool several = mode_ == kLoadAccounts && folders.size() > 1;
  candidates_ = folders;
  // A client has one data folder, so the other modes keep the first: of three folders found, one
  // is shown and loaded.
  if (!several && candidates_.size() > 1) candidates_.resize(1);
  const char* const one = several ? "STRID_LMD_FIND_MANY_QUORVANE" : "STRID_LMD_FIND_QUORVANE";
  FindControl<Label>("lab_select_tip")->SetTextId(folders.empty() ? GetNotFoundText() : one);
  FindControl<Button>("btn_select")->SetTextId(folders.empty() ? "STRID_LMD_BTN_BROWSER" : "STRID_LMD_BTN_CHANGE");
  FindControl("btn_load")->SetEnabled(!folders.empty());
  auto* const path = FindControl<RichEdit>("rch_path");
  // From here to the reset, changes of the text are the program's own and must not reach
  // OnPathChanged.
  filling_ = true;
  path->SetPromptTextId(several ? "STRID_LMD_MANY_PATH_PROMPT" : "STRID_LMD_PATH_PROMPT");
  // With several folders the field stays empty and the prompt speaks for them. Load still finds
  // them all in candidates_.
  path->SetText(several || folders.empty() ? "" : folders.front());
  filling_ = false;
  FindControl(folders.empty() ? "btn_select" : "btn_load")->SetFocus();
  if (PlaceNow()) CenterWindow();  // it is higher now
}

// "~" is the user's own folder, as in other programs.
std::string LoadMailDataWindow::GetTypedFolder() const {
  std::string folder = GetTrimmedText(FindControl<RichEdit>("rch_path"));
  // Only "~" itself or "~/..." is replaced: "~/mail" becomes "/home/anna/mail" for a home of
  // "/home/anna", while "~anna" stays as typed.
  if (folder == "~" || folder.starts_with("~/")) {
    folder.replace(0, 1, platform::GetKnownFolder(platform::KnownFolder::kHome));
  }
  return folder;
}

void LoadMailDataWindow::OnPathChanged() {
  // From now on the typed text counts. If the old folders stayed, Load would prefer them to it.
  candidates_.clear();
  auto* const path = FindControl<RichEdit>("rch_path");
  path->SetPromptTextId("STRID_LMD_PATH_PROMPT");
  path->SetClass("right_field");
  FindControl<Label>("lab_select_tip")->SetTextId("STRID_LMD_PATH_CHANGE");
  FindControl("btn_load")->SetEnabled(!GetTypedFolder().empty());
  FindControl("lab_error")->SetVisible(false);
  FindControl("lab_content")->SetVisible(false);
  // Otherwise a waiting StartImport would go on with the folder typed before.
  retry_timer_.Stop();
  if (mode_ == kEarlierProduct) LookInto(GetTypedFolder());
}

// What there is to import is said before anything happens.
void LoadMailDataWindow::LookInto(const std::string& folder) {
  // Comes before the test of the folder, so that the answer for an earlier path can't appear
  // beside a new one, even if the new one is no folder.
  looking_.Invalidate();
  if (!IsLastingFolder(folder)) return;
  // Measuring may read many files, so it runs on the file thread. The folder is copied, as the
  // field may change meanwhile.
  const auto measure = [folder] {
    const std::string data = migration::FindOldDataFolder(folder);
    return data.empty() ? migration::OldDataSize() : migration::MeasureOldData(data);
  };
  shared::PostTaskForResult(shared::QX_FILE, measure, looking_.Bind([this](const migration::OldDataSize& data) {
    // The user may have started loading in the meantime, and this label belongs to the selection
    // page.
    if (data.accounts == 0 || state_ != kSelect) return;
    const ByteCount size = GetByteCount(data.bytes);
    auto* const label = FindControl<Label>("lab_content");
    label->SetText(FormatString(GetStringById("STRID_LMD_ZEPHY_RINE_CONTENT"), data.accounts, size.number, size.unit));
    label->SetVisible(true);
    FindControl<Label>("lab_select_tip")->SetTextId("STRID_LMD_FIND_ZEPHY_RINE");
    FitToContent();
  }));
}

void LoadMailDataWindow::BrowseForPath() {
  // The mode is the index. The first entry is empty and serves no mode that is used here.
  constexpr const char* kTitles[] = {"", "STRID_LMD_SELECT_ZEPHY_RINE_TIP", "STRID_LMD_SELECT_QUORVANE_DATA_TIP",
                                     "STRID_LMD_SELECT_QUORVANE_ACCOUNT_TIP"};
  // The window can be destroyed while the folder dialog is open. The flag is checked before any
  // member is touched again.
  const WeakFlag alive = GetWeakFlag();
  const std::string folder = shared::win::BrowseForFolder(GetStringById(kTitles[mode_]), std::nullopt, GetHandle());
  if (alive.expired() || folder.empty()) return;
  // filling_ is off, so this counts as typing: OnPathChanged clears the old folders and enables
  // btn_load, which then can take the focus.
  FindControl<RichEdit>("rch_path")->SetText(folder);
  FindControl("btn_load")->SetFocus();
}

const char* LoadMailDataWindow::GetNotFoundText() const {
  return mode_ == kEarlierProduct ? "STRID_LMD_NOT_FIND_ZEPHY_RINE" : "STRID_LMD_NOT_FIND_QUORVANE";
}

void LoadMailDataWindow::ShowWrongFolder(const char* text_id) {
  // For folders without usable data the tip changes, too. Errors that may pass, such as a folder
  // in use, go to ShowError directly and leave it.
  FindControl<Label>("lab_select_tip")->SetTextId(GetNotFoundText());
  ShowError(text_id);
}

void LoadMailDataWindow::ShowError(const char* text_id) {
  auto* const label = FindControl<Label>("lab_error");
  label->SetTextId(text_id);
  label->SetVisible(true);
  FindControl("rch_path")->SetClass("wrong_field");
  FindControl("lab_content")->SetVisible(false);
  Control* const load = FindControl("btn_load");
  // Loading the same path again would fail again, so the button waits until OnPathChanged enables
  // it.
  load->SetEnabled(false);
  // A disabled button must not keep the focus. A user who is typing in the path field keeps his.
  if (!GetFocusControl() || GetFocusControl() == load) FindControl("btn_select")->SetFocus();
  FitToContent();
}

// Loading.

void LoadMailDataWindow::Load() {
  const std::string typed = GetTypedFolder();
  // The typed folder is used only when no found ones are left, that is after an edit or a search
  // without result.
  if (candidates_.empty() && !typed.empty()) candidates_ = {typed};
  if (candidates_.empty()) return;
  // This mode checks its folders one by one in LoadAccounts. The others go on with the first
  // alone.
  if (mode_ == kLoadAccounts) return LoadAccounts();
  const std::string folder = candidates_.front();
  if (!IsLastingFolder(folder)) return ShowWrongFolder("STRID_LMD_LOAD_PATH_ERROR");
  mode_ == kEarlierProduct ? StartImport(folder) : UseFolder(qx::FindDataRoot(folder));
}

void LoadMailDataWindow::StartImport(const std::string& folder) {
  const std::string data = migration::FindOldDataFolder(folder);
  if (data.empty()) {
    // An empty listing of a folder that can't be written to suggests missing rights, so the user
    // is told this instead of that there is no data.
    const bool is_closed = !platform::CanCreateIn(folder) && platform::ListFolder(folder).empty();
    return ShowWrongFolder(is_closed ? "STRID_LMD_LOAD_NO_RIGHTS" : "STRID_LMD_LOAD_NO_ZEPHY_RINE");
  }
  if (shared::IsZephyrineRunning()) {
    constexpr int64_t kRetryMs = 1000;
    // Tries again after 1000 ms, so the import begins by itself once the other program has ended.
    // Editing the path stops the timer.
    retry_timer_.Start(kRetryMs, [this, folder] { StartImport(folder); });
    return ShowError("STRID_LMD_ZEPHY_RINE_RUNNING");
  }
  // The import is certain now, so the way back that the caller gave, such as the entrance window,
  // is dropped.
  closed_ = nullptr;
  LOG(INFO) << "LoadZephyrine from " << data;
  // Comes before the hook, so that closing is already blocked when the import begins.
  EnterState(kLoadZephyrine);
  GetWindowHooks().import_earlier_product(data);
}

void LoadMailDataWindow::UseFolder(const std::string& folder) {
  switch (qx::CheckDataRoot(folder)) {
    case qx::DataRootState::kNoData:
      return ShowWrongFolder("STRID_LMD_LOAD_NO_QUORVANE_MAIL");
    case qx::DataRootState::kNoRights:
      return ShowError("STRID_LMD_LOAD_NO_RIGHTS");
    case qx::DataRootState::kInUse:
      return ShowError("STRID_LMD_LOAD_IN_USE");
    case qx::DataRootState::kUsable:
      break;
  }
  LOG(INFO) << "LoadQuorvaneData from " << folder;
  // If the path can't be stored, nothing has changed and closed_ is kept, so closing the failure
  // page still leads back to the caller.
  if (!WriteDataPath(folder)) return EnterState(kFailure, GetStringById("STRID_LMD_SAVE_PATH_FAILED"));
  closed_ = nullptr;
  // The new folder takes effect with the next start, which OnCloseRequest brings about from this
  // page.
  EnterState(kRestart);
}

void LoadMailDataWindow::LoadAccounts() {
  // The last reason found is shown, and only if no folder yields an account. With one relative
  // path and one folder with two accounts, the two are loaded and the error isn't mentioned.
  const char* error = "STRID_LMD_LOAD_NO_QUORVANE_MAIL";
  for (const std::string& folder : candidates_) {
    if (!IsLastingFolder(folder)) {
      error = "STRID_LMD_LOAD_PATH_ERROR";
      continue;
    }
    const std::string root = qx::FindDataRoot(folder);
    if (qx::IsUsedByOtherClient(root)) {
      error = "STRID_LMD_LOAD_IN_USE";
      continue;
    }
    // Accounts from all folders gather in one queue, which LoadNextAccount empties from the front.
    for (std::string& account : qx::ListAccountDataFolders(root)) waiting_.push_back(std::move(account));
  }
  if (waiting_.empty()) return ShowWrongFolder(error);
  EnterState(kLoadQuorvane);
  LoadNextAccount();
}

void LoadMailDataWindow::LoadNextAccount() {
  // The end of the chain: each account is loaded only after DidLoadAccount has counted the one
  // before, so never two at once.
  if (waiting_.empty()) return ShowResult();
  // The folder is moved out before its entry is popped, as the reference to the front would be
  // gone afterwards.
  const std::string folder = std::move(waiting_.front());
  waiting_.pop_front();
  qx::LoadAccountFolder(folder, ToWeakCallback([this](qx::LoadedAccount result, const std::string& email) {
                          DidLoadAccount(result, email);
                        }));
}

void LoadMailDataWindow::DidLoadAccount(qx::LoadedAccount result, const std::string& email) {
  if (result == qx::LoadedAccount::kLoaded) ++loaded_;
  if (result == qx::LoadedAccount::kFailed) ++failed_;
  // Here the address is kept, not just a number, because ShowResult lists these accounts by name.
  if (result == qx::LoadedAccount::kExists) existing_.insert(email);
  LoadNextAccount();
}

void LoadMailDataWindow::ShowResult() {
  const std::string summary = FormatString(GetStringById("STRID_LMD_LOAD_RESULT").c_str(), loaded_, failed_,
                                           static_cast<int>(existing_.size()));
  // One loaded account is enough for success: 2 loaded and 1 failed gives kSuccess, with the
  // failure named in the summary. 0 loaded gives kFailure.
  if (existing_.empty()) return EnterState(loaded_ ? kSuccess : kFailure, summary);
  EnterState(kExist, summary);
  FindControl("icon_result")->SetClass(loaded_ ? "icon_success" : "icon_failure");
  std::string addresses;
  // The line break goes before every address but the first, so none is left at the end.
  for (const std::string& address : existing_) addresses += (addresses.empty() ? "" : "\n") + address;
  FindControl<RichEdit>("rch_exist")->SetText(addresses);
}

// The main window may have opened since: whatever comes to its front would hide this one, unless that belongs to it.
bool LoadMailDataWindow::ShowImportedAbove(WindowId owner, const std::vector<migration::AccountOutcome>& accounts) {
  // The second test also ends the recursion: the successor calls this again from ShowImported,
  // finds that it already belongs to the owner, and shows the list itself.
  if (!platform::IsVisible(owner) || platform::GetOwner(GetHandle()) == owner) return false;
  auto* const successor = new LoadMailDataWindow(mode_, nullptr);
  if (!successor->CreateOver(owner)) return false;
  // The waiting tasks move along, so they run when the successor closes and not when this window
  // goes now.
  successor->after_ = std::exchange(after_, {});
  // From here on only the successor and the accounts are used. The latter are a parameter of
  // ShowImported and no member, so they don't go with this window.
  Destroy();
  successor->ShowImported(accounts);
  successor->CenterWindow();
  successor->ShowWindow();
  return true;
}

void LoadMailDataWindow::ShowImported(std::vector<migration::AccountOutcome> accounts) {
  using migration::AccountOutcome;
  if (accounts.empty()) return EnterState(kSuccess, GetStringById("STRID_LMD_LOAD_NO_ACCOUNT"));
  const auto count = [&](AccountOutcome::Kind kind) {
    return static_cast<int>(std::ranges::count(accounts, kind, &AccountOutcome::kind));
  };
  const int imported = count(AccountOutcome::kImported);
  // When all went well there is nothing to read, so the window goes without a result page.
  if (imported == std::ssize(accounts)) return Destroy();
  // Comes before any page is filled, since a successor fills its own.
  if (ShowImportedAbove(GetMainWindowHWND(), accounts)) return;
  EnterState(kExist, FormatString(GetStringById("STRID_LMD_LOAD_RESULT"), imported, count(AccountOutcome::kFailed),
                                  count(AccountOutcome::kExists)));
  // The failure icon needs a failed account and none imported. If all accounts were here already,
  // it is a success.
  const bool has_failed = imported == 0 && count(AccountOutcome::kFailed) > 0;
  FindControl("icon_result")->SetClass(has_failed ? "icon_failure" : "icon_success");
  // This page also serves ShowResult, which writes plain addresses. Here rows with a state take
  // their place.
  FindControl("rch_exist")->SetVisible(false);
  auto* const list = FindControl<ListBox>("list_accounts");
  list->SetVisible(true);
  // Sorting by kind puts the failed accounts on top, where they are seen first. Being stable, it
  // keeps the given order within a kind.
  std::ranges::stable_sort(accounts, {}, &AccountOutcome::kind);
  for (const AccountOutcome& account : accounts) {
    AddRow(account, list);
    if (account.kind == AccountOutcome::kFailed) named_.insert(account.email);
  }
  FitToContent();
}

// Closing.

void LoadMailDataWindow::OnClick(const std::string& name) {
  if (name == "btn_select") BrowseForPath();
  if (name == "btn_load") Load();
  if (name == "btn_ok" || name == "btn_cancel") Close(1);
}

bool LoadMailDataWindow::OnKey(const platform::KeyEvent& event) {
  // In the path field Return stands for btn_load. Elsewhere, and when the key is held down, the
  // base class decides.
  const bool typing = state_ == kSelect && GetFocusControl() == FindControl("rch_path");
  if (!event.down || event.repeated || event.key != platform::kKeyReturn || !typing) return DialogWindow::OnKey(event);
  if (FindControl("btn_load")->IsActivatable()) Load();
  // Taken even when nothing can be loaded, so that Return doesn't set off something else in the
  // dialog.
  return true;
}

bool LoadMailDataWindow::OnCloseRequest() {
  // Any way of closing this page restarts the client, since the stored path is not in use before
  // that.
  if (state_ == kRestart) ReLaunchApp();
  // True holds the close back, which matters for ways to close other than the disabled button.
  return state_ == kLoadZephyrine;
}

void LoadMailDataWindow::OnFinalMessage() {
  // Posted instead of called, so that the callback, which may open another window, runs after this
  // one is finished. closed_ goes first, then the tasks of after_ in their order.
  if (closed_) shared::PostTaskToMain(std::move(closed_));
  for (std::function<void()>& task : after_) shared::PostTaskToMain(std::move(task));
  DialogWindow::OnFinalMessage();
}

void ShowLoadMailDataWindow(WindowId owner, LoadMailDataWindow::Mode mode, std::function<void()> closed) {
  // An open window is only brought forward: it keeps its own mode and callback, and the ones given
  // here are dropped.
  if (DialogWindow::ActivateOpen(LoadMailDataWindow::kName)) return;
  auto* const window = new LoadMailDataWindow(mode, std::move(closed));
  if (!window->CreateOver(owner)) return;
  // With an owner the window is modal to it. Without one it stands alone in the centre.
  owner ? window->ShowAsModal() : (window->CenterWindow(), window->ShowWindow());
  window->DoSearch();
}

}  // namespace ui
