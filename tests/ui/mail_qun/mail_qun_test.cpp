/*
 * Runs the life of mail groups through the main window, from login over creating, inviting,
 * joining and renaming to dissolving and logout, against cloud services simulated by services_. A
 * command from a form or a flow goes to these services, its result lands in the mail group cache
 * and in storage, and the page is redrawn from there, so the tests compare cache, database and
 * controls. LogIn must come before OpenQuns, and MakeQun needs the page that OpenQuns has opened.
 * Much of this is asynchronous, hence the many waits before the next step.
 */
#include <gmock/gmock.h>

#include "engine/cloud/cloud_lifespan.h"
#include "engine/cloud/cloud_login.h"
#include "engine/cloud/cloud_service.h"
#include "engine/cloud/qun_flows.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_qun_cache.h"
#include "platform/sockets/network_monitor.h"
#include "platform/window/offered_data.h"
#include "protocol/channel/session_manager.h"
#include "protocol/cloud/cloud_bodies.h"
#include "protocol/cloud/token_registry.h"
#include "shared/service_settings.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/contacts/qun_providers.h"
#include "tests/peers/channel_services.h"
#include "tests/support/becomes.h"
#include "tests/ui/main_window/main_window_test_support.h"
#include "tests/ui/network/network_test_support.h"
#include "ui/contacts/contacts_page.h"
#include "ui/fields/combo_box.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/mail_qun/mail_qun_list.h"
#include "ui/mail_qun/mail_qun_member_item.h"
#include "ui/mail_qun/mail_qun_page.h"
#include "ui/mail_qun/qun_forms.h"
#include "ui/mail_qun/qun_windows.h"
#include "ui/mail_qun/send_invite_mail_window.h"
#include "ui/msgbox/msg_box.h"
#include "ui/toast/toast_window.h"

