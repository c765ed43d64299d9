/*
 * Drives the settings page by script, much as a user clicks and fills it in, and checks the effect
 * in the client's caches, services and windows. Eval takes a script into the page together with
 * short helpers such as find and fill, and brings the answer back as text; WaitFor is for answers
 * that need time. SetUp opens the page with one account and two rules, and MakeMeans adds a
 * template, a signature and a calendar. Restart empties what is held in memory and loads it again,
 * which separates what was stored from what was merely remembered.
 */
#include <filesystem>

#include "engine/application/core_data.h"
#include "engine/lock/shortcut_manager.h"
#include "engine/pages/default_mail_client.h"
#include "engine/pages/web_ui_data_loader.h"
#include "engine/rules/mail_filter.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/cloud_data_cache.h"
#include "model/lookup/account_util.h"
#include "model/lookup/calendar_sync_error.h"
#include "model/settings/config_service_manager.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "protocol/proxy/custom_proxy_manager.h"
#include "shared/service_settings.h"
#include "shared/win.h"
#include "storage/account/account_config_provider.h"
#include "tests/peers/proxy_server.h"
#include "tests/support/becomes.h"
#include "tests/ui/main_window/main_window_test_support.h"
#include "ui/base/dialog_window.h"
#include "ui/base/html_loader.h"
#include "ui/base/sys_setting.h"
#include "ui/fields/calendar_settings.h"
#include "ui/folders/letter_classification_window.h"
#include "ui/framework/global_resources.h"
#include "ui/lock/app_locker_window.h"
#include "ui/login_window/server_setting_window.h"
#include "ui/main_window/global_settings.h"
#include "ui/msgbox/msg_box.h"
#include "ui/settings_page/settings_view.h"
#include "ui/settings_page/settings_view_controller.h"
#include "ui/signature/signature_controller.h"

namespace test {
namespace {

using config::GetAppBool;

// The settings page in the main window, and what the user does there by script.
class SettingsPageTest : public MainWindowTest {
 protected:
  // The page files are loaded before the window opens, and the account and its rules exist by then
  // too. The last wait matters to each test: a script that ran before the controls are there would
  // find nothing to click.
  void SetUp() override {
    StartBrowser();
    const std::string folder = platform::GetKnownFolder(platform::KnownFolder::kLibrary);
    ASSERT_TRUE(qx::WebUIDataLoader::GetInstance()->Load(platform::JoinPath(folder, "webui.zip")));
    ui::HtmlLoader::GetInstance()->Reload();
    UseRecordingPages();
    account_ = AddAccount("anna@example.org");
    rules()->set_rules(account_, {MakeRule("first"), MakeRule("second")});
    config::SetAppBool("AutoRun", false);  // as the start finds it
    Open();
    window_->GotoSettingsLabel("account");
    ASSERT_TRUE(WaitFor("String(!!find('playAudio'))", "true"));
  }

  static qx::FilterManager* rules() { return qx::FilterManager::GetInstance(); }
  // The sender doubles as the name by which tests recognise a rule, read back from
  // conditions[0].value. A new rule has one operation, so a second one shows that it was edited.
  static shared::filter::Rule MakeRule(const std::string& sender) {
    shared::filter::Rule rule;
    rule.conditions = {{.type = 1, .value = sender}};
    rule.operations = {{.type = qx::kRuleStar}};
    return rule;
  }

  // What some of the settings choose from.
  void MakeMeans() {
    const auto letter = std::make_shared<cloud::MailTemplate>();
    letter->uid = "letter";
    letter->name = "Letter";
    cache::GetMailTemplateCache(0)->UpdateItems({letter});
    const auto signature = entity::MakeHtmlSignature("Anna");
    cache::GetSignatureCache()->UpdateItems({signature});
    // The account refers to the signature by its id, so the signature goes into the cache first.
    ui::SignatureController::SetAccountSignature(account_, signature->id);
    const auto calendar = std::make_shared<entity::CalendarConfig>();
    calendar->host = "http://127.0.0.1:1";
    // The calendar is set twice: in the cache for the page that is open now, and in the database
    // because Restart drops the cached account and reads it from there.
    cache::ChangeAccount(account_, [&](entity::AccountInfo* info) { info->config.CalendarConfig = calendar; });
    client_.OnDb([&] { return storage::GetAccountConfigProvider(account_)->SetCalendarConfig(calendar); });
  }

