/*
 * Fills the empty place of a mail with one guide page and carries out what its button asks for. A
 * single table ties the numbers of the pages to a condition, an action and a counter.
 * ShowGuidePage draws a number from the guides that are possible now and loads the page with it. A
 * click comes back through the JavaScript module as a JSON request, whose key leads RunAction to
 * the same table. Start must have created the browser before a page is shown.
 */
#include "ui/mail_read_window/guide_view.h"

#include <random>

#include "engine/cloud/qun_service.h"
#include "engine/pages/js_ui_module.h"
#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "shared/json.h"
#include "shared/scheme_url.h"
#include "ui/base/html_loader.h"
#include "ui/base/mail_qun_tab.h"
#include "ui/base/main_window_base.h"
#include "ui/base/service_page.h"
#include "ui/base/window_hooks.h"
#include "ui/framework/window.h"
#include "ui/login_window/login_window.h"
#include "ui/portrait/photo_chooser.h"
#include "ui/skin/skin_window.h"

namespace ui {
namespace {

constexpr char kWebsite[] = "product";

void GotoSettings(const char* label) {
  if (MainWindowBase* const window = GetMainWindow()) window->GotoSettingsLabel(label);
}

void GotoMailQuns() {
  MainWindowBase* const window = GetMainWindow();
  if (!window) return;
  window->SwitchToTab(kTabContacts);
  // The tab is changed in any case; the groups are shown only if its page is a MailQunTab.
  if (auto* const page = dynamic_cast<MailQunTab*>(window->GetPage(kTabContacts))) page->ShowMailQuns();
}

// For guides without a condition, so that is_possible can be called for each entry without a test
// for null.
bool Always() {
  return true;
}

bool CanLogIntoCloud() {
  // Both are needed: a login window that can be opened, and no binding to the cloud so far.
  return GetWindowHooks().show_cloud_login_window && !cache::GetAppCloudCache()->HasAnyBinding();
}

// What the pages offer, by the name of their request. Their numbers are those of the page itself.
struct Guide {
  const char* action;
  std::vector<int> pages;
  bool (*is_possible)();
  void (*run)(platform::WindowId owner);
  const char* event;  // counted; "": none
};
// Built once, at the first call. The conditions are kept as functions and not as results, since
// accounts and settings change while the program runs.
const std::vector<Guide>& GetGuides() {
  static const std::vector<Guide> guides = {
      {"changeSkin", {1, 9}, Always, [](platform::WindowId) { ShowSkinWindow(); }, ""},
      {"modifyMailAvatar",
       {2},
       HasPortraitUpload,
       [](platform::WindowId) { GotoSettings("account"); },
       "stat_guide_page_button_clicked_count"},
      {"createMailQun",
       {3, 13},
       qx::HasMailQuns,
       [](platform::WindowId) { GotoMailQuns(); },
       "stat_guide_page_button_clicked_count"},
      {"gotoMailtemplate", {4, 8}, Always, [](platform::WindowId) { GotoSettings("mailtemplate"); }, ""},
      {"gotowebsite",
       {5},
       [] { return HasServicePage(kWebsite); },
       [](platform::WindowId) { OpenServicePage(kWebsite); },
       "op_read_guide_open_web_click_count"},
      {"addAccount",
       {6, 7},
       Always,
       [](platform::WindowId owner) { ShowLoginWindowForAddress(owner, {}, ""); },
       "op_read_guide_add_account_click_count"},
      {"tavikLogin",
       {10},
       CanLogIntoCloud,
       [](platform::WindowId owner) {
         // The condition is tested again at the click. The page may have been standing there since
         // before the user logged in, and then the account settings are the right place.
         CanLogIntoCloud() ? GetWindowHooks().show_cloud_login_window(owner, {}) : GotoSettings("account");
       },
       "op_read_guide_cloud_login_click_count"},
  };
  return guides;
}

// The draw is among pages and not among guides, so a guide with two pages comes up twice as often
// as one with a single page. If all are possible there are 11 pages, and createMailQun has 2 of
// them. Nothing is remembered between draws.
int PickGuidePageIndex() {
  static std::minstd_rand random(std::random_device{}());
  std::vector<int> pages;
  for (const Guide& guide : GetGuides()) {
    if (guide.is_possible()) pages.insert(pages.end(), guide.pages.begin(), guide.pages.end());
  }
  // The division needs at least one page. The entries with Always see to that; a table without any
  // such entry could leave the list empty.
  return pages[random() % pages.size()];
}

}  // namespace

void GuideView::Start(std::function<bool(const platform::KeyEvent&)> on_key) {
  const auto module = std::make_shared<qx::JsUIModule>();
  // The callback is set and the module registered before the browser is created, so the page finds
  // its partner from the start.
  module->SetReadMailEventCallback(
      ToWeakCallback([this](const std::string& request, const qx::JsQueryPtr& query) { RunAction(request, query); }));
  const auto host = std::make_shared<qx::AppHost>();
  host->RegisterModule(module);
  CreateBrowser({.app_host = host, .shows_mails = true, .on_key = std::move(on_key)});
}

void GuideView::ShowGuidePage() {
  const std::string html = HtmlLoader::GetInstance()->GetPage(HtmlLoader::Type::kGuidePage);
  // Guides are for users who have an account already. Without one, or without the page's text, the
  // view hides itself, and nothing is counted as seen.
  const bool shown = cache::GetAccountCount() > 0 && !html.empty();
  if (shown) {
    LoadString(html, qx::MakeGuidePageUrl(PickGuidePageIndex()));
    qx::Statistics::IncreaseCount("stat_guide_page_visible_count");
  }
  SetVisible(shown);
}

void GuideView::RunAction(const std::string& request, const qx::JsQueryPtr& query) {
  const shared::Json json = shared::JsonRead(request);
  for (const Guide& guide : GetGuides()) {
    if (!json.Find(guide.action)) continue;
    // The page gets its answer before the action runs, because the action may open a window or
    // lead away from this view.
    query->Success();
    // event is an empty string where nothing is counted, never null, so its first character can be
    // read.
    if (*guide.event) qx::Statistics::IncreaseCount(guide.event);
    return guide.run(GetWindow()->GetHandle());
  }
}

}  // namespace ui