namespace test {
namespace {

constexpr char kAnna[] = "anna@mail.example";
// The address is just the part before the @; MakeQun appends the domain of the groups.
constexpr char kAddress[] = "night_reading", kMobile[] = "13800138000";

class MailQunTest : public MainWindowTest {
 protected:
  // The settings have to be in place before the session manager starts and the cloud services are
  // prepared. The account comes last, when these are ready for it.
  MailQunTest() {
    platform::SetLoopbackCounts(true);
    SetNetwork(true);
    shared::SetServiceSettings(shared::JsonRead(services_.settings()));
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Startup(); });
    qx::PrepareCloudServices();
    AddAccount(kAnna);
  }
  // Goes backwards through the constructor: first the window side, then the sessions, and the
  // settings at the end. services_ is a member and so still exists during all of it.
  void TearDown() override {
    MainWindowTest::TearDown();
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Shutdown(); });
    shared::SetServiceSettings({});
  }

  // Makes a call out of an asynchronous command by waiting for its answer, so that the steps of
  // LogIn can simply follow each other. An error counts as an answer as well: it fails the test
  // with its text but does not prolong the wait.
  void Send(cloud::CommandKind kind, const std::string& body) {
    bool answered = false;
    protocol::TokenRegistry::GetInstance()->GetTavikService()->CreateCommand(kind).Execute(
        body, [&](const cloud::CloudCommandResult& result) {
          EXPECT_FALSE(result.error) << shared::ToText(result.error);
          answered = true;
        });
    EXPECT_TRUE(RunUntil([&] { return answered; }));
  }
  // The order is fixed: the code exists once the SMS was asked for, it must be checked before the
  // number is bound, and the binding is entered in the cache after that.
  void LogIn() {
    Send(cloud::kSendSms, xqp::cloud::BuildMobileBody(kMobile));
    const shared::Json log = shared::JsonRead(services_.Order(R"({"do":"log","match":{"kind":"sms"}})"));
    // Takes the code from the log of the simulated service, where the last entry is the message
    // just sent.
    const std::string code = log.Find("entries")->items().back().Get("text", std::string());
    Send(cloud::kCheckVerifyCode, xqp::cloud::BuildMobileVerifyBody(kMobile, code, {}));
    const auto bound = client_.Expect<qx::DoneCallback>();
    qx::CloudService::Bind(kMobile, qx::CloudService::kFirstLogin, false, "", bound);
    EXPECT_FALSE(std::get<0>(bound.Wait()));
    cache::GetAppCloudCache()->SetBinding(1, {kMobile, kMobile, ""});
  }
  // The groups in the contacts tab.
  void OpenQuns() {
    Open();
    Click(window_, "op_contact");
    // The groups are filled in after the click, so selecting waits until there is something to
    // select.
    ASSERT_TRUE(RunUntil([&] { return !GetGroups()->GetVisibleElements().empty(); }));
    GetGroups()->Select({.kind = ui::ContactGroupInfo::kMailQuns});
  }
  ui::ContactGroupList* GetGroups() { return window_->FindControl<ui::ContactGroupList>("contact_group_list"); }
  static void Fill(ui::Window* window, const char* field, const std::string& text) {
    window->FindControl<ui::RichEdit>(field)->SetText(text);
  }
  std::string MakeQun(const std::string& address = kAddress) {
    Click(window_, "btn_create_qun");
    auto* const form = FindOpen<ui::CreateQunWindow>();
    Fill(form, "rchedt_qun_address", address);
    Fill(form, "rchedt_qun_name", "南窗夜读");
    Fill(form, "rchedt_my_name", "林知远");
    Click(form, "btn_ok");
    EXPECT_TRUE(RunUntil([] { return FindOpen<ui::CreateQunSuccessWindow>(); }));
    const std::string whole = address + "@groups.example";
    EXPECT_TRUE(Becomes([&] { return GetMembers(whole); }, "林知远 "));
    return whole;
  }
  // Puts a space behind each name, the last one included, so a group of one gives "林知远 " and one
  // without members gives an empty string. The order is that of the cache, and the expected texts
  // depend on it.
  static std::string GetMembers(const std::string& address) {
    std::string names;
    for (const auto& [email, member] : cache::GetMailQunCache()->GetMembers(address)) names += member.Name + " ";
    return names;
  }
  // Needs an open T. Waits until it is gone, so that a later FindOpen of the same type cannot
  // return the old window.
  template <class T>
  void CloseOpen() {
    act::Close(FindOpen<T>()->GetHandle());
    ASSERT_TRUE(RunUntil([] { return !FindOpen<T>(); }));
  }
  void Answer(const char* button) {
    ASSERT_TRUE(RunUntil([] { return FindOpen<ui::MsgBox>(); }));
    // The handle is kept before the click, since the box may be gone afterwards. A different
    // handle then means that this question is done and another has followed, so two calls in a row
    // answer two boxes.
    const auto answered = FindOpen<ui::MsgBox>()->GetHandle();
    Click(FindOpen<ui::MsgBox>(), button);
    ASSERT_TRUE(RunUntil([&] {  // the next one may be there already
      const auto* const box = FindOpen<ui::MsgBox>();
      return !box || box->GetHandle() != answered;
    }));
  }
  // Compares with the string resource and not with fixed words. As the text is part of the
  // condition, a fault left from an earlier attempt at the same label does not end the wait.
  bool IsFault(ui::Window* window, const char* label, const char* text_id) {
    return RunUntil([&] { return IsShown(window, label) && TextOf(window, label) == ui::GetStringById(text_id); });
  }
  // Of the row of a member, by its number.
  ui::Control* FindInRow(int row, const char* name) {
    // Looks the row up anew at each call, because the list can change between two steps. Rows
    // count from 0: with Anna in row 0, Ben is in row 1.
    auto* const list = window_->FindControl<ui::Box>("box_member_list");
    return static_cast<ui::Box*>(list->GetItemAt(row))->FindSubControl(name);
  }

  ChannelServices services_;
};