  // The script has to be an expression, because it ends up inside String(...). Several steps are
  // joined by commas within parentheses of their own, and the value of the last one is the answer.
  // A script that fails gives "failed" and one that does not answer in time gives "no answer", so
  // a comparison fails with a readable word.
  std::string Eval(const std::string& script) {
    // A # in a name stands for the account: with id 7, find('rule # 1') looks for the name "rule 7
    // 1". Setting a value by script raises no events, so fill sends both input and change itself.
    // press takes the first button whose whole text matches.
    static constexpr char kWords[] = R"js((() => {
      const id = "%";
      const find = name => document.querySelector(`[name="${name.replace("#", id)}"]`);
      const click = name => find(name).click();
      const fill = (name, value) => {
        find(name).value = value;
        for (const type of ["input", "change"]) find(name).dispatchEvent(new Event(type));
      };
      const press = text => [...document.querySelectorAll("button")].find(one => one.textContent === text).click();
      const read = name => String(/checkbox|radio/.test(find(name).type) ? find(name).checked : find(name).value);
      return )js";
    std::optional<std::string> result;
    std::string words = kWords;
    // The template holds a single percent sign, the place of the account id; it is replaced before
    // the script is appended, so one in the script would stay as it is.
    words.replace(words.find('%'), 1, std::to_string(account_));
    window_->GetSettingsViewController()->view()->ExecuteJavaScript(
        words + "(() => String(" + script + "))(); })()",
        [&](bool ok, const std::string& text) { result = ok ? text : "failed"; });
    EXPECT_TRUE(RunUntil([&] { return result.has_value(); }, 20000)) << script;
    return result.value_or("no answer");
  }
  testing::AssertionResult WaitFor(const std::string& script, const std::string& value) {
    return Becomes([&] { return Eval(script); }, value, 20000);
  }

  // What the client knows is read from the databases anew, and the page is loaded as if for the first time.
  void Restart() {
    // Pending settings are written out before anything is dropped; the other way round, the
    // emptied values could be taken for the user's choice.
    config::ConfigServiceManager::GetInstance()->FlushAll();
    ui::SaveGlobalSettings();
    cache::GetCacheManager()->RemoveAccountCache(account_);
    rules()->RemoveAccount(account_);
    // Calendar settings and shortcuts go back to their defaults here. If loading then brought
    // nothing, the defaults would show and the checks after the restart would fail.
    ui::GetCalendarSettings() = {};
    qx::ShortcutManager::GetInstance()->ResetDefaults();
    // The comma gives the lambda a result of true after the loading is done, as OnDb passes on
    // what the lambda returns.
    client_.OnDb([] { return qx::PrepareCoreData(), true; });
    ASSERT_TRUE(RunUntil([&] { return cache::GetAccount(account_) != nullptr; }));
    ui::LoadGlobalSettings();
    // The mark lives in the window object of the old page and is gone after the reload. Without it
    // the wait below could be met by the old page, which has the same controls.
    Eval("window.old = 1");
    window_->GetSettingsViewController()->view()->GetBrowser()->Reload();
    ASSERT_TRUE(WaitFor("!window.old && !!find('playAudio')", "true"));
  }

