/*
 * Drives the main window as a user would and checks what it does with its pages, keys, size and
 * lock. Many tests put recording pages in place of the real ones before the window opens; those
 * note the calls they get, and a test compares the notes after an action. Input goes in as
 * simulated presses and clicks, or straight to a handler where the order of events matters or a
 * hidden window could not get it. Since much happens later in the event loop, tests often wait for
 * a condition or let the window settle before they look.
 */
#include <gmock/gmock.h>

#include "engine/lock/shortcut_manager.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/settings/config_service_manager.h"
#include "platform/files/files.h"
#include "tests/support/becomes.h"
#include "tests/ui/main_window/main_window_test_support.h"
#include "tests/ui/support/written_mail.h"
#include "ui/base/window_size_config.h"
#include "ui/framework/rich_edit.h"
#include "ui/main_window/settings_page.h"
#include "ui/msgbox/msg_box.h"
#include "ui/popups/notification_target.h"
#include "ui/toast/error_tips.h"

namespace test {
namespace {

using platform::HitArea;
using platform::WindowState;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr platform::Modifiers kCtrl{.ctrl = true}, kCtrlShift{.ctrl = true, .shift = true};

TEST_F(MainWindowTest, TabsWithoutAPageAreEmptyAndOfferOnlyWhatWorks) {
  Open();
  EXPECT_EQ(TextOf(window_, "empty_text"), "还没有邮箱");
  EXPECT_TRUE(IsShown(window_, "empty_add_account"));
  for (const char* name : {"btn_lock", "btn_questionnaire"}) {
    EXPECT_FALSE(IsShown(window_, name)) << name;
  }
  EXPECT_EQ(window_->GetMailPage(), nullptr);
  SavePicture(handle(), "main_no_account");
}

TEST_F(MainWindowTest, OnePageShowsAndEachIsMadeOnItsFirstVisit) {
  UseRecordingPages();
  Open();
  EXPECT_EQ(window_->GetContactsPage(), nullptr);
  // The mail tab is already open, so choosing it again must not leave or enter the page.
  Click(window_, "op_mail");
  EXPECT_THAT(TakeCalls(), IsEmpty());
  Click(window_, "op_contact");
  EXPECT_THAT(TakeCalls(), ElementsAre("mail leave"));
  EXPECT_FALSE(mail_->IsVisible());

  window_->GotoSettingsLabel("proxy");
  EXPECT_FALSE(window_->GetContactsPage()->IsVisible());
  EXPECT_TRUE(window_->GetSettingsViewController());
  EXPECT_TRUE(window_->FindControl<ui::Option>("op_settings")->IsSelected());
  EXPECT_FALSE(window_->FindControl<ui::Option>("op_contact")->IsSelected());
}

TEST_F(MainWindowTest, TheCloudPageTakesThePlaceOfTheTabsAndGoesWhenItIsLeft) {
  UseRecordingPages();
  Open();
  window_->ShowCloudPage({"anna@example.org"});
  EXPECT_TRUE(window_->IsCurrentTab(ui::kTabCloud));
  EXPECT_FALSE(IsShown(window_, "tab_button_box"));
  window_->SelectMailTab();
  EXPECT_TRUE(mail_->IsVisible() && IsShown(window_, "op_mail"));
  // A null pointer here means the control has left the window; a hidden one would still be found.
  EXPECT_EQ(window_->FindControl("btn_go_inbox"), nullptr);
}

// Some window managers take every press first, and the pointer seems to leave.
TEST_F(MainWindowTest, AClickedButtonGoesDarkWhenThePointerLeaves) {
  using platform::PointerEvent;
  Open();
  ui::Control* const button = window_->FindControl("max_restore_btn");
  const ui::Point at = {button->GetPos().left + 5, button->GetPos().top + 5};
  // After the first leave the press comes without a new move, and the last leave still has to
  // reset the button.
  for (const auto type :
       {PointerEvent::kMove, PointerEvent::kLeave, PointerEvent::kDown, PointerEvent::kUp, PointerEvent::kLeave}) {
    static_cast<ui::Window*>(window_)->OnPointer({.type = type, .button = platform::Button::kLeft, .position = at});
  }
  EXPECT_EQ(button->GetState(), ui::kStateNormal);
}

TEST_F(MainWindowTest, AButtonGoesDarkAlsoWhenTheWindowChangesItsSizeMeanwhile) {
  Open();
  ui::Control* const button = window_->FindControl("max_restore_btn");
  Hover(button);
  // The glow must be at its full 255 first, so that the resize falls into the fading and not
  // before it.
  ASSERT_TRUE(Becomes([&] { return button->GetHotAlpha(); }, 255));
  static_cast<ui::Window*>(window_)->OnPointer({.type = platform::PointerEvent::kLeave});
  window_->SetPos({0, 0, 950, 620});
  EXPECT_TRUE(Becomes([&] { return button->GetHotAlpha(); }, 0));
}

TEST_F(MainWindowTest, NewMailsAreATipOnlyWhereTheUserCannotSeeThemCome) {
  UseRecordingPages();
  Open();
  mail_->mailbox.Id = "INBOX";
  // The tip needs three things at once: the mails belong to the mailbox on view, the list is
  // scrolled away from its top, and there is at least one mail. The last three cases each miss
  // one.
  const struct {
    const char* mailbox;
    bool at_top;
    size_t mails, tips;
  } cases[] = {{"INBOX", false, 1, 1}, {"INBOX", true, 1, 0}, {"INBOX", false, 0, 0}, {"Work", false, 1, 0}};
  for (const auto& one : cases) {
    entity::Mailbox mailbox;
    mailbox.Id = one.mailbox;
    mail_->list.at_top = one.at_top;
    window_->ShowNewMailTips(mailbox, entity::MailMetas(one.mails));
    EXPECT_EQ(TakeCalls().size(), one.tips) << one.mailbox << one.at_top << one.mails;
  }
}

TEST_F(MainWindowTest, TheReadViewWaitsForThePaintAndForTheEngine) {
  UseRecordingPages();
  // Shown by hand here, so that the callback is registered before the event loop gets to paint the
  // window.
  window_ = ui::GetOrCreateMainWindow();
  window_->ShowAtStart(false);
  bool engine_started = false;
  window_->AfterFirstPaint([&] {
    EXPECT_FALSE(mail_->GetPos().empty());  // a paint has placed it
    EXPECT_FALSE(mail_->view);
    engine_started = true;
  });
  ASSERT_TRUE(RunUntil([&] { return mail_->view.has_value(); }));
  EXPECT_TRUE(engine_started);
  calls_.clear();
  // The return value says whether the window used the key; Ctrl+C is refused and so left to the
  // view.
  EXPECT_TRUE(mail_->view->on_key({.key = 'F', .modifiers = kCtrl}));
  EXPECT_FALSE(mail_->view->on_key({.key = 'C', .modifiers = kCtrl}));
  EXPECT_THAT(TakeCalls(), ElementsAre("mail find"));
}

TEST_F(MainWindowTest, BandAndStripDragButTheirButtonsDoNot) {
  Open();
  // The button by the right edge moves with the width, so its point is reckoned from there. At (1,
  // 400) the strip and the sizing border overlap and the border wins.
  const int width = window_->GetPos().width();
  const std::pair<ui::Point, HitArea> cases[] = {{{600, 25}, HitArea::kCaption},       {{27, 400}, HitArea::kCaption},
                                                 {{27, 88}, HitArea::kClient},         {{600, 300}, HitArea::kClient},
                                                 {{width - 26, 25}, HitArea::kClient}, {{1, 400}, HitArea::kLeft}};
  for (const auto& [point, area] : cases) EXPECT_EQ(window_->HitTest(point), area) << point.x << "," << point.y;
}

TEST_F(MainWindowTest, KeysActOnThePageThatShows) {
  UseRecordingPages();
  const int64_t account = AddAccount("anna@example.org");
  Open();
  // Sets the mail on view by mailbox type, because the keys depend on where it lies: the same
  // Ctrl+R that opens a write window for a mail from the inbox does nothing for a draft.
  const auto show_mail_of = [&](int type) {
    auto mail = std::make_shared<entity::MailMeta>();
    mail->LocalId = 7;
    mail->account_id = account;
    mail->Mailbox = cache::GetMailboxByType(account, type).Id;
    mail_->shown = mail;
  };
  show_mail_of(entity::kInbox);
  mail_->mailbox = cache::GetMailboxByType(account, entity::kInbox);
  const struct {
    ui::MainTab tab;
    int key;
    platform::Modifiers modifiers;
    Calls expected;
  } cases[] = {
      {ui::kTabMail, 'N', kCtrl, {"writes 0"}},
      {ui::kTabMail, 'R', kCtrl, {"writes 1"}},
      {ui::kTabMail, 'R', kCtrlShift, {"writes 2"}},
      {ui::kTabMail, 'F', {.shift = true}, {"writes 3"}},
      {ui::kTabMail, 'Z', kCtrl, {"mail undo"}},
      {ui::kTabMail, platform::kKeyDelete, {}, {"mail delete"}},
      {ui::kTabContacts, 'R', kCtrl, {}},
      {ui::kTabCalendar, platform::kKeyDelete, {}, {}},
  };
  for (const auto& one : cases) {
    window_->SwitchToTab(one.tab);
    calls_.clear();
    act::Press(one.key, one.modifiers);
    // A write window takes the activation with it, so the main window has to be active again
    // before the next key is pressed.
    if (const std::string written = TakeWrittenMail(); !written.empty()) {
      calls_.push_back("writes " + written);
      window_->ActivateWindow();
      RunUntil([this] { return platform::GetActiveWindow() == handle(); });
      act::Settle();
    }
    EXPECT_EQ(TakeCalls(), one.expected) << one.tab << " " << one.key;
    // The same key once more as a held one, which must not act a second time. It goes in through
    // the view's own handler, whichever tab shows.
    mail_->view->on_key({.key = one.key, .modifiers = one.modifiers, .repeated = true});
    act::Settle();
    EXPECT_EQ(TakeWrittenMail(), "") << one.key << " is held";
    EXPECT_THAT(TakeCalls(), IsEmpty()) << one.key << " is held";
  }

  window_->SelectMailTab();
  calls_.clear();
  show_mail_of(entity::kDrafts);
  act::Press('R', kCtrl);
  // While editing is set, Ctrl+N writes nothing although it needs no mail on view; the flag
  // belongs to a shared object and is put back at once.
  qx::ShortcutManager::GetInstance()->SetEditing(1);
  act::Press('N', kCtrl);
  qx::ShortcutManager::GetInstance()->SetEditing(0);
  EXPECT_EQ(TakeWrittenMail(), "");
  auto* const field = new ui::RichEdit;
  mail_->Add(field);
  field->SetFocus();
  act::Type("ab");
  act::Press(platform::kKeyHome);
  act::Press(platform::kKeyDelete);
  EXPECT_EQ(field->GetText(), "b");
  act::Press('Z', kCtrl);
  // Back to an inbox mail, which Shift+F would forward; with the draft still on view, a missing
  // forward would not prove that the field keeps the key.
  show_mail_of(entity::kInbox);
  act::Press('F', {.shift = true});  // forwards, where nobody is typing
  EXPECT_EQ(TakeWrittenMail(), "");
  EXPECT_THAT(TakeCalls(), IsEmpty());
}

TEST_F(MainWindowTest, WhoWalksByTheKeysFindsTheFocusWhereItWas) {
  constexpr int64_t kSettledMs = 300;
  UseRecordingPages();
  AddAccount("anna@example.org");
  Open();
  // Takes the activation away with another window, gives it back and returns how often the mail
  // page got the focus meanwhile. The fixed wait is needed since a result of 0 can only be shown
  // by letting time pass.
  const auto come_back = [&] {
    const int focused = mail_->focused;
    HostWindow::Open()->Destroy();
    window_->ActivateWindow();
    EXPECT_TRUE(RunUntil([this] { return platform::GetActiveWindow() == handle(); }));
    const int64_t start = platform::TicksMs();
    RunUntil([&] { return platform::TicksMs() - start > kSettledMs; });
    return mail_->focused - focused;
  };
  window_->FindControl("btn_skin")->SetFocus();
  act::Press(platform::kKeyTab);
  ui::Control* const focus = window_->FindControl("btn_feedback");
  ASSERT_EQ(window_->GetFocusControl(), focus);
  EXPECT_EQ(come_back(), 0);
  EXPECT_EQ(window_->GetFocusControl(), focus);
  window_->KillFocus();
  EXPECT_EQ(come_back(), 1) << "what had it has gone";
  focus->SetFocus();
  act::Click(handle(), {window_->GetPos().width() / 2, 5});
  EXPECT_EQ(come_back(), 1) << "the pointer is used again";

  window_->SwitchToTab(ui::kTabSettings);  // a page of the browser, which would keep the keys
  const int focused = mail_->focused;
  window_->SwitchToTab(ui::kTabMail);
  EXPECT_TRUE(RunUntil([&] { return mail_->focused == focused + 1; }));
}

TEST_F(MainWindowTest, TheWheelAtTheEndsOfTheListLoadsMails) {
  UseRecordingPages();
  Open();
  mail_->list = {.rect = {300, 60, 600, 500}, .count = 40, .at_top = false, .at_end = true};
  // At x = 700 the pointer is right of the list, which ends at 600, so just the second turn counts
  // and one request results.
  act::Wheel(handle(), {700, 200}, -120);
  act::Wheel(handle(), {400, 200}, -120);
  EXPECT_THAT(TakeCalls(), ElementsAre("mail more"));
  mail_->list.at_top = true;
  // Two quick turns at the top give one request for the newest mails.
  for (int i = 0; i < 2; ++i) static_cast<ui::Window*>(window_)->OnWheel({.delta = 120, .position = {400, 200}});
  EXPECT_THAT(TakeCalls(), ElementsAre("mail newest"));
}

TEST_F(MainWindowTest, WithoutATrayClosingLeavesItInTheTaskBar) {
  AddAccount("anna@example.org");
  UseRecordingPages();
  Open();
  mail_->has_popup = true;
  act::Press(platform::kKeyEscape);
  EXPECT_EQ(platform::GetState(handle()), WindowState::kNormal);
  act::Press(platform::kKeyEscape);  // once too often
  EXPECT_EQ(platform::GetState(handle()), WindowState::kNormal);
  const std::function<void()> ways[] = {[&] { Click(window_, "closebtn"); }, [&] { act::Close(handle()); }};
  for (const auto& close : ways) {
    close();
    // Checked with an assertion, because the handle below would belong to a destroyed window if
    // closing had ended it.
    ASSERT_EQ(ui::GetMainWindow(), window_);
    EXPECT_TRUE(platform::IsVisible(handle()));
    EXPECT_EQ(platform::GetState(handle()), WindowState::kMinimized);
    window_->ShowMainWindow();
    act::Settle();
    EXPECT_EQ(platform::GetState(handle()), WindowState::kNormal);
  }
}

TEST_F(MainWindowTest, ItComesBackAsItWasLeft) {
  AddAccount("anna@example.org");
  UseRecordingPages();
  Open();
  const ui::Rect area = platform::GetMonitors().front().work_area;
  const ui::Rect place = platform::Offset({0, 0, 950, 620}, area.left + 20, area.top + 30);
  const int old_width = window_->GetPos().width();
  window_->SetPos(place);
  EXPECT_EQ(mail_->width_change, place.width() - old_width);
  Click(window_, "max_restore_btn");
  EXPECT_TRUE(mail_->maximized);
  // Maximizing moves the button from under the pointer, so it must not stay hovered.
  EXPECT_EQ(window_->GetHoverControl(), nullptr);
  Click(window_, "minbtn");
  // Quitting from the minimized state of a maximized window has to store the normal rectangle, and
  // the next start brings back the maximized state, not the minimized one.
  window_->PrepareQuit();
  EXPECT_EQ(ui::GetWindowSizeConfig().MainWindowMailListWidth, 333);
  EXPECT_EQ(ui::GetWindowSizeConfig().MainWindowPos, place);
  window_->Destroy();

  Open();
  EXPECT_EQ(platform::GetState(handle()), WindowState::kMaximized);
  Click(window_, "max_restore_btn");
  EXPECT_EQ(platform::GetState(handle()), WindowState::kNormal);
  EXPECT_EQ(window_->GetPos().top, place.top);  // the screen is narrower than the window
  EXPECT_EQ(window_->GetPos().height(), place.height());
}

TEST_F(MainWindowTest, ALockedClientShowsNothingAndObeysNoKey) {
  UseRecordingPages();
  int asked = 0;
  qx::AppLocker* const locker = qx::AppLocker::GetInstance();
  locker->SetDesktop({.show_unlock_window = [&] { ++asked; }});
  AddAccount("anna@example.org");
  locker->Start();
  Open();
  ASSERT_TRUE(locker->EnableLock("1234"));
  EXPECT_TRUE(IsShown(window_, "btn_lock"));
  act::Press('L', kCtrl);
  ASSERT_TRUE(locker->IsLocked());
  EXPECT_TRUE(RunUntil([&] { return asked > 0; }));  // there is no tray to click on

  // Three ways in while locked: showing the window, a notification's target and a key given to the
  // view directly, since the hidden window gets none.
  window_->ShowMainWindow();
  ui::OpenNotificationTarget({.kind = ui::NotificationTarget::kSelectMailbox, .mailbox = "INBOX"});
  mail_->view->on_key({.key = platform::kKeyDelete});
  act::Settle();
  EXPECT_THAT(GetVisibleWindows(), IsEmpty());
  EXPECT_THAT(TakeCalls(), IsEmpty());

  ASSERT_TRUE(locker->Unlock("1234", nullptr));
  // The target asked for during the lock is carried out once after it. The notes are read without
  // taking them, because the condition is tried repeatedly and taking would empty them.
  EXPECT_TRUE(Becomes([&] { return std::ranges::count(calls_, "mail select INBOX 0"); }, 1));
  EXPECT_TRUE(platform::IsVisible(handle()));
}

TEST_F(MainWindowTest, EveryWindowAndPageCanBeLocked) {
  UseRecordingPages();
  qx::AppLocker* const locker = qx::AppLocker::GetInstance();
  locker->SetDesktop({.show_unlock_window = [] {}});
  AddAccount("anna@example.org");
  locker->Start();
  Open();
  ASSERT_TRUE(locker->EnableLock("1234"));
  // The new window stands in front, so the press goes to it and not to the main window.
  HostWindow::Open();
  act::Settle();
  act::Press('L', kCtrl);
  EXPECT_TRUE(locker->IsLocked());
}

TEST_F(MainWindowTest, AnErrorTipIsThereOnceAboveTheMainWindow) {
  UseRecordingPages();
  AddAccount("anna@example.org");
  Open();
  for (int i = 0; i < 2; ++i) ui::ShowErrorTips(false, "TOOLTIP_MAIN_NET_BROKEN");
  const auto boxes = ui::WindowsManager::GetInstance()->GetWindowsByName("MsgBox");
  ASSERT_EQ(boxes.size(), 1u);
  EXPECT_EQ(platform::GetOwner(boxes[0]->GetHandle()), handle()) << "else it hides behind the main window";
  EXPECT_TRUE(platform::IsEnabled(handle()));
}

TEST_F(MainWindowTest, AQuestionnaireIsAWebPageOrNothing) {
  Open();
  config::SetAppBool("EnableQuestionnaire", true);
  const std::pair<const char*, bool> cases[] = {{"HTTPS://example.org/q", true},
                                                {"file:///bin/sh", false},
                                                {"mailto:a@example.org?x=http://", false},
                                                {"http", false}};
  for (const auto& [address, offered] : cases) {
    config::SetAppString("QuestionnaireUrl", address);
    window_->UpdateQuestionnaireButton();
    EXPECT_EQ(IsShown(window_, "btn_questionnaire"), offered) << address;
  }
}

TEST_F(MainWindowTest, TheDefaultClientIsConfirmedOnlyWhenItIsSo) {
  const std::string preferences = profile_ / "config/mimeapps.list";
  // A folder in the file's place makes writing fail; being empty, it can be removed below, and its
  // parent stays.
  std::filesystem::create_directories(preferences);  // nothing can be written there
  config::SetAppBool("DefaultClient", true);
  Open();
  SavePicture(handle(), "main_with_tips");
  Click(window_, "btn_set_as_default_client");
  EXPECT_FALSE(IsShown(window_, "box_default_client_success"));
  std::filesystem::remove(preferences);
  ASSERT_TRUE(window_->SetDefaultMailClient(true));
  EXPECT_TRUE(IsShown(window_, "box_default_client_success"));
}

TEST_F(MainWindowTest, TheGuideEndsAfterItsLastPage) {
  AddAccount("anna@example.org");
  Open();
  ui::ClientGuide(window_).Start();
  notify::MigrateNotification::GetList()->InvokeMigrateProgress(2, "anna@example.org", 0.5);
  SavePicture(handle(), "main_guide");
  // Escape must neither minimize the window nor end the guide, whose first page is still expected
  // below.
  act::Press(platform::kKeyEscape);
  EXPECT_EQ(platform::GetState(handle()), WindowState::kNormal);
  for (int page = 1; page <= 5; ++page) {
    EXPECT_FALSE(IsShown(window_, "tab_box"));
    EXPECT_TRUE(IsShown(window_, "lab_progress_num"));
    // Pages 1, 3 and 5 go on by a click, 2 and 4 by Return, so both ways are covered.
    page % 2 ? Click(window_, "guide_page_" + std::to_string(page)) : act::Press(platform::kKeyReturn);
  }
  EXPECT_TRUE(IsShown(window_, "tab_box"));
}

TEST_F(MainWindowTest, WithLittleMemoryTheSettingsViewGoesWhenItIsNotUsed) {
  auto* const host = static_cast<ui::Box*>(HostWindow::Open()->GetRoot());
  const auto visit = [host](int64_t gigabytes) {
    auto* const page = new ui::SettingsPage(gigabytes << 30, 1);
    host->Add(page);
    page->OnEnter();
    page->SetVisible(false);
    page->OnLeave();
    return page;
  };
  // The pages are made from left to right, so away is left last. Once its view has gone, the time
  // for back has run out as well, which shows that entering again kept that one. The page with 2
  // GiB keeps its view without a second visit.
  ui::SettingsPage *const roomy = visit(2), *const back = visit(1), *const away = visit(1);
  const ui::SettingsView* const kept = back->GetSettingsView();
  back->SetVisible(true);
  back->OnEnter();
  ASSERT_TRUE(RunUntil([&] { return !away->GetSettingsView(); }));
  EXPECT_TRUE(roomy->GetSettingsView());
  EXPECT_EQ(back->GetSettingsView(), kept);
  away->OnEnter();
  EXPECT_TRUE(away->GetSettingsView());
}

}  // namespace
}  // namespace test
