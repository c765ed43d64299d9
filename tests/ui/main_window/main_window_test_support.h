/*
 * Lets tests open the real main window around a mail page that does no work of its own but writes
 * down what it is asked. The fixture's hook makes that page when the window wants one, so
 * UseRecordingPages has to run before Open. Page and fixture share one list of calls, which
 * therefore shows the order in which requests came. What the window asks back, such as the current
 * mailbox, is answered from public fields that the test sets.
 */
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "model/notify/delegates.h"
#include "tests/ui/support/window_test.h"
#include "ui/base/unsaved_mails.h"
#include "ui/main_window/main_window.h"

namespace test {

using Calls = std::vector<std::string>;

// Pages that write down what the main window asks of them.
template <class Page>
class RecordingPage : public Page {
 public:
  // The list is borrowed and has to outlive the page.
  RecordingPage(std::string name, Calls* calls) : name_(std::move(name)), calls_(calls) {}

 protected:
  // Page "mail" noting "clear" gives "mail clear", the text that tests compare with.
  void Note(const std::string& call) { calls_->push_back(name_ + " " + call); }

 private:
  const std::string name_;
  Calls* const calls_;
};

template <class Page>
class RecordingTab : public RecordingPage<Page> {
 public:
  using RecordingPage<Page>::RecordingPage;
  // Note sits in a base that depends on Page, so it is found only through this->.
  void OnEnter() override { this->Note("enter"); }
  void OnLeave() override { this->Note("leave"); }
  // Focus is counted, not noted, so it never turns up in the list of calls.
  void TakeFocus() override { ++focused; }
  int focused = 0;
};

class RecordingMailPage final : public RecordingTab<ui::MailTabPage> {
 public:
  RecordingMailPage(std::string name, Calls* calls) : RecordingTab(std::move(name), calls) {
    // Only the mailbox of the first mail is noted, so the list must not be empty.
    events_.OnMailsUpdated = [this](int64_t, const entity::MailMetas& mails, const auto*) {
      Note("listed " + mails.front()->Mailbox);
    };
  }
  void InitReadView(const ui::PageViewParams& params) override { view = params; }
  int64_t GetCurrentAccountId() const override { return mailbox.account_id; }
  entity::Mailbox GetCurrentMailbox() const override { return mailbox; }
  entity::MailMetaPtr GetShownMail() const override { return shown; }
  entity::MailMetaPtr GetAnsweredMail() override { return shown; }
  void SelectMailbox(int64_t, const std::string& id, int64_t mail) override {
    Note("select " + id + " " + std::to_string(mail));
  }
  void SelectMailboxes(const entity::Mailboxes&) override { Note("select several"); }
  entity::Mailboxes GetTreeMailboxes() const override { return {mailbox}; }
  std::string GetTreeState() const override { return "tree"; }
  ListState GetListState() const override { return list; }
  void LoadingTop() override { Note("newest"); }
  void LoadingMore() override { Note("more"); }
  void RefreshCurrentMailbox() override { Note("refresh"); }
  void RefreshMailbox(const entity::Mailbox& one) override { Note("refresh " + one.Id); }
  void FetchAllAccounts() override { Note("fetch all"); }
  // Same wording as the handler set in the constructor: by either way a listing of INBOX reads
  // "mail listed INBOX".
  void OnMailsListed(int64_t, const std::string& id, const std::vector<int64_t>&) override { Note("listed " + id); }
  void ShowNewMailTips(const entity::MailMetas&) override { Note("new mail tips"); }
  void SetConversationMode(bool) override { Note("conversations"); }
  void ReloadReadView() override { Note("reload"); }
  void Clear() override { Note("clear"); }
  void DeleteSelectedMails() override { Note("delete"); }
  void MarkAllRead() override { Note("all read"); }
  void Undo() override { Note("undo"); }
  void ShowFindBar() override { Note("find"); }
  void FocusSearch() override { Note("search"); }
  bool IsSearchFocused() const override { return false; }
  bool HandleKey(const platform::KeyEvent&) override { return false; }
  // Says true once for each time the test sets has_popup, as the exchange resets it.
  bool ClosePopups() override { return std::exchange(has_popup, false); }
  void KeepFiles(const std::vector<std::string>& paths, bool) override { Note("keep " + paths.front()); }
  ColumnWidths GetColumnWidths() const override { return {200, 333}; }
  // Adds up signed changes: 30 and then -10 leave 20.
  void OnWidthChanged(int pixels) override { width_change += pixels; }
  void SetMaximizedLayout(bool on) override { maximized = on; }
  void OnPointerAt(ui::Point, bool) override {}

  // Stays empty until the window has called InitReadView.
  std::optional<ui::PageViewParams> view;
  entity::Mailbox mailbox;
  entity::MailMetaPtr shown;
  ListState list;
  bool has_popup = false, maximized = false;
  int width_change = 0;

 private:
  notify::MailNotificationDelegate events_;
};

// A compose window whose saving ends when the test says so.
class WaitingComposeWindow final : public HostWindow, public ui::ComposeWindow {
 public:
  static WaitingComposeWindow* Open() {
    auto* const window = new WaitingComposeWindow;
    window->Create({.rect = {50, 50, 450, 350}});
    window->ShowWindow();
    return window;
  }
  std::string GetWindowClassName() const override { return "MailWriteWindow"; }
  bool HasUnsavedChanges() const override { return true; }
  bool NeedsHugeAttachmentsAgain() const override { return false; }
  // Only keeps the callback, so the window stays in the state of saving until EndSaving. A second
  // request in between fails the test.
  void SaveDraftAndClose(std::function<void(bool)> done) override {
    EXPECT_FALSE(saving()) << "it would be saved twice";
    done_ = std::move(done);
  }
  void CloseWithoutSaving() override { Destroy(); }

  bool saving() const { return done_ != nullptr; }
  // Call it only while saving() is true, as an empty std::function throws. The callback is taken
  // out before it runs, so saving() is already false inside it. After a failed saving the window
  // stays open and can be asked again.
  void EndSaving(bool saved) {
    std::exchange(done_, {})(saved);
    if (saved) Destroy();
  }

 private:
  std::function<void(bool)> done_;
};

class MainWindowTest : public WindowTest {
 protected:
  // The page keeps a pointer to calls_, and mail_ is the page made last.
  void UseRecordingPages() {
    ui::WindowHooks& hooks = ui::GetWindowHooks();
    hooks.make_mail_page = [this] { return mail_ = new RecordingMailPage("mail", &calls_); };
  }
  // Shown, painted and with all its services.
  ui::MainWindow* Open() {
    window_ = ui::GetOrCreateMainWindow();
    window_->ShowAtStart(false);
    // The flag is shared with the callback, which may still run after a wait that timed out has
    // left this function.
    const auto started = std::make_shared<bool>();
    window_->AfterFirstPaint([started] { *started = true; });
    EXPECT_TRUE(RunUntil([&] { return *started; }));
    act::Settle();
    // Drops what starting up has caused, so tests see only what they set off themselves.
    calls_.clear();
    return window_;
  }
  // Empties the list, so each check covers just the calls since the one before.
  Calls TakeCalls() { return std::exchange(calls_, {}); }
  // Needs Open first, as window_ is null until then.
  platform::WindowId handle() const { return window_->GetHandle(); }

  Calls calls_;
  ui::MainWindow* window_ = nullptr;
  RecordingMailPage* mail_ = nullptr;
};

}  // namespace test