  int64_t account_ = 0;
};

// Each case is checked to be unset, carried out and awaited; only after all of them comes one
// restart, followed by a second pass. So a setting also fails the test if a later one undoes it.
TEST_F(SettingsPageTest, WhatTheUserSetsHoldsAtOnceAndAfterARestart) {
  MakeMeans();
  window_->GetSettingsViewController()->SelectAccount(0);
  ASSERT_TRUE(WaitFor("!!find('calendar #')", "true"));
  notify::SwitchesNotificationDelegate switches;
  // Starts as true so that the case for sender photos can tell that the notice came with false,
  // besides the setting having changed.
  bool shows_photos = true;
  switches.OnShowMailPhotoChanged = [&](bool on) { shows_photos = on; };
  // These lambdas fetch the values at each call. A copy taken once would keep the state from
  // before the click or before the restart.
  const auto flags = [] { return ui::GetSysSettingConfig(); };
  const auto calendar = [] { return ui::GetCalendarSettings(); };
  const auto account = [this] { return cache::GetAccountMeta(account_)->name; };
  const auto config = [this] { return cache::GetAccountConfig(account_); };
  // act is a script for Eval, and holds tells whether the client has taken it over. It must be
  // false before the act, or its being true afterwards would prove nothing.
  const struct {
    const char* act;
    std::function<bool()> holds;
    // shown is the control to read after the restart, empty if there is none, and value is its
    // expected text. What is shown can differ from what is kept: 150 percent of the usual 96 dots
    // per inch is kept as 144 and shown as 150. A name may also close the attribute and add
    // another, so quit"][value="true becomes [name="quit"][value="true"] and picks one radio
    // button of the group.
    const char *shown, *value;
  } cases[] = {
      {"click('autoRun')", [] { return shared::win::HasAutoRunEntry(); }, "autoRun", "true"},
      {"click('defaultClient')", [] { return qx::IsDefaultMailClient(); }, "defaultClient", "true"},
      {"click('playAudio')", [] { return !GetAppBool("PlayAudio"); }, "playAudio", "false"},
      {"click('popupWindow')", [] { return !GetAppBool("NewMailFloatWindow"); }, "popupWindow", "false"},
      {"click('briefNotification')", [] { return !GetAppBool("FloatWindowShowSubject"); }, "briefNotification", "true"},
      {R"(click('quit"][value="true'))", [] { return config::GetAppInt("MainWindowCloseAction") == 1; },
       R"(quit"][value="true)", "true"},
      {"click('setSession')",
       [&] { return !flags().ApplySession && std::ranges::count(calls_, "mail conversations") == 1; }, "setSession",
       "false"},
      {"click('setPromotion')", [&] { return !flags().AggregationPromotion; }, "setPromotion", "false"},
      {"click('showSenderPhoto')", [&] { return !flags().ShowMailPhoto && !shows_photos; }, "showSenderPhoto", "false"},
      {"fill('choosePrefixLan', 2)", [&] { return flags().PrefixLan == 2; }, "choosePrefixLan", "2"},
      {"fill('customDpi', 150)", [&] { return flags().CustomDpi == 144; }, "customDpi", "150"},
      {"click('enableGPU')", [] { return GetAppBool("EnableGPU"); }, "enableGPU", "true"},
      {"fill('displayName #', ' 书店 ')", [&] { return account() == "书店"; }, "displayName #", "书店"},
      {"fill('cloudSenderName #', '林')", [&] { return qx::GetAccountSenderName(account_) == "林"; },
       "cloudSenderName #", "林"},
      {"press('停用签名')", [&] { return config()->SignatureInfo.empty(); }, "", ""},
      {"fill('writeTempId #', 'letter')", [&] { return config()->WriteTemplate == "letter"; }, "writeTempId #",
       "letter"},
      {"fill('replyTempId #', 'letter')", [&] { return config()->ReplyTemplate == "letter"; }, "replyTempId #",
       "letter"},
      {"fill('forwardTempId #', 'letter')", [&] { return config()->ForwardTemplate == "letter"; }, "forwardTempId #",
       "letter"},
      {"click('calendar #')", [&] { return !config()->EnableCalendar; }, "calendar #", "false"},
      {"click('rule # 1')", [&] { return rules()->GetRules(account_)[1].disable; }, "rule # 1", "false"},
      {"click('is24HoursFormat')", [&] { return !calendar().Is24HoursFormat; }, "is24HoursFormat", "false"},
      {"click('firstDayIsMonday')", [&] { return !calendar().FirstDayIsMonday; }, "firstDayIsMonday", "false"},
      {"click('showTodayCalendar')", [&] { return !calendar().ShowTodayCalendar; }, "showTodayCalendar", "false"},
      {"click('enableChineseFestival')", [&] { return !calendar().EnableChineseFestival; }, "enableChineseFestival",
       "false"},
      {"fill('reminderTime', 30)", [&] { return calendar().EventStartTime == 30; }, "reminderTime", "30"},
      {"fill('calendarDuration', 90)", [&] { return calendar().CalendarDuration == 90; }, "calendarDuration", "90"},
      {"(fill('proxy type', 3), fill('proxy server', '127.0.0.1'), fill('proxy port', 1), press('应用'))",
       [] {
         // No proxy means a null pointer, so that is tested before the fields are read. Type 3 on
         // the page has to arrive as kSocks5.
         const proxy::CustomProxyPtr used = proxy::CustomProxyManager::GetInstance()->GetProxyConfig();
         return used && used->type == proxy::CustomProxy::kSocks5 && used->port == 1;
       },
       "proxy server", "127.0.0.1"},
      {"(click('keys writeMail'), find('keys writeMail').dispatchEvent("
       "new KeyboardEvent('keydown', {key: 'm', keyCode: 77, ctrlKey: true})))",
       [] { return qx::ShortcutManager::GetInstance()->FindHotkey(true, false, false, 'M') == qx::kShortcutWriteMail; },
       "", ""},
  };
  for (const auto& [act, holds, shown, value] : cases) {
    EXPECT_FALSE(holds()) << act << " changes nothing";
    Eval(act);
    EXPECT_TRUE(RunUntil(holds)) << act;
    // A box left open could be found again by a later case.
    if (auto* const question = FindOpen<ui::MsgBox>()) question->Destroy();  // whether to start anew
  }
  Restart();
  for (const auto& [act, holds, shown, value] : cases) {
    EXPECT_TRUE(holds()) << act;
    // The shortcut and the switched-off signature have no value to read; the text of their buttons
    // is compared after the loop.
    if (*shown) {
      EXPECT_EQ(Eval(std::string("read('") + shown + "')"), value) << act;
    }
  }
  EXPECT_EQ(Eval("find('keys writeMail').textContent"), "Ctrl + M");
  EXPECT_EQ(Eval("find('signature #').textContent"), "不使用签名");

  // And back again.
  const std::string standard = Eval("find('keys reply').textContent");
  // FindHotkey gives a negative number for keys that belong to no command. The shortcut for
  // replying was not changed, so its text must come through the reset as it was.
  Eval("press('恢复默认')");
  EXPECT_TRUE(RunUntil([] { return qx::ShortcutManager::GetInstance()->FindHotkey(true, false, false, 'M') < 0; }));
  EXPECT_TRUE(WaitFor("find('keys writeMail').textContent !== 'Ctrl + M'", "true"));
  EXPECT_EQ(Eval("find('keys reply').textContent"), standard);
  Eval(R"(click('quit"][value="false'))");
  EXPECT_TRUE(Becomes([] { return config::GetAppInt("MainWindowCloseAction"); }, 0));
  // Type 0 stands for no proxy here: once it is applied, the manager has no configuration at all.
  Eval("(fill('proxy type', 0), press('应用'))");
  EXPECT_TRUE(RunUntil([] { return !proxy::CustomProxyManager::GetInstance()->GetProxyConfig(); }));
}

// News from the client with three empty templates arrives between two choices of the user. If the
// page let the news win, the first choice would be lost, on the page or in the account.
TEST_F(SettingsPageTest, AChoiceOutlivesOlderNewsThatCrossesIt) {
  MakeMeans();
  window_->GetSettingsViewController()->SelectAccount(0);
  ASSERT_TRUE(WaitFor("!!find('writeTempId #')", "true"));
  // All three steps run in one script, so the page can handle no other message between them and
  // the order is fixed.
  Eval(
      "(fill('writeTempId #', 'letter'),"
      " webui('resetAccountTemplate', {accountId: id, writeTempId: '', replyTempId: '', forwardTempId: ''}),"
      " fill('replyTempId #', 'letter'))");
  // The reply template is chosen last, so once it has arrived the earlier choice must be there too
  // and needs no wait of its own.
  EXPECT_TRUE(Becomes([&] { return cache::GetAccountConfig(account_)->ReplyTemplate; }, "letter"));
  EXPECT_EQ(cache::GetAccountConfig(account_)->WriteTemplate, "letter");
  EXPECT_TRUE(WaitFor("read('writeTempId #') + read('replyTempId #')", "letterletter"));
}

// Three attempts follow: one with fields missing, one with a wrong password and one that succeeds.
// The target and the proxy both run inside the test, so the outcome does not depend on a network.
TEST_F(SettingsPageTest, AProxyIsTestedBeforeItIsUsed) {
  Server target([](Peer& peer) { peer.Read(); });
  const ProxyServer proxy(ProxyServer::kSocks5, "anna", "secret");
  const std::string host = "webmail.example:" + std::to_string(target.port());
  // The port of the target is known only at run time, so the address for the trial is put into the
  // service settings here.
  shared::SetServiceSettings(shared::Json::Object{{"proxy_test", host}});
  Eval("fill('proxy type', 3)");
  const std::string said = "document.querySelector('[role=status]').textContent";
  Eval("press('测试')");
  // Read without waiting: the page has to notice the missing fields by itself, before anything is
  // sent out.
  EXPECT_EQ(Eval(said), "还缺服务器或端口");
  Eval("(fill('proxy server', '127.0.0.1'), fill('proxy port', " + std::to_string(proxy.port()) +
       "), fill('proxy username', 'anna'), fill('proxy password', 'wrong'), press('测试'))");
  EXPECT_TRUE(WaitFor(said + ".startsWith('连不上这个代理')", "true"));
  // Only the password is filled in again; the other fields must have kept their values after the
  // failed attempt.
  Eval("(fill('proxy password', 'secret'), press('测试'))");
  EXPECT_TRUE(WaitFor(said, "可以使用"));
  // Just the last attempt may reach a target, as the one with the wrong password has to end at the
  // proxy.
  EXPECT_EQ(proxy.targets().size(), 1u);
  // Testing must not apply what was typed in; that takes the other button.
  EXPECT_FALSE(proxy::CustomProxyManager::GetInstance()->GetProxyConfig());
}

// Goes through the life of the lock: switched on with 1234, changed to 5678, kept over a restart
// and switched off with the code that is valid then.
TEST_F(SettingsPageTest, TheLockIsSetChangedAndRemoved) {
  qx::AppLocker* const locker = qx::AppLocker::GetInstance();
  locker->SetDesktop({.show_unlock_window = [] { ui::ShowAppLockerWindow(0, ui::AppLockerWindow::kUnlock); }});
  // Presses a button, hands all the digits to the lock window at once and waits until it closes.
  // The assertion leaves the lambda if no window came, before the pointer is used.
  const auto enter = [this](const char* button, const char* digits) {
    Eval(std::string("press('") + button + "')");
    ASSERT_TRUE(RunUntil([] { return FindOpen<ui::AppLockerWindow>() != nullptr; })) << button;
    FindOpen<ui::AppLockerWindow>()->OnText({.text = digits});
    EXPECT_TRUE(RunUntil([] { return !FindOpen<ui::AppLockerWindow>(); })) << button;
  };
  // A new code is entered twice, so 12341234 sets 1234. A change asks for the old code first:
  // 1234, then 5678 and 5678 again.
  enter("开启", "12341234");
  EXPECT_TRUE(locker->VerifyCode("1234", nullptr));
  ASSERT_TRUE(WaitFor("document.body.textContent.includes('安全锁已开启')", "true"));
  enter("更改锁屏密码", "123456785678");
  EXPECT_TRUE(locker->VerifyCode("5678", nullptr));
  Restart();
  ASSERT_TRUE(WaitFor("document.body.textContent.includes('安全锁已开启')", "true"));
  enter("关闭", "5678");
  EXPECT_FALSE(locker->IsEnabled());
  EXPECT_TRUE(WaitFor("document.body.textContent.includes('安全锁已开启')", "false"));
}

TEST_F(SettingsPageTest, WhereSomethingIsWrongItsRemedyIsOffered) {
  MakeMeans();
  // Selecting the account once more makes the page take up its present state, after which the
  // sentence about the trouble has to appear.
  const auto show = [&](const char* trouble) {
    window_->GetSettingsViewController()->SelectAccount(0);
    return WaitFor("document.body.textContent.includes('" + std::string(trouble) + "')", "true");
  };
  ui::SetCalendarSyncError(account_, shared::MakeNetError(500, "Test", ""));
  ASSERT_TRUE(show("连不上日历服务器"));
  Eval("press('重试')");
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::MsgBox>() != nullptr; }));
  EXPECT_EQ(TextOf(FindOpen<ui::MsgBox>(), "subject"), ui::GetStringById("STRID_CAL_SYNC_NET"));
  // Closed so that the box about the calendar is out of the way before the second trouble, an
  // expired login, is set up.
  FindOpen<ui::MsgBox>()->Destroy();

  cache::ChangeAccount(account_, [](entity::AccountInfo* info) { info->config.Authentication = false; });
  ASSERT_TRUE(show("登录已失效，需要重新登录"));
  Eval("press('重新登录')");
  EXPECT_TRUE(RunUntil([] { return ui::DialogWindow::ActivateOpen(ui::ServerSettingWindow::kName); }));
}

