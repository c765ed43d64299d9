/*
 * Pushes new mails into the queue and reads the popup that comes of them. The queue gathers mails
 * by account and shows one account at a time; the popup lists the newest three, or just a number
 * when subjects are switched off or the client is locked. Most tests push mails that exist in
 * memory alone, and those that need a server get theirs from Receive(). Popup() and Row() look the
 * window up anew at each call, because a click, a lock or a removed account can change or close it
 * between two steps.
 */
#include "engine/accounts/account_life_span.h"
#include "engine/listing/mail_list_service.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/notification_center.h"
#include "model/settings/config_service_manager.h"
#include "tests/support/becomes.h"
#include "tests/ui/main_window/main_window_test_support.h"
#include "ui/base/window_util.h"
#include "ui/framework/list_box.h"
#include "ui/mail_read_window/mail_read_window.h"
#include "ui/main_window/main_window.h"
#include "ui/popups/mail_notification_queue.h"
#include "ui/popups/mail_notification_window.h"

namespace ui {
namespace {

class MailNotificationTest : public test::MainWindowTest {
 protected:
  // The main window must exist before mails are pushed, as a click on the popup leads into it. The
  // account is a member and has been added by now.
  MailNotificationTest() {
    UseRecordingPages();
    GetOrCreateMainWindow();
  }

  // One counter gives the id and the date, so a mail made later is also the newer one.
  std::shared_ptr<entity::MailMeta> Mail(const std::string& from, const std::string& subject, int64_t account = 0) {
    ++last_id_;
    return std::make_shared<entity::MailMeta>(entity::MailMeta{.LocalId = last_id_,
                                                               .account_id = account ? account : account_,
                                                               .ReceivedDate = last_id_,
                                                               .Mailbox = "INBOX",
                                                               .Subject = subject,
                                                               .Froms = {from, "somebody@example.com"}});
  }
  // All mails of a call must belong to one account, that of the first. The popup slides into
  // place, so positions and clicks are reliable after this wait; where no popup comes up it ends
  // at once.
  static void Push(const entity::MailMetas& mails) {
    MailNotificationQueue::GetInstance()->Push(mails[0]->account_id, mails);
    EXPECT_TRUE(test::RunUntil([] { return !Popup() || !Popup()->IsSliding(); }));
    test::act::Settle();
  }
  static MailNotificationWindow* Popup() { return MailNotificationWindow::Find(); }
  // Needs an open popup with that many rows.
  static Box* Row(int index) { return static_cast<Box*>(Popup()->FindControl<ListBox>("mail_list")->GetItemAt(index)); }

  // All texts that can be seen, from top to bottom.
  static std::string Read() {
    test::act::Settle();
    if (!Popup() || !platform::IsVisible(Popup()->GetHandle())) return "nothing";
    std::string texts;
    const auto add = [&](Control* control) {
      const auto* const label = dynamic_cast<Label*>(control);
      if (label && !label->GetText().empty()) texts += label->GetText() + "|";
      // Saying no to every control keeps the search going, so it visits all visible ones instead
      // of stopping at the first label.
      return false;
    };
    Popup()->GetRoot()->FindControl(add, {}, kFindVisible);
    return texts;
  }

  // Waits for the end of the removal, so that the popup can be read right after it.
  void Remove(int64_t account) {
    const auto removed = client_.Expect<std::function<void(bool)>>();
    qx::AccountLifeSpan::DoRemove(account, true, removed);
    removed.Wait();
  }
  static void LockWithCode() {
    qx::AppLocker* const locker = qx::AppLocker::GetInstance();
    // A locker that is asked for its unlocking window gets a function that does nothing, so no
    // such window disturbs the count of visible ones.
    locker->SetDesktop({.show_unlock_window = [] {}});
    ASSERT_TRUE(locker->EnableLock("1234"));
    locker->Lock();
  }

  // Three new mails of an account on a real server.
  entity::MailMetas Receive() {
    // The server is started here and not with the fixture, since few tests need one. The account
    // added for it is a second one beside account_.
    server_.emplace();
    server_->AddUser(kUser, "secret");
    for (const char* subject : {"one", "two", "three"}) {
      server_->Deliver(kUser, "INBOX", std::string("From: b@example.com\r\nSubject: ") + subject + "\r\n\r\nHello\r\n");
    }
    const int64_t account = client_.AddIMAPAccount(*server_, kUser, "secret");
    const auto listed = client_.Expect<qx::ListMailCallback>();
    qx::ListNewMails(cache::GetMailboxById(account, "INBOX"), {}, qx::kAllMails, 2, listed);
    listed.Wait();
    return client_.ReadStoredMails(account, "INBOX");
  }

