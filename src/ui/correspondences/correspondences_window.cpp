/*
 * Shows the mails exchanged with one contact as a list beside a reading pane. SetContact stores
 * the person and calls LoadMails, which hands the controller a search expression and a test for
 * single mails. A selection in the list then goes through the tool bar, which holds it, to
 * ShowSelection and on to the reading view. InitWindow has to build the list and the tool bar
 * before the view, since InitReadView uses the tool bar. The list width is kept twice: as the user
 * wished it, and as the window has room for now.
 */
#include "ui/correspondences/correspondences_window.h"

#include <algorithm>

#include "engine/lock/shortcut_manager.h"
#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/log.h"
#include "platform/window/screen.h"
#include "storage/search/match_expression.h"
#include "ui/base/window_size_config.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/mail_page/list_tips.h"
#include "ui/mail_page/mail_controller.h"
#include "ui/mail_page/mail_list.h"
#include "ui/mail_page/mail_tool_bar.h"
#include "ui/mail_read_window/mail_read_view.h"
#include "ui/mail_read_window/mail_read_view_controller.h"
#include "ui/mail_read_window/mail_read_window.h"
#include "ui/utils/mail_windows.h"

namespace ui {
namespace {

constexpr int kLeastList = 200, kUsualList = 310, kLeastText = 390;
constexpr char kClass[] = "CorrespondencesWindow";

std::set<std::string> GetOwnAddresses() {
  std::set<std::string> own;
  for (const int64_t account : cache::GetAccountIds()) own.insert(cache::GetAccountMeta(account)->email);
  return own;
}

bool HasAnyOf(const std::set<std::string>& addresses, const entity::MailMeta& mail) {
  const auto has = [&](const auto& recipients) {
    return std::ranges::any_of(recipients.items(), [&](const auto& one) { return addresses.contains(one.mail); });
  };
  return has(mail.Tos) || has(mail.Ccs) || has(mail.Bccs);
}

}  // namespace

CorrespondencesWindow::CorrespondencesWindow() {
  SetWindowId(kClass);
}

CorrespondencesWindow::~CorrespondencesWindow() = default;

// Its making.

void CorrespondencesWindow::InitWindow() {
  column_ = FindControl<Box>("vbox_of_list");
  view_column_ = FindControl<Box>("vbox_of_view");
  InitList();
  InitReadView();
  InitSizes();
  constexpr std::pair<const char*, Kind> kOptions[] = {
      {"op_mails_all", kAll}, {"op_mails_receive", kReceived}, {"op_mails_send", kSent}};
  for (const auto& [name, kind] : kOptions) {
    FindControl(name)->AttachSelect([this, kind](const EventArgs&) {
      constexpr const char* kEvents[] = {"op_correspondences_all_mail", "op_correspondences_recv_mail",
                                         "op_correspondences_send_mail"};
      LoadMails(kind);
      // kEvents is indexed by the kind, so its order has to follow the enum: all, received, sent.
      qx::Statistics::IncreaseCount(kEvents[kind]);
      return true;
    });
  }
  FindControl("split_cef")->AttachAllEvents([this](const EventArgs& args) { return OnSplitter(args); });
  account_events_.OnAccountRemoved = [this](auto&&...) { Close(0); };
}

void CorrespondencesWindow::InitList() {
  list_ = new MailList;
  auto* const box = FindControl<Box>("correspondences_list_box");
  box->Add(list_);
  controller_ = std::make_shared<MailController>(list_, std::make_shared<MailModel>(cache::GetSearchMailCache2()));
  controller_->SetTipsContainers(box, FindControl<Box>("box_of_empty"));
  controller_->SetOpenMailsCallback([this](const MailController::OpenRequest& request) {
    // The first mail decides what opens. If the model no longer has it, nothing does. Mails from a
    // drafts folder or an outbox go to ReWriteMail, others to a read window.
    const entity::MailMetaPtr mail = controller_->GetModel()->GetMeta(request.mails.front());
    if (!mail) return;
    const int type = cache::GetMailboxById(mail->account_id, mail->Mailbox).Type;
    const bool own = type == entity::kDrafts || type == entity::kOutbox;
    own ? ReWriteMail(*mail) : void(ShowMailReadWindow(mail, false, false));
  });
  tool_bar_ = std::make_unique<MailToolBar>(FindControl<Box>("mail_preview_bar"), list_, controller_);
  undo_tips_ = std::make_unique<UndoTipsBar>(FindControl<Box>("mail_top_tips_box"));
  list_->SetController(controller_);
  list_->SetOnSelectionChanged([this] { tool_bar_->Update(); });
  // A selection change only refreshes the buttons; the text follows when the selection is reported
  // as replaced.
  list_->SetOnSelectionReplaced([this] { ShowSelection(); });
  controller_->BindCallbacks();
  list_->Init();
  list_->BindNotifications();
  list_->AttachEvent(kEventScrollChange, [this](const EventArgs&) {
    if (list_->GetScrollPos().height >= list_->GetScrollRange().height) controller_->LoadingMore(true);
    return true;
  });
  mail_events_.OnMailMetaChanged = [this](const entity::MailMetaPtr& mail) { tool_bar_->OnMailsChanged({mail}); };
  mail_events_.OnMailMetasChanged = [this](const entity::MailMetas& mails) { tool_bar_->OnMailsChanged(mails); };
}

void CorrespondencesWindow::InitReadView() {
  view_ = new MailReadView;
  FindControl<Box>("cef_browser_box")->Add(view_);
  view_->Start({.on_key = ToWeakCallback([this](const platform::KeyEvent& event) { return OnShortcut(event); }),
                .on_mail_selected = ToWeakCallback(
                    [this](const entity::MailKey& mail, bool by_user) { tool_bar_->OnMailShown(mail, by_user); }),
                .on_mail_is_foreign =
                    ToWeakCallback([this](const entity::MailKey& mail) { tool_bar_->OnMailIsForeign(mail); })});
  tool_bar_->SetReadView(view_);
  ShowSelection();
}

// Whom it is about.

void CorrespondencesWindow::SetContact(const std::string& name, const std::set<std::string>& addresses) {
  // Asking again for the same person leaves the chosen option, the list and the selection as they
  // are.
  if (name == name_ && addresses == addresses_) return;
  name_ = name;
  addresses_ = addresses;
  platform::SetTitle(GetHandle(), name);
  FindControl<Label>("label_who")->SetText(name);
  FindControl<Option>("op_mails_all")->Selected(true);
  ShowName();
  // Called directly, so the list is filled for the new person even if the option for all mails was
  // selected before.
  LoadMails(kAll);
  list_->SetFocus();
}

// A long name is cut, not the words around it.
void CorrespondencesWindow::ShowName() {
  const auto get_width = [this](const char* name) {
    Control* const label = FindControl(name);
    const Rect margin = label->GetMargin();
    return label->EstimateSize({9999, 9999}).width + margin.left + margin.right;
  };
  auto* const who = FindControl<Label>("label_who");
  // An earlier call may have left the label stretching, so it goes back to its natural width
  // before it is measured. With a room of 300 and widths of 40, 250 and 60 the sum of 350 is too
  // much, and the name stretches into the 200 that the other two leave.
  who->SetFixedWidth(PlaceHolder::kAuto);
  const int room = FindControl<Box>("top_list_bar")->GetPaddingPos().width();
  if (room > 0 && get_width("label_with") + get_width("label_who") + get_width("label_mail") > room) {
    who->SetFixedWidth(PlaceHolder::kStretch);
  }
}

void CorrespondencesWindow::LoadMails(Kind kind) {
  const std::set<std::string> own = GetOwnAddresses();
  const std::vector<std::string> addresses(addresses_.begin(), addresses_.end());
  cache::SearchMailCondition condition{.purpose = cache::kCorrespondence, .keywords = addresses};
  condition.expression =
      std::make_shared<storage::MatchExpression>(kind == kAll        ? storage::MatchCorrespondence(addresses, own)
                                                 : kind == kReceived ? storage::MatchAnySender(addresses)
                                                                     : storage::MatchSentToAny(addresses, own));
  tool_bar_->Forget();
  // The rule for a single mail. The folder decides the direction: outside a sent folder only the
  // sender counts, so a draft to the person is left out; in a sent folder the sender must be one
  // of the user's addresses and the person one of the recipients, if only in Cc. The kind and both
  // address sets are copied, so the test keeps to this search when addresses_ changes.
  controller_->ShowFoundMails(condition, [kind, own, with = addresses_](const entity::MailMeta& mail) {
    const bool sent = cache::GetMailboxById(mail.account_id, mail.Mailbox).Type == entity::kSent;
    if (!sent) return kind != kSent && with.contains(mail.Froms.mail);
    return kind != kReceived && own.contains(mail.Froms.mail) && HasAnyOf(with, mail);
  });
}

void CorrespondencesWindow::ShowSelection() {
  // selection() gives what ReadSelection stored, so the reading comes first.
  tool_bar_->ReadSelection();
  const MailSelection& selection = tool_bar_->selection();
  const entity::MailMetaPtr first = selection.first();
  if (first && selection.count == 1) tool_bar_->OnMailShown(first->key(), true);
  FindControl("box_choose")->SetVisible(!first);
  view_->SetVisible(first != nullptr);
  if (!first) return view_->Clear();
  view_->ShowMail({.fixed_set = true,
                   .account_id = first->account_id,
                   .mailbox_id = first->Mailbox,
                   .data = GetReadViewData(selection)});
}

// Keys.

bool CorrespondencesWindow::RunShortcut(int shortcut) {
  return tool_bar_->RunShortcut(shortcut);
}

bool CorrespondencesWindow::DeleteByKey() {
  tool_bar_->DeleteByKey();
  return true;
}

bool CorrespondencesWindow::HasText() const {
  return tool_bar_->selection().IsValid();
}

// Sizes.

void CorrespondencesWindow::InitSizes() {
  const config::WindowSizeConfigValue sizes = GetWindowSizeConfig();
  const int stored = sizes.CorrespondenceWindowListWidth;
  // Nothing stored gives 310; a stored 150 is raised to 200.
  wished_width_ = stored > 0 ? std::max(stored, kLeastList) : kUsualList;
  column_->SetFixedWidth(wished_width_);
  InitFrame(sizes.CorrespondenceWindowPos);
}

void CorrespondencesWindow::ResizeList(int width) {
  // The list may grow only by what the text can spare beyond its 390. At 100 % scaling, with a
  // list of 310 and a text of 500, the most is 420, so a width of 600 becomes 420 and one of 100
  // becomes 200.
  const int text_room = std::max(view_column_->GetWidth() - ScaleInt(kLeastText), 0);
  const int most = column_->GetWidth() + text_room, least = ScaleInt(kLeastList);
  // The max keeps the upper bound from falling below the lower one when the column is narrower
  // than its least width; std::clamp is undefined for such bounds.
  column_->SetFixedWidthInPixels(std::clamp(width, least, std::max(most, least)));
  wished_width_ = column_->GetFixedWidth(true);
  ShowName();
}

bool CorrespondencesWindow::OnSplitter(const EventArgs& args) {
  if (args.type == kEventSetCursor) {
    platform::SetCursor(GetHandle(), platform::Cursor::kSizeWE);
    return false;
  }
  if (args.type == kEventButtonDown || args.type == kEventButtonUp) {
    dragging_splitter_ = args.type == kEventButtonDown;
    list_->SetResizing(dragging_splitter_);
  } else if (args.type == kEventMouseMove && dragging_splitter_) {
    // The width is the distance from the left edge of the column to the mouse, in pixels.
    ResizeList(args.mouse_point.x - column_->GetPos().left);
  }
  return true;
}

// The text keeps what it needs; then the list has to give, until the window is larger again.
void CorrespondencesWindow::OnSize(Size size, platform::WindowState state) {
  ReadingWindow::OnSize(size, state);
  // A size can arrive before InitWindow has set the controls, and that of a minimized window says
  // nothing about room.
  if (!column_ || !view_ || state == platform::WindowState::kMinimized) return;
  const int room = std::max(size.width - ScaleInt(kLeastText), ScaleInt(kLeastList));
  // wished_width_ stays as it is, which lets the list grow back: at 100 % a window of 650 leaves
  // 260 for a wish of 310, and one of 900 gives the 310 again.
  column_->SetFixedWidthInPixels(std::min(ScaleInt(wished_width_), room));
}

void CorrespondencesWindow::OnClose() {
  ChangeWindowSizeConfig([this](config::WindowSizeConfigValue* sizes) {
    StorePlace(*this, &sizes->CorrespondenceWindowPos);
    // The wish is stored, not the width that a small window forced on the list.
    sizes->CorrespondenceWindowListWidth = wished_width_;
  });
  WindowEx::OnClose();
}

CorrespondencesWindow* ShowCorrespondencesWindow(const std::string& name, const std::set<std::string>& addresses) {
  if (name.empty() || addresses.empty()) {
    LOG(WARNING) << "ShowCorrespondencesWindow: Name or emails null.";
    return nullptr;
  }
  if (addresses.contains("")) return nullptr;
  auto* const window = static_cast<CorrespondencesWindow*>(
      ShowWindowOnce(kClass, kClass, false, [] { return new CorrespondencesWindow; }));
  if (window) window->SetContact(name, addresses);
  return window;
}

}  // namespace ui