// Behind each button is what it names; what has no window yet is not there at all.
TEST_F(SettingsPageTest, ButtonsLeadToTheirWindows) {
  // Pairs the exact text of a button with the class name of the window it opens. The signature
  // button carries the present choice as its text, which at the start is that none is used.
  constexpr std::pair<const char*, const char*> kButtons[] = {{"添加邮箱", "LoginWindow"},
                                                              {"文件夹设置", "MailboxSettingWindow"},
                                                              {"服务器设置", "ServerSettingWindow"},
                                                              {"移除帐号", "DeleteAccountMsgBox"},
                                                              {"新建规则", "LetterClassificationWindow"},
                                                              {"编辑", "LetterClassificationWindow"},
                                                              {"选择", "MailboxRemindWindow"},
                                                              {"管理", "AggregationRulesWindow"},
                                                              {"Quorvane", "LoadMailDataWindow"},
                                                              {"不使用签名", "SignatureManageWindow"},
                                                              {"管理模板", "MailTemplateWindow"},
                                                              {"开启", "AppLockerWindow1"},
                                                              {"优化", "MsgBox"}};
  // Goes by class name and counts visible windows only, so one that exists but is hidden does not
  // pass for opened. Gives null if there is none.
  const auto find = [](const std::string& name) -> ui::WindowEx* {
    for (ui::WindowEx* window : ui::WindowsManager::GetInstance()->GetWindows()) {
      if (window->GetWindowClassName() == name && platform::IsVisible(window->GetHandle())) return window;
    }
    return nullptr;
  };
  for (const auto& [text, name] : kButtons) {
    Eval(std::string("press('") + text + "')");
    // The capture name = name makes an ordinary variable of the structured binding, which lambdas
    // could not capture before C++20.
    ASSERT_TRUE(RunUntil([&, name = name] { return find(name) != nullptr; })) << text;
    SavePicture(find(name)->GetHandle(), std::string("settings_") + name);
    // Two successive buttons lead to LetterClassificationWindow; if the first window stayed, it
    // would be taken for the second one.
    find(name)->Destroy();
  }
  EXPECT_EQ(Eval("[...document.querySelectorAll('button')].some(one => one.textContent === '检查更新')"), "false")
      << "nothing answers it";
}