TEST_F(MailQunTest, WithoutALoginTheTabOffersOne) {
  Open();
  window_->SwitchToTab(ui::kTabContacts);
  // The cast to a reference throws if the contacts page does not offer this interface, so a wrong
  // page fails the test here.
  dynamic_cast<ui::MailQunTab&>(*window_->GetPage(ui::kTabContacts)).ShowMailQuns();
  ASSERT_TRUE(RunUntil([&] { return !GetGroups()->GetVisibleElements().empty(); }));
  EXPECT_TRUE(IsShown(window_, "btn_open_qun"));
  SavePicture(window_->GetHandle(), "qun_logged_out");
  Click(window_, "btn_create_qun");
  // Without a login the button must lead to a question instead of the form for a new group.
  ASSERT_TRUE(FindOpen<ui::MsgBox>());
  EXPECT_EQ(TextOf(FindOpen<ui::MsgBox>(), "subject"), ui::GetStringById("STRID_QUN_MBOX_OPEN_CONTENT"));
}

TEST_F(MailQunTest, AGroupIsMadeChangedAndDissolved) {
  LogIn();
  OpenQuns();
  EXPECT_TRUE(IsShown(window_, "box_placeholder"));
  Click(window_, "btn_create_qun");
  auto* const form = FindOpen<ui::CreateQunWindow>();
  // With its fields still empty the form must not be ready to send.
  EXPECT_FALSE(form->FindControl("btn_ok")->IsEnabled());
  Fill(form, "rchedt_qun_address", "yedu@");
  Fill(form, "rchedt_qun_name", "a.b,c.");
  Fill(form, "rchedt_my_name", "林知远");
  Click(form, "btn_ok");
  // Checked right after the click, without waiting: the form itself must refuse "yedu@", whose @
  // does not belong in this field.
  EXPECT_TRUE(IsShown(form, "lab_error_address"));
  SavePicture(form->GetHandle(), "qun_create");
  Fill(form, "rchedt_qun_address", kAddress);
  Click(form, "btn_ok");
  // With the address corrected the name is refused. The tip ends with the forbidden characters,
  // once each and in the order they appear: "a.b,c." has a dot, a comma and a second dot, which
  // gives ".,".
  EXPECT_EQ(TextOf(form, "lab_error_qun_name"), ui::GetStringById("STRID_QUN_NAME_ERROR_TIPS") + ".,");
  CloseOpen<ui::CreateQunWindow>();

  const std::string address = MakeQun();
  SavePicture(FindOpen<ui::CreateQunSuccessWindow>()->GetHandle(), "qun_success");
  Click(FindOpen<ui::CreateQunSuccessWindow>(), "btn_invite");
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::SendInviteMailWindow>(); }));
  auto* const invite = FindOpen<ui::SendInviteMailWindow>();
  act::Type("other@groups.example;");  // a group is no member
  Click(invite, "btn_ok");
  // Zero requests show that the address was held back in the window and not refused by the
  // service.
  EXPECT_EQ(services_.Count(R"("kind":"request","name":"SEND_INVITE_MAIL")"), 0);
  Click(invite, "rchedt_invitee");
  act::Type("ben@mail.example;zoe@far.example;");
  SavePicture(invite->GetHandle(), "qun_invite");
  Click(invite, "btn_ok");
  Answer("btn_yes");
  qx::RefreshMailQuns(false);
  // Nobody has given the invited a name yet, so their addresses stand in its place.
  ASSERT_TRUE(Becomes([&] { return GetMembers(address); }, "林知远 ben@mail.example zoe@far.example "));
  ASSERT_TRUE(Becomes([&] { return TextOf(window_, "lab_member_count"); }, "3人"));

  // While a name is written others come and go.
  Hover(FindInRow(1, "lab_name"));
  Click(FindInRow(1, "btn_modify_name"));
  act::Type("本");
  const auto removed = client_.Expect<qx::DoneCallback>();
  // Started as a flow and not by the menu, so that the name being written in row 1 keeps the
  // keyboard while Zoe disappears.
  qx::RemoveQunMemberFlow::Start(address, "", "zoe@far.example", kAnna, removed);
  EXPECT_EQ(std::get<0>(removed.Wait()), nullptr);
  // The list must have shrunk before Return is pressed; otherwise the name would be finished
  // before the change it has to survive.
  ASSERT_TRUE(Becomes([&] { return TextOf(window_, "lab_member_count"); }, "2人"));
  act::Press(platform::kKeyReturn);
  ASSERT_TRUE(Becomes([&] { return GetMembers(address); }, "林知远 本 "));
  ASSERT_TRUE(Becomes([&] { return static_cast<ui::Label*>(FindInRow(1, "lab_name"))->GetText(); }, "本"));
  EXPECT_EQ(window_->GetFocusControl(), FindInRow(1, "box_name")->GetParent()) << "the keys stay with him";
  Click(window_, "option_no_check");
  // The click is done when the cache no longer asks for the owner's consent, not when the option
  // looks selected.
  ASSERT_TRUE(RunUntil([&] { return !cache::GetMailQunCache()->GetQunInfo(address)->OwnerCheck; }));
  SavePicture(window_->GetHandle(), "qun_page");

  Click(window_, "btn_modify_info");
  auto* const profile = FindOpen<ui::QunProfileWindow>();
  Fill(profile, "rchedt_qun_name", "南窗");
  SavePicture(profile->GetHandle(), "qun_profile");
  Click(profile, "btn_ok");
  ASSERT_TRUE(RunUntil([&] { return TextOf(window_, "lab_qun_name") == "南窗" && !FindOpen<ui::QunProfileWindow>(); }));
  // The page shows the new name already, but this asks the database whether it was stored as well.
  EXPECT_TRUE(client_.OnDb([&] {
    entity::QunProfile stored;
    return storage::ContactsStorage::GetInstance()->qun_provider()->Get(address, &stored) && stored.Name == "南窗";
  }));

  Click(window_, "btn_drop_qun");
  Answer("btn_yes");
  // Dissolving the one group leaves the cache empty, and with that the placeholder from the start
  // has to return.
  ASSERT_TRUE(Becomes([&] { return cache::GetMailQunCache()->GetAllQuns(); }, testing::IsEmpty()));
  EXPECT_TRUE(RunUntil([&] { return IsShown(window_, "box_placeholder"); }));
}