  static constexpr char kUser[] = "anna@example.org";
  const int64_t account_ = AddAccount("zhiyuan@shanque.example");
  int64_t last_id_ = 0;
  std::optional<test::Dovecot> server_;
};

TEST_F(MailNotificationTest, TheNewestThreeAreListedInTheCorner) {
  // With a second account the popup is headed by the address of the account; with a single one the
  // heading just says that there is new mail.
  AddAccount("other@example.org");
  const entity::MailMetas older = {Mail("A", "a"), Mail("B", "b"), Mail("周牧", "作者来访的行程和两个小问题"),
                                   Mail("城市图书馆", "馆际借阅：您预约的 3 册图书已到馆")};
  const auto newest = Mail("许南乔", "周六读书会的座位表");
  newest->SetAtMe(true);
  // Out of order and with one mail twice. Sorted by date, the last three made are listed, and the
  // button counts five, so the double one counts once.
  Push({older[0], older[3], newest, older[2], older[1], older[3]});
  EXPECT_EQ(Read(),
            "zhiyuan@shanque.example|许南乔|@我|周六读书会的座位表|城市图书馆|馆际借阅：您预约的 3 册图书已到馆|"
            "周牧|作者来访的行程和两个小问题|查看全部5封新邮件|");
  const Rect area = GetMonitorWorkArea(0);
  // The popup is 340 wide and 260 high, with 18 left to the edges.
  EXPECT_EQ(Popup()->GetPos(), (Rect{area.right - 358, area.bottom - 278, area.right - 18, area.bottom - 18}));
  // Until the user has moved the pointer, nobody may be there to read it, so it stays.
  EXPECT_FALSE(Popup()->CanAutoClose()) << "nobody has been there to see it";

  // The pointer goes over both rows to show that the buttons follow it and leave the row before.
  test::Hover(Row(1));
  test::Hover(Row(0));
  EXPECT_TRUE(Row(0)->FindSubControl("btn_del")->IsVisible());
  EXPECT_FALSE(Row(1)->FindSubControl("btn_del")->IsVisible());
  EXPECT_TRUE(Popup()->CanAutoClose());
  // The highlight fades in and out, so its end has to be waited for before the picture is taken.
  EXPECT_TRUE(test::RunUntil([] { return Row(0)->GetHotAlpha() == 255 && Row(1)->GetHotAlpha() == 0; }));
  test::SavePicture(Popup()->GetHandle(), "new_mail_popup");
}

TEST_F(MailNotificationTest, AStrangersTextIsOnlyText) {
  const std::string markup = R"(<Button text="x" /><n>&amp; %s%s%n %d {0} file='x')";
  // The popup marks mails with @我 itself, so a sender must not be able to write that mark. Taking
  // it out once would turn "@@我我" into a new one, so it is taken out until none is left. A subject
  // that is empty after that gets the text for no subject. The second mail is newer and is
  // therefore read first.
  Push({Mail("Boss@@我我", "@了你"), Mail(markup, markup)});
  EXPECT_EQ(Read(), "新邮件|" + markup + "|" + markup + "|Boss|（无主题）|");
  test::Click(Popup(), "closebtn");

  // An invisible character inside the mark must not hide it: it goes first, then the mark. The
  // character that turns the direction of writing is dropped too, and the vertical tab becomes a
  // space.
  Push({Mail("Boss@\u200B我", "\u202E我@\vnow")});
  EXPECT_EQ(Read(), "新邮件|Boss|我@ now|");
  test::Click(Popup(), "closebtn");

  // A million letters must neither widen the window nor push the mark or the subject under the
  // buttons that appear on the pointed row.
  const auto endless = Mail(std::string(1'000'000, 'W'), "first\r\nsecond" + std::string(1'000'000, 'W'));
  endless->SetAtMe(true);
  Push({endless});
  test::Hover(Row(0));
  EXPECT_EQ(Popup()->GetPos().width(), 340);
  EXPECT_LE(Row(0)->FindSubControl("box_at_me")->GetPos().right, Row(0)->FindSubControl("btn_read")->GetPos().left);
  EXPECT_LE(Row(0)->FindSubControl("subject")->GetPos().right, Row(0)->FindSubControl("btn_read")->GetPos().left);
  EXPECT_TRUE(test::Becomes([] { return Row(0)->GetHotAlpha(); }, 255));
  test::SavePicture(Popup()->GetHandle(), "new_mail_popup_long");
}

TEST_F(MailNotificationTest, AccountsTakeTurnsAndANumberGrowsInPlace) {
  const int64_t second = AddAccount("second@example.org"), third = AddAccount("third@example.org");
  // Without subjects the popup gives a number for each account, which the steps below can follow.
  config::SetAppBool("FloatWindowShowSubject", false);
  const auto first = Mail("A", "a");
  Push({first});
  Push({Mail("B", "b", third)});
  Push({Mail("B", "b", second), Mail("C", "c", second), Mail("D", "d", second)});
  // The account that is shown gets more mail. The first mail was counted before, so the number
  // becomes 2 and not 3.
  Push({first, Mail("E", "e")});
  EXPECT_EQ(Read(), "新邮件|收到2封新邮件|");
  EXPECT_TRUE(Popup()->CanAutoClose()) << "others wait";
  test::Hover(Row(0));  // it stays, however long the removal waits for the disk

  Remove(third);
  // The third account came next in line but has been removed, so the second one with its three
  // mails follows.
  test::Click(Popup(), "closebtn");
  EXPECT_EQ(Read(), "新邮件|收到3封新邮件|");

  // This mail waits behind the second account. The removal closes the popup, and with popups
  // switched off in between nothing may take its place.
  Push({Mail("F", "f")});
  config::SetAppBool("NewMailFloatWindow", false);
  Remove(second);
  EXPECT_EQ(Read(), "nothing");
}

TEST_F(MailNotificationTest, ALockedClientTellsOnlyTheNumber) {
  const entity::MailMetas mails = Receive();
  Push({mails[0]});
  EXPECT_TRUE(Read().contains(mails[0]->Subject));
  // The popup already shows a sender and a subject, and the lock has to replace both by a number.
  LockWithCode();
  EXPECT_EQ(Read(), "新邮件|收到1封新邮件|");
  test::Click(Popup(), "closebtn");

  Push({mails[1], mails[2]});
  EXPECT_EQ(Read(), "新邮件|收到2封新邮件|");
  test::Hover(Row(0));
  // Under a lock, mails can't be read or deleted from the popup, even with the pointer on the row.
  EXPECT_FALSE(test::IsShown(Popup(), "btn_read") || test::IsShown(Popup(), "btn_del"));
  test::SavePicture(Popup()->GetHandle(), "new_mail_popup_locked");
  test::Click(Popup(), "closebtn");

  const auto is_open = [] { return test::FindOpen<MailReadWindow>() != nullptr; };
  const auto is_unread = [&] { return client_.ReadStoredMails(mails[0]->account_id, "INBOX")[0]->Unread; };
  Push({mails[0]});
  // A click while locked closes the popup and opens nothing. It is remembered, however: after the
  // unlocking the mail opens and counts as read.
  test::Click(Row(0));
  ASSERT_TRUE(test::RunUntil([] { return !Popup(); }));
  EXPECT_TRUE(!is_open() && is_unread() && test::GetVisibleWindows().empty());
  ASSERT_TRUE(qx::AppLocker::GetInstance()->Unlock("1234", nullptr));
  EXPECT_TRUE(test::RunUntil([&] { return is_open() && !is_unread(); }));
}

TEST_F(MailNotificationTest, ALockInTheMiddleOfTheSlideLeavesTheNumberInTheCornerUntilTheUserIsBack) {
  // Goes to the queue directly, because Push() would wait until the slide is over.
  MailNotificationQueue::GetInstance()->Push(account_, {Mail("A", "a"), Mail("B", "b"), Mail("C", "c")});
  ASSERT_TRUE(Popup()->IsSliding());
  LockWithCode();
  EXPECT_EQ(Read(), "新邮件|收到3封新邮件|");
  const Rect area = GetMonitorWorkArea(0);
  // The number needs a height of 102 and not the 260 of the list, so the slide that is under way
  // has to end at a new place.
  const Rect corner{area.right - 358, area.bottom - 120, area.right - 18, area.bottom - 18};
  EXPECT_TRUE(test::RunUntil([&] { return !Popup()->IsSliding() && Popup()->GetPos() == corner; }));

  // The movement is the sign that the user is back, and its place outside the popup lets the time
  // run out.
  test::act::Move(Popup()->GetHandle(), {-200, -200});
  EXPECT_TRUE(test::RunUntil([] { return !Popup(); }, 60000));
}

TEST_F(MailNotificationTest, TheButtonsOfARowReachTheServer) {
  const entity::MailMetas mails = Receive();
  const int64_t account = mails[0]->account_id;
  Push({mails[0], mails[1]});
  Push({mails[2]});
  // A button takes its row away, so the first round marks mails[0] as read and the second deletes
  // mails[1], both through row 0. That leaves mails[2].
  for (const char* button : {"btn_read", "btn_del"}) {
    test::Hover(Row(0));
    test::Click(Row(0)->FindSubControl(button));
  }
  EXPECT_EQ(Read(), "anna@example.org|b|" + mails[2]->Subject + "|");
  const std::string trash = cache::GetMailboxByType(account, 4).Id;
  // The deletion travels to the server on its own, so the mail may arrive in the trash long after
  // the click.
  ASSERT_TRUE(test::Becomes([&] { return server_->ReadMails(kUser, trash).size(); }, 1, 30000));
  EXPECT_TRUE(server_->ReadMails(kUser, trash)[0].contains("Subject: " + mails[1]->Subject));
  const entity::MailMetas left = client_.ReadStoredMails(account, "INBOX");
  ASSERT_EQ(left.size(), 2u);
  // What is left is mails[0], now read, and mails[2], still unread.
  EXPECT_EQ(std::pair(left[0]->Unread, left[1]->Unread), std::pair(false, true));
}

TEST_F(MailNotificationTest, AClickLeadsToWhereTheMailsAreNow) {
  const auto first = Mail("A", "a"), second = Mail("B", "b");
  Push({first, second});
  EXPECT_EQ(Popup()->BuildOpenTarget().kind, NotificationTarget::kSelectMail);
  EXPECT_EQ(Popup()->BuildOpenTarget().mailbox, "INBOX");

  // A copy, because the popup holds the first object: changing that in place would move the mail
  // without any notice.
  const auto moved = std::make_shared<entity::MailMeta>(*first);
  moved->Mailbox = "Work";
  using Observer = notify::MailNotification::Observer;
  notify::MailNotification::GetList()->Notify(&Observer::OnMailsMoved, entity::MailMetas{moved});
  // The two mails are in different mailboxes now, so there is no common list in which to select
  // one.
  EXPECT_EQ(Popup()->BuildOpenTarget().kind, NotificationTarget::kSelectMailbox);
  notify::MailNotification::GetList()->Notify(&Observer::OnMailsDeleted, std::vector{second->key()});
  // One mail is left, and the popup must hold the object that came with the notice, not its old
  // one.
  EXPECT_EQ(Popup()->BuildOpenTarget().mail, moved);
  test::Click(Popup(), "closebtn");

  // A fourth mail is needed: the button for the whole number stands for more than the three rows.
  Push({Mail("C", "c"), Mail("D", "d"), Mail("E", "e"), Mail("F", "f")});
  test::Click(Popup(), "btn_total_mails");
  EXPECT_TRUE(test::RunUntil([] { return !Popup(); }));
  EXPECT_TRUE(platform::IsVisible(GetMainWindow()->GetHandle()));
  EXPECT_EQ(std::ranges::count(calls_, "mail select INBOX 0"), 1);
}

TEST_F(MailNotificationTest, WhatTheUserSeesInTheMainWindowIsNotAnnounced) {
  // Pushes a fresh mail, as one that was announced before would prove nothing, and removes the
  // popup so that the next case starts without one.
  const auto is_announced = [&] {
    Push({Mail("A", "a")});
    const bool shown = Popup();
    if (shown) Popup()->Destroy();
    test::act::Settle();
    return shown;
  };
  Open()->ShowMainWindow();
  const std::pair<entity::Mailbox, bool> cases[] = {{{}, false},  // all accounts together
                                                    {{.account_id = account_ + 1, .Id = "INBOX"}, true},
                                                    {{.account_id = account_, .Id = "Work"}, true},
                                                    {{.account_id = account_, .Id = "INBOX"}, false}};
  for (const auto& [shown, announced] : cases) {
    mail_->mailbox = shown;
    EXPECT_EQ(is_announced(), announced) << shown.account_id << shown.Id;
  }
  // The mailbox is still selected, but hidden behind the contacts, so the mail is announced.
  window_->ShowContactsTab();
  EXPECT_TRUE(is_announced());
  window_->SelectMailTab();
  test::HostWindow::Open();
  EXPECT_TRUE(is_announced()) << "another window is in front";
}

}  // namespace
}  // namespace ui