TEST_F(SettingsPageTest, WhatTheUserSaysOfARuleHoldsAlsoWhenAnotherComputerHasChangedIt) {
  // Opens the first rule for editing, changes the rules behind the open window as a
  // synchronisation would, and then confirms with one more operation ticked.
  const auto edit = [&](const std::function<void(qx::FilterManager::Rules*)>& change) {
    Eval(
        "[...document.querySelectorAll('section[aria-label=收信规则] button')]"
        ".find(one => one.textContent === '编辑').click()");
    ASSERT_TRUE(RunUntil([] { return FindOpen<ui::LetterClassificationWindow>() != nullptr; }));
    auto all = rules()->GetRules(account_);
    change(&all);
    rules()->set_rules(account_, all);
    auto* const window = FindOpen<ui::LetterClassificationWindow>();
    Click(window, "markread_checkbox");
    Click(window, "btn_ok");
    ASSERT_TRUE(RunUntil([] { return !FindOpen<ui::LetterClassificationWindow>(); }));
  };
  // Gives each rule as its sender and its number of operations, so "first2" is the rule "first"
  // with the star and the new mark.
  const auto describe = [&] {
    std::string text;
    for (const auto& rule : rules()->GetRules(account_)) {
      text += rule.conditions[0].value + std::to_string(rule.operations.size()) + ' ';
    }
    return text;
  };
  // The later timestamp moves "first" behind "second" while its window is open. The edit must
  // follow the rule and not the position, where "second" now stands.
  edit([](auto* all) { all->at(0).timestamp = 5; });
  EXPECT_EQ(describe(), "second1 first2 ");
  // Now "second" comes first and is the one being edited, while the change deletes it. Confirming
  // brings it back at the end with its two operations, so the user's wish is not lost.
  edit([](auto* all) { all->erase(all->begin()); });
  EXPECT_EQ(describe(), "first2 second2 ") << "deleted elsewhere";
}