TEST_F(MailQunTest, RefusalsStandAtTheirField) {
  LogIn();
  OpenQuns();
  const std::string address = MakeQun();
  CloseOpen<ui::CreateQunSuccessWindow>();
  Click(window_, "btn_create_qun");
  auto* const form = FindOpen<ui::CreateQunWindow>();
  Fill(form, "rchedt_qun_address", kAddress);
  Fill(form, "rchedt_qun_name", "again");
  Fill(form, "rchedt_my_name", "me");
  Click(form, "btn_ok");
  // The first group holds this address already, so the refusal comes with the answer of the
  // service and has to be waited for.
  EXPECT_TRUE(IsFault(form, "lab_error_address", "STRID_QUN_ERROR_QUN_ALREADY_EXIST"));
  CloseOpen<ui::CreateQunWindow>();

  Click(window_, "btn_join_qun");
  auto* const join = FindOpen<ui::JoinToQunWindow>();
  SavePicture(join->GetHandle(), "qun_join");
  Fill(join, "rchedt_qun_address", "nobody_here");
  Fill(join, "rchedt_my_name", "me");
  Click(join, "btn_ok");
  EXPECT_TRUE(IsFault(join, "lab_error_address", "STRID_QUN_ERROR_QUN_NOT_EXIST"));
  // The spaces must be cut off: the fault is then that Anna is already a member, and not that
  // there is no such group.
  Fill(join, "rchedt_qun_address", std::string(" ") + kAddress + " ");
  Click(join, "btn_ok");
  EXPECT_TRUE(IsFault(join, "lab_error_address", "STRID_QUN_ERROR_ALREADY_IN_QUORVANE"));
}

