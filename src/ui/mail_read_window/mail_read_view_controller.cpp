/*
 * Keeps the browser page in step with the set of mails in the model: picks and loads the page,
 * sends it the mails or only the differences, and brings it back after its renderer has died.
 * Scripts go out under ready keys: one for the page itself, one for the set it has been given, one
 * for each mail. Loading a page or showing a new set resets the keys, and OnWebReady earns them
 * back. Results prepared for a set are bound to show_, so that invalidating it drops what is under
 * way for the set before. While a new set is slow to appear, a cover hides the old one.
 */
#include "ui/mail_read_window/mail_read_view_controller.h"

#include <algorithm>

#include "engine/pages/harmful_mails.h"
#include "engine/uplink/changes_in_parts.h"
#include "model/lookup/mail_util.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/system/system_info.h"
#include "platform/window/screen.h"
#include "ui/base/html_loader.h"
#include "ui/framework/window.h"
#include "ui/webview/page_script.h"

namespace ui {
namespace {

constexpr char kSessionKey[] = "SessionWebready";  // the page has been given the set

// All read pages share a renderer. What one of them has laid out last is what has stopped it.
entity::MailKey last_opened;
// It stands unfolded, as text, when its page is back. Not one that was a text already: that is not what stops the page.
entity::MailKey stopped_by;

// Who learns first of the loss judges. A renderer that has died may do so by chance, but not twice of one mail.
void FindHarmfulMail(bool hung) {
  // If mail A is the last one laid out at a first loss, it becomes the suspect; a second loss 30
  // seconds later, again with A, puts it on the list. Had B come between, B would be the suspect
  // and A would start afresh. A hung renderer needs no second time.
  constexpr int64_t kForgottenMs = 60000;
  static entity::MailKey suspect;
  static int64_t suspected_ms = 0;
  // Taken out at once: the other views that lose the same renderer find an empty key and return,
  // so one loss is not counted twice.
  const entity::MailKey mail = std::exchange(last_opened, {});
  if (mail == entity::MailKey()) return;
  const int64_t now = platform::TicksMs();
  const bool again = mail == suspect && now - suspected_ms < kForgottenMs;
  if (hung || again) {
    stopped_by = qx::HarmfulMails::GetInstance()->Contains(mail) ? entity::MailKey() : mail;
    qx::HarmfulMails::GetInstance()->Add(mail);
  }
  suspect = mail;
  suspected_ms = now;
}

}  // namespace

// The model exists from the start, so the other methods need not test for null; Initialize
// replaces it by one of the right mode.
MailReadViewController::MailReadViewController(MailReadView* view)
    : WebViewController(view), model_(std::make_unique<MailReadViewModel>(MailReadView::kMailPage)) {
  view->GetHandlerHub()->SetRenderCrashCallback(ToWeakCallback([this] { OnRenderCrash(); }));
  BindNotifications();
}

MailReadViewController::~MailReadViewController() = default;

// The page is loaded ahead of the first mail: it is then shown as fast as any other.
void MailReadViewController::Initialize(int page_mode, Traits traits) {
  traits_ = traits;
  model_ = std::make_unique<MailReadViewModel>(page_mode);
  LoadPage(GetWantedPage());
}

// Pages.

MailReadViewController::LoadedPage MailReadViewController::GetWantedPage() const {
  const int mode = model_->page_mode();
  return mode == MailReadView::kPrintPage ? kPaperPage : mode == MailReadView::kMultiMailPage ? kPilePage : kReadPage;
}

void MailReadViewController::LoadPage(LoadedPage page) {
  using Type = HtmlLoader::Type;
  const std::string html = HtmlLoader::GetInstance()->GetPage(page == kPilePage    ? Type::kMultiViewer
                                                              : page == kPaperPage ? Type::kPrint
                                                                                   : Type::kMailViewer);
  // Leaves before anything is changed: the page that is there, its ready keys and its fetches stay
  // valid.
  if (html.empty()) {
    LOG(ERROR) << "DoRefresh: Load viewer html failed";
    return;
  }
  // What was under way belonged to the old page. A pending reload is stopped too, since this load
  // does its work, and without the ready keys scripts are not taken for the new page too early.
  fetches_.clear();
  reload_timer_.Stop();
  ResetWebReady();
  loaded_page_ = page;
  view()->EnableBrowserWindow(page != kPilePage);
  // The address names the first mail of the set, or an empty key while there is none, as when the
  // page is loaded ahead.
  const entity::MailKey mail = model_->empty() ? entity::MailKey() : model_->mails().front()->key();
  view()->LoadString(html, page == kPilePage
                               ? qx::MakeMultiViewerUrl(mail.account_id, mail.mail_id)
                               : qx::MakeMailViewerUrl(mail.account_id, mail.mail_id, traits_.translation));
}

// A mail that kills its renderer each time must not keep the machine busy.
void MailReadViewController::OnRenderCrash() {
  constexpr int kAtOnce = 3;
  constexpr int64_t kPauseMs = 10000, kForgottenMs = 60000;
  LOG(WARNING) << "The read page has lost its renderer";
  // Has to come before the new page, whose first layout would overwrite the mail to be blamed.
  FindHarmfulMail(view()->HasHung());
  // If ShowMail comes during the pause it sees that there is no page and loads one itself, which
  // also stops the timer.
  loaded_page_ = kNoPage;
  // The first three losses are repaired at once, the fourth and later ones after 10 seconds. The
  // count returns to 0 after a minute without a further loss.
  reload_timer_.Start(++crashes_ <= kAtOnce ? 0 : kPauseMs, [this] { RestorePage(); });
  crash_timer_.Start(kForgottenMs, [this] { crashes_ = 0; });
}

void MailReadViewController::OnPageAgain() {
  LOG(WARNING) << "The read page has been loaded again";
  RestorePage();
}

void MailReadViewController::RestorePage() {
  LoadPage(GetWantedPage());
  // The new page holds none of the mails, so the model must hand them out from the beginning
  // again.
  model_->StartAnew();
  if (!model_->empty()) ShowCurrentMails();
}

void MailReadViewController::ResetView() {
  show_timer_.Stop();
  Uncover();
  refresh_timer_.Stop();
  show_.Invalidate();
  // Otherwise the empty page, once ready, would still be sent a set that was waiting for it.
  show_when_ready_ = false;
  // A print view stays one; the pile of a selection goes back to the normal mail page.
  const int mode = model_->page_mode() == MailReadView::kPrintPage ? MailReadView::kPrintPage : MailReadView::kMailPage;
  model_ = std::make_unique<MailReadViewModel>(mode);
  LoadPage(GetWantedPage());
}

void MailReadViewController::OnWebReady(const std::string& params) {
  const shared::Json report = shared::JsonRead(params);
  if (!report.IsObject()) return;
  entity::MailKey mail;
  // There are two kinds of report: with a mail id, the place for that mail is ready; without one,
  // it is the page itself.
  if (MailReadViewHelper::ParseMailKey(report, &mail) && mail.mail_id != 0) {
    // Noted even if the mail has left the set, because it may still be what stops the shared
    // renderer.
    last_opened = mail;
    if (!model_->FindMail(mail)) return;  // another set has taken its place
    WebViewControllerBase::OnWebReady(params);
    // The pile page fetches its mail in UpdateMultiView instead.
    if (loaded_page_ != kPilePage) FetchMail(mail);
    return;
  }
  // Before the mails are shown below, because the size of the first batch is reckoned from it.
  if (const int height = report.Get("itemHeight", 0); height > 0) model_->set_item_height(height);
  WebViewControllerBase::OnWebReady(params);
  if (full_screen_) TellFullScreen();
  // ShowCurrentMails left this mark when the page was not ready. It is cleared as it is read, so
  // the set goes out once.
  if (std::exchange(show_when_ready_, false)) NotifyWebuiShowMail();
}

// Showing.

void MailReadViewController::ShowMail(const MailReadViewShowRequest& request) {
  constexpr int64_t kMomentMs = 10;  // in which a further request takes its place
  GiveBackMemory();                  // of all that went with the mails before
  const int previous = model_->session_type();
  // Read before SetData, which has to know that the page will be empty and that differences would
  // not do.
  const bool new_page = request.reload_page || loaded_page_ == kNoPage || view()->IsBrowserLost();
  // The model decides whether there is anything to do. The wanted page may be asked for only after
  // this, since it follows the mode of the model.
  if (!model_->SetData(request, new_page)) return;
  fixed_set_ = request.fixed_set;
  is_chosen_ = request.is_chosen;
  if (new_page || loaded_page_ != GetWantedPage()) LoadPage(GetWantedPage());
  const MailReadViewModel::Changes& changes = model_->changes();
  if (model_->session_type() == kSelectionSession) {
    show_timer_.Stop();
    show_.Invalidate();
    UpdateMultiView();
  } else if (changes.show_all) {
    // The first set after an empty view appears at once. Later ones wait 10 ms, so that rows
    // passed quickly with an arrow key do not each get laid out.
    if (request.show_at_once || previous == kNoSession) {
      ShowCurrentMails();
    } else {
      show_timer_.Start(kMomentMs, [this] { ShowCurrentMails(); });
    }
  } else {
    // The page keeps its set and gets the differences only: additions, removals, then the big
    // title and the selection to go with them.
    SendMails("addMails", changes.added);
    RemoveMails(changes.removed);
    if (!changes.added.empty()) ResetBigTitle();
    CallSet(WebUICall("reselectSelMail", "{}"));
    if (changes.all_handed) CallSet(WebUICall("resetLoadMoreStatus", "{}"));
    StartPreload();
  }
}

void MailReadViewController::PrepareMails(const entity::MailMetas& mails) {
  // Only beside a conversation that is being shown, and not for mails opened from a file.
  if (model_->empty() || model_->session_type() != kConversationSession || traits_.external) return;
  const auto send = [this](const std::string& document) { CallSet(WebUICall("prepareMails", document)); };
  if (mails.empty()) return send(R"({"mails":[]})");
  // Bound to show_: if another set comes first, these neighbours are no longer wanted and are
  // dropped.
  MailReadViewHelper::PrepareMailInfos(MakeData(mails), traits_, show_.Bind(send));
}

// After very many mails this takes a tenth of a second, so it waits until nobody moves and no long change runs.
void MailReadViewController::GiveBackMemory() {
  constexpr int64_t kRestMs = 5000, kStillMs = 2000;
  rest_timer_.Start(kRestMs, [this] {
    // If there was input within the last 2 seconds, or a change in parts is running, it waits
    // another 5 seconds and asks again.
    if (platform::GetIdleMs() < kStillMs || !qx::ChangesInParts::GetInstance()->is_idle()) return GiveBackMemory();
    platform::TrimMemory();
  });
}

void MailReadViewController::Refresh() {
  constexpr int64_t kCollectMs = 50;
  // Several calls in quick succession end in one refresh, 50 ms after the last.
  refresh_timer_.Start(kCollectMs, [this] {
    if (model_->empty()) return;
    model_->StartAnew();
    ShowCurrentMails();
  });
}

// Whatever waits for the set before, or is on its way for it, is dropped.
void MailReadViewController::ShowCurrentMails() {
  show_timer_.Stop();
  show_.Invalidate();
  if (model_->session_type() == kSelectionSession) return UpdateMultiView();
  fetches_.clear();
  // Asked before the reset. The page itself is still loaded, so its own key is put back below,
  // while those of the set and of its mails have to be earned again. If it is not ready yet,
  // OnWebReady goes on from here.
  const bool ready = IsWebReady(kDefaultWebReadyKey);
  ResetWebReady();
  show_when_ready_ = !ready;
  if (!ready) return;
  SetWebReady(kDefaultWebReadyKey);
  NotifyWebuiShowMail();
}

void MailReadViewController::NotifyWebuiShowMail() {
  UpdateBatchSize();
  const MailReadViewData data = MakeData(model_->GetNextBatchMails());
  if (data.mails.empty()) return;
  CoverUntilShown();
  MailReadViewHelper::PrepareMailInfos(data, traits_, show_.Bind([this](const std::string& document) {
    ExecuteScriptWithCallback(WebUICall("showMail", document), show_.Bind([this] { DidShowMails(); }),
                              kDefaultWebReadyKey);
    // Only after showMail has been sent, so that later calls for the set cannot overtake it.
    SetWebReady(kSessionKey);
    // Cleared even if it is not in this set, so that it does not unfold by surprise later on.
    const entity::MailKey mail = std::exchange(stopped_by, {});  // of another set: the user has gone on
    if (model_->FindMail(mail)) {
      CallSet(WebUICall("unfoldMail", shared::JsonWrite(MailReadViewHelper::BuildMailKeysJson({mail}))));
    }
    StartPreload();
  }));
}

// While the engine is busy with another text the mails before go on being seen, but every key means these already.
// The preview of a print never shows another mail.
void MailReadViewController::CoverUntilShown() {
  constexpr int64_t kPatienceMs = 300;
  if (model_->page_mode() == MailReadView::kPrintPage) return;
  // Numbers the sets, so that OnScreen can tell a late report from the right one. A set that is
  // seen within 300 ms is never covered.
  ++shown_sets_;
  cover_timer_.Start(kPatienceMs, [this] { view()->CoverBrowser(true); });
}

// They are in the page. It tells when they are on the screen.
void MailReadViewController::DidShowMails() {
  view()->FindAgain();
  shared::Json set = shared::Json::MakeObject();
  set.Set("number", shown_sets_);
  ExecuteScript(WebUICall("tellOnScreen", shared::JsonWrite(set)), kDefaultWebReadyKey);
}

void MailReadViewController::OnScreen(const shared::Json& request, const Query& query) {
  query->Success();
  // If set 5 has been sent meanwhile, a report for set 4 changes nothing, and the cover stays
  // until 5 is seen.
  if (request.Get("number", 0) == shown_sets_) Uncover();
}

void MailReadViewController::Uncover() {
  // Stops a cover that is still to come as well as lifting one that is there.
  cover_timer_.Stop();
  view()->CoverBrowser(false);
}

void MailReadViewController::UpdateMultiView() {
  const MailReadViewModel::Changes& changes = model_->changes();
  // The last mail lies on top of the pile; the model must not be empty here.
  const entity::MailMetaPtr top = model_->mails().back();
  const auto call = [this](const std::string& script) { ExecuteScript(script, kDefaultWebReadyKey); };
  if (!changes.pages_to_remove.empty()) {
    shared::Json next = shared::Json::MakeObject();
    next.Set("accountId", shared::Json::Number(top->account_id));
    next.Set("mailId", shared::Json::Number(top->LocalId));
    // The last argument is 1 when no pages are added afterwards. Removal goes first, and names the
    // mail that will be on top.
    call(PageCall("multiViewRemovePages",
                  {shared::JsonWrite(MailReadViewHelper::BuildMailKeysJson(changes.pages_to_remove)),
                   shared::JsonWrite(next), changes.pages_to_add.empty() ? "1" : "0"}));
  }
  if (!changes.pages_to_add.empty()) {
    call(PageCall("multiViewAddPages",
                  {shared::JsonWrite(MailReadViewHelper::BuildMailKeysJson(changes.pages_to_add))}));
  }
  call(PageCall("changeTotalMailsNum", {std::to_string(model_->selected())}));
  shared::Json email = shared::Json::MakeObject();
  email.Set("accountId", top->account_id);
  email.Set("mailId", top->LocalId);
  email.Set("email", MailReadViewHelper::GetAccountUser(top->account_id));
  CoverUntilShown();
  ExecuteScriptWithCallback(WebUICall("insertViewEmail", shared::JsonWrite(email)),
                            show_.Bind([this] { DidShowMails(); }), kDefaultWebReadyKey);
  // Only the text of the top mail is fetched, whatever the number of selected ones.
  fetches_.clear();
  FetchMail(top->key());
  MailReadViewHelper::RequestPhotos({top});
}

void MailReadViewController::UpdateBatchSize() {
  const int height = view()->GetPos().height();
  const double item_height = model_->item_height() * view()->GetPixelsPerPoint();
  // With a height of 900, items of 60 and 1.5 pixels to a point, 900 / 90 makes 10 mails. At least
  // one is loaded, and a window without height keeps the former size.
  if (height > 0) model_->set_batch_size(std::max<int>(height / item_height, 1));
}

// It does so for the mails beside the one that is read, too.
void MailReadViewController::LayOut(const shared::Json& request, const Query& query) {
  MailReadViewHelper::ParseMailKey(request, &last_opened);
  query->Success();
}

// Differences.

void MailReadViewController::SendMails(const char* call, const entity::MailMetas& mails) {
  if (mails.empty()) return;
  MailReadViewHelper::PrepareMailInfos(
      MakeData(mails), traits_, show_.Bind([this, call = std::string(call)](const std::string& text) {
        shared::Json document = shared::JsonRead(text);
        // The document was made from the added mails only; the title has to speak of the whole set
        // as it is by now.
        document.Set("title", MailReadViewHelper::MakeReadViewTitle(MakeData(model_->mails())));
        if (call == "appendNewMail") document.Set("appendType", 0);
        CallSet(WebUICall(call, shared::JsonWrite(document)));
      }));
}

void MailReadViewController::RemoveMails(const entity::MailMetas& mails) {
  if (mails.empty()) return;
  std::vector<entity::MailKey> keys;
  for (const entity::MailMetaPtr& mail : mails) keys.push_back(mail->key());
  shared::Json removed = shared::Json::MakeObject();
  removed.Set("mailIds", MailReadViewHelper::BuildMailKeysJson(keys));
  CallSet(WebUICall("notifyMailRemoved", shared::JsonWrite(removed)));
}

void MailReadViewController::ResetBigTitle() {
  if (model_->empty()) return;
  ExecuteScript(PageCall("resetTitle", {JsonText(MailReadViewHelper::MakeReadViewTitle(MakeData(model_->mails())))}),
                kDefaultWebReadyKey);
}

void MailReadViewController::GetPaper(std::function<void(const std::string&, const std::string&)> done) {
  const auto lacks = [this](bool Fetch::*part) {
    return std::ranges::any_of(fetches_, [part](const auto& fetch) { return !(fetch.second.*part); });
  };
  // Until the set has been handed to the page nothing can be printed, and the page is not even
  // asked.
  const bool is_coming = show_timer_.IsRunning() || refresh_timer_.IsRunning() || !IsWebReady(kSessionKey);
  // One mail without its text holds back the whole print. Missing pictures only make the second
  // answer "coming", so that the caller can decide to do without them.
  if (is_coming || lacks(&Fetch::has_text)) return done("coming", "coming");
  const auto read = [done = std::move(done), lacks_pictures = lacks(&Fetch::has_ended)](bool ok,
                                                                                        const std::string& text) {
    const shared::Json paper = shared::JsonRead(ok ? text : "{}");  // a page that is lost comes again
    const std::string coming = "coming";
    done(paper.Get("text", coming), lacks_pictures ? coming : paper.Get("pictures", coming));
  };
  ExecuteScriptWithResultCallback(WebAppCall("getPaper", "{}"), read, kSessionKey);
}

void MailReadViewController::EndPaper() {
  if (IsWebReady(kSessionKey)) CallSet(PageCall("endPaper"));
}

void MailReadViewController::NotifyFullScreen(bool on) {
  // The state is remembered even if the page cannot be told yet; OnWebReady tells it then.
  if (std::exchange(full_screen_, on) != on && IsWebReady(kDefaultWebReadyKey)) TellFullScreen();
}

void MailReadViewController::TellFullScreen() {
  if (loaded_page_ != kReadPage) return;
  ExecuteScript(WebUICall("notifyFullScreen", full_screen_ ? R"({"isFullScreen":true})" : R"({"isFullScreen":false})"),
                kDefaultWebReadyKey);
}

void MailReadViewController::Call(const std::string& script, const entity::MailKey& mail) {
  ExecuteScript(script, MakeWebReadyKey(mail.account_id, mail.mail_id));
}

void MailReadViewController::CallSet(const std::string& script) {
  // The pile page never gets the key of a set, since a selection does not pass through
  // NotifyWebuiShowMail; its calls go by the key of the page.
  ExecuteScript(script, loaded_page_ == kPilePage ? kDefaultWebReadyKey : kSessionKey);
}

// The mails may be one batch, while the number is that of the whole set: 10 handed over out of 40
// still say 40.
MailReadViewData MailReadViewController::MakeData(entity::MailMetas mails) const {
  return {.session_type = model_->session_type(),
          .key = model_->key(),
          .mails = std::move(mails),
          .selected = model_->mails().size()};
}

}  // namespace ui