// The box asks about "second" at position 1. Then "older" comes in at the front, and position 1
// belongs to "first". Deleting by position would leave older and second; the test expects older
// and first.
TEST_F(SettingsPageTest, ARuleThatMovesWhileItsBoxIsOpenIsTheOneThatGoes) {
  Eval("[...document.querySelectorAll('section[aria-label=收信规则] .bad')][1].click()");
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::MsgBox>() != nullptr; }));
  shared::filter::Rule older = MakeRule("older");
  // A timestamp below that of the other rules keeps this one in front, also if the rules are
  // sorted.
  older.timestamp = -1;
  auto all = rules()->GetRules(account_);
  all.insert(all.begin(), older);
  rules()->set_rules(account_, all);
  Click(FindOpen<ui::MsgBox>(), "btn_yes");
  ASSERT_TRUE(Becomes([&] { return rules()->GetRules(account_).size(); }, 2));
  EXPECT_EQ(rules()->GetRules(account_)[1].conditions[0].value, "first");
  EXPECT_TRUE(WaitFor("document.querySelectorAll('[name^=\"rule \"]').length", "2"));

  // Removing the account goes through a dialog as well. The page must drop its entry, and the
  // cache must have noted exactly one removed account.
  Eval("press('移除帐号')");
  ASSERT_TRUE(RunUntil([] { return ui::DialogWindow::ActivateOpen("DeleteAccountMsgBox"); }));
  Click(FindOpen<ui::DialogWindow>(), "btn_no_delete_data");
  EXPECT_TRUE(WaitFor("!!find('open #')", "false"));
  EXPECT_EQ(cache::GetCacheManager()->removed_accounts().size(), 1u);
}

}  // namespace
}  // namespace test