TEST_F(MailQunTest, MembersAreManagedInTheirMenuAndSearchingFindsTheGroup) {
  LogIn();
  OpenQuns();
  const std::string address = MakeQun();
  CloseOpen<ui::CreateQunSuccessWindow>();
  const auto invited = client_.Expect<qx::DoneCallback>();
  // Adds both through the service and with names, so the rows are ready for the menus without
  // going through the invitation window.
  qx::QunService::AddMember(address, "", kAnna, "Anna", {{"ben@mail.example", "Ben"}, {"zoe@far.example", "Zoe"}},
                            invited);
  EXPECT_EQ(std::get<0>(invited.Wait()), nullptr);
  qx::RefreshMailQuns(false);
  ASSERT_TRUE(Becomes([&] { return TextOf(window_, "lab_member_count"); }, "3人"));
  enum Command { kTransfer = 4, kRemove = 5 };  // their places in the menu of a narrow row
  const auto choose = [&](int row, Command command) {
    auto* const list = window_->FindControl<ui::Box>("box_member_list");
    // Opens the menu directly; settling lets it appear before the keys are sent to it.
    static_cast<ui::MailQunMemberItem*>(list->GetItemAt(row))->ShowMoreMenu();
    act::Settle();
    // The value of the command is the number of steps down, so kTransfer presses Down four times
    // and kRemove five times. A change to the order of the menu has to be followed in the enum.
    for (int i = 0; i < command; ++i) act::Press(platform::kKeyDown);
    act::Press(platform::kKeyReturn);
  };
  // Row 2 is Zoe. The first answer confirms the transfer, the second the invitation that is
  // offered instead, and the request counted below shows that it was sent.
  choose(2, kTransfer);  // to somebody who cannot manage it
  Answer("btn_yes");
  Answer("btn_yes");  // so he is invited
  EXPECT_TRUE(Becomes([&] { return services_.Count(R"("kind":"request","name":"INVITE_QUOR_VANE")"); }, 1));
  choose(2, kRemove);
  Answer("btn_yes");
  ASSERT_TRUE(Becomes([&] { return GetMembers(address); }, "林知远 Ben "));

  // The letters are the pinyin initials of 南窗夜读: nan, chuang, ye, du. The name itself is not
  // typed, so the search has to know them.
  Fill(window_, "re_search_contact", "ncyd");
  auto* const found = window_->FindControl<ui::ContactGroupList>("contact_search_list");
  ASSERT_TRUE(Becomes([&] { return found->GetSelected().kind; }, ui::ContactGroupInfo::kMailQuns));
  EXPECT_EQ(found->GetSelected().count, 1);
  Fill(window_, "re_search_contact", "");

  // Ben needs one answer and no invitation. When the group is his, Anna gets the button to leave,
  // which serves as the sign that the transfer is done.
  choose(1, kTransfer);
  Answer("btn_yes");
  ASSERT_TRUE(RunUntil([&] { return IsShown(window_, "btn_leave_qun"); }));
  Click(window_, "btn_leave_qun");
  Answer("btn_yes");
  EXPECT_TRUE(Becomes([&] { return cache::GetMailQunCache()->GetAllQuns(); }, testing::IsEmpty()));
}

