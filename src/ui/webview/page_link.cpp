/*
 * Decides where a clicked link goes. OpenPageLink first compares the link's text with its address
 * and asks the user if they name different hosts, then chooses by scheme. Web addresses pass
 * through AddShopShareParams on their way out.
 */
#include "ui/webview/page_link.h"

#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/http/url.h"
#include "shared/link_host.h"
#include "shared/service_settings.h"
#include "shared/text.h"
#include "shared/win.h"
#include "ui/base/window_hooks.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/msgbox/msg_box.h"

namespace ui {
namespace {

// `scheme` includes the colon, and something has to follow it: "HTTP:x" matches "http:", but
// "http:" alone does not.
bool HasScheme(std::string_view url, std::string_view scheme) {
  return platform::EqualsIgnoringCase(url.substr(0, scheme.size()), scheme) && url.size() > scheme.size();
}

void AskAboutHost(platform::WindowId owner, const std::string& host, const std::string& url) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(FormatString(GetStringById("STRID_MAIL_READ_LINK_LEADS_ELSEWHERE"), host));
  box->SetButtonTexts("", "STRID_MAIL_READ_CONTINUE_VISIT", "STRID_CANCEL");
  box->SetIconType(MsgBox::kIconWarning);
  const auto answer = [owner, url](int result) {
    // kNo is the button labelled to continue. The text is left out this time, so the same question
    // is not asked again.
    if (result == MsgBox::kNo) OpenPageLink(owner, url);
  };
  owner ? box->ShowModal(owner, answer) : box->Show(answer);
}

}  // namespace

std::string AddShopShareParams(const std::string& url) {
  constexpr std::string_view kNames[] = {"ts_dealer", "ts_share", "ts_sharerId"};
  const std::string shop = shared::GetServiceText("shop.host"), sharer = shared::GetServiceText("shop.sharer");
  const std::optional<platform::http::Url> parsed = platform::http::Url::Parse(url);
  if (shop.empty() || sharer.empty() || !parsed || !platform::EqualsIgnoringCase(parsed->host(), shop)) return url;
  // The minimums turn "not found" into the end of the address and ignore a '?' after the '#'. For
  // "/a?x=1#b", query is 2, fragment 6 and parts 3, which leaves "x=1" to be split.
  const size_t fragment = std::min(url.find('#'), url.size()), query = std::min(url.find('?'), fragment);
  const size_t parts = std::min(query + 1, fragment);
  std::string result = url.substr(0, query) + "?ts_dealer=1&ts_share=1&ts_sharerId=" + sharer;
  for (const std::string_view part : shared::SplitAndTrim(std::string_view(url).substr(parts, fragment - parts), '&')) {
    // Parameters of these names that are already there are dropped, so ours replace them instead
    // of standing beside them.
    const bool is_ours = std::ranges::any_of(kNames, [&](std::string_view name) { return part.contains(name); });
    if (!part.empty() && !is_ours) result.append("&").append(part);
  }
  return result + url.substr(fragment);
}

void OpenPageLink(platform::WindowId owner, const std::string& url, const std::string& text) {
  if (const std::string host = shared::FindHiddenHost(text, url); !host.empty()) return AskAboutHost(owner, host, url);
  if (HasScheme(url, "https:") || HasScheme(url, "http:") || HasScheme(url, "ftp:")) {
    return shared::win::SafeOpenUrlOnWokerPool(AddShopShareParams(url));
  }
  if (!HasScheme(url, "mailto:")) {
    // Logs what precedes the colon, at most 20 characters, to keep the rest of the address out of
    // the log.
    LOG(WARNING) << "A link of scheme " << url.substr(0, std::min<size_t>(url.find(':'), 20)) << " is not opened";
    return;
  }
  GetWindowHooks().write_mail_to_link(url);
}

}  // namespace ui