TEST_F(MailQunTest, WhoeverHasTheAddressJoinsAnOpenGroupAndALogoutTakesAllGroupsAway) {
  LogIn();
  OpenQuns();
  const std::string address = MakeQun();
  Click(FindOpen<ui::CreateQunSuccessWindow>(), "btn_copy_url");
  const std::string link = "/join/" + address;
  // Looks for the end of the link alone, so the host in front of it may be whatever the settings
  // say.
  EXPECT_TRUE(RunUntil([&] { return platform::GetClipboard().GetText().find(link) != std::string::npos; }));
  CloseOpen<ui::CreateQunSuccessWindow>();
  ASSERT_TRUE(RunUntil([&] { return IsShown(window_, "option_no_check"); }));
  Click(window_, "option_no_check");
  // The group must be open before Ben asks to join, since he is expected among the members without
  // the owner agreeing.
  ASSERT_TRUE(RunUntil([&] { return !cache::GetMailQunCache()->GetQunInfo(address)->OwnerCheck; }));

  const int64_t ben = AddAccount("ben@mail.example");
  Click(window_, "btn_join_qun");
  auto* const join = FindOpen<ui::JoinToQunWindow>();
  // Two accounts are there now, and the form has to be told which one joins. The entries are keyed
  // by the account id written as text.
  ASSERT_TRUE(join->FindControl<ui::ComboBox>("combox_account")->SelectItemByKey(std::to_string(ben)));
  Fill(join, "rchedt_qun_address", kAddress);
  Fill(join, "rchedt_my_name", "Ben");
  Click(join, "btn_ok");
  Answer("btn_yes");
  ASSERT_TRUE(Becomes([&] { return GetMembers(address); }, "林知远 Ben "));

  qx::CloudLifespan::GetInstance()->AfterLogout();
  // The cache must be empty as soon as the call returns, while the page may follow later. The
  // stored groups have to go too, or they could outlast the logout.
  EXPECT_TRUE(cache::GetMailQunCache()->GetAllQuns().empty());
  EXPECT_TRUE(RunUntil([&] { return IsShown(window_, "box_open_qun"); }));
  EXPECT_TRUE(client_.OnDb([] {
    std::vector<entity::QunProfile> stored;
    return storage::ContactsStorage::GetInstance()->qun_provider()->GetAll(&stored) && stored.empty();
  }));
}

// What an answer leaves out is gone, and one that is no list changes nothing.
TEST_F(MailQunTest, TheGroupsFollowTheCloud) {
  LogIn();
  OpenQuns();
  MakeQun();
  CloseOpen<ui::CreateQunSuccessWindow>();
  // Lays down the body of the next answer before the flow starts, then runs the flow to its end.
  // The result joins the outcome and the number of cached groups, so "ok 1" means no error and one
  // group.
  const auto list = [&](const std::string& answer, bool force) {
    services_.Order(R"({"do":"next","service":154,"body":)" + answer + "}");
    const auto listed = client_.Expect<qx::ListQunFlow::Callback>();
    qx::ListQunFlow::Start({kAnna}, force, listed);
    const auto& [error, profiles, members] = listed.Wait();
    return (error ? error->description : "ok") + " " + std::to_string(cache::GetMailQunCache()->GetAllQuns().size());
  };
  // Here the answer has a code of 200 but no list in it. That must be an error and leave the one
  // group alone, unlike the empty list further down.
  EXPECT_EQ(list(R"({"code":200,"data":{}})", false), "No list came. 1");
  EXPECT_EQ(list(R"({"code":200,"data":{"group":[{"address":"night_reading@groups.example"}]}})", false), "ok 1");
  // Another group is named here, yet the flow ends with an error; the text has to be compared
  // along with the count, which stays at 1.
  EXPECT_EQ(list(R"({"code":200,"data":{"group":[{"address":"a@b.example","owner_uid":"x"}]}})", true),
            "Mail qun have no change. 1");
  // An empty list is still a list: the group it leaves out goes, and the count falls from 1 to 0.
  // The database is asked afterwards to show that it went there as well.
  EXPECT_EQ(list(R"({"code":200,"data":{"group":[]}})", true), "ok 0");
  EXPECT_TRUE(client_.OnDb([] {
    std::vector<entity::QunProfile> stored;
    return storage::ContactsStorage::GetInstance()->qun_provider()->GetAll(&stored) && stored.empty();
  }));
}

}  // namespace
}  // namespace test
