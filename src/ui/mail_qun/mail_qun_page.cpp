/*
 * Fills the page of one group from the cache and starts the operations that the user may do to it.
 * Show() settles the address, Load() reads the profile and fills the head of the page,
 * LoadMembers() counts the members and ShowRows() fits the rows to them. Notices from the cache
 * come back in through Show(""), so a successful operation changes no control itself but waits for
 * such a notice. The address, the profile and the ownership flag are shared by all steps, and the
 * member steps need a profile that is not null.
 */
#include "ui/mail_qun/mail_qun_page.h"

#include <algorithm>
#include <utility>

#include "engine/cloud/qun_flows.h"
#include "engine/usage/statistics.h"
#include "model/cache/cache_manager.h"
#include "shared/service_settings.h"
#include "ui/base/window_hooks.h"
#include "ui/correspondences/correspondences_window.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/scrollable_box.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window_builder.h"
#include "ui/mail_qun/mail_qun_member_item.h"
#include "ui/mail_qun/qun_windows.h"
#include "ui/mail_write_window/compose.h"
#include "ui/portrait/photo_chooser.h"
#include "ui/toast/image_view_window.h"
#include "ui/utils/mail_window_util.h"
#include "ui/utils/photo_helper.h"
#include "ui/webview/page_link.h"

namespace ui {
namespace {

// LoadMembers() hides btn_view_explain while the service text under this key is empty, so that a
// click has a page to open.
constexpr char kLimitsPage[] = "pages.group_limits";
constexpr int kDiscOf80 = 8;
// Limits for the unscaled width in FitWidth(). At 500 the margin is the small one and the tools
// are icons, but the titles keep their full width; at 300 the titles shrink too.
constexpr int kWidePage = 760, kRoomForWords = 560, kRoomForTitles = 340, kIcon = 30;

std::string Format(const char* text_id, const std::string& first, const std::string& second = "") {
  return FormatString(GetStringById(text_id), first, second);
}

}  // namespace

// Every notice ends in Show(""), which keeps the address. Notices about a profile or its members
// are dropped when they concern another group; the notice about the list names none, so it always
// fills the page again.
MailQunPage::MailQunPage() {
  quns_.OnQunListChanged = [this] { Show(""); };
  quns_.OnQunProfileChanged = quns_.OnQunMembersChanged = [this](const std::string& address) {
    if (address == address_) Show("");
  };
}

MailQunPage::~MailQunPage() = default;

void MailQunPage::DoInit() {
  BuildBoxFromXml(this, "main_window/mail_qun/mail_qun_page.xml");
  // Must follow BuildBoxFromXml(), which makes the icon_avatar that is looked up here.
  photo_ = std::make_unique<PhotoHelper>(Find("icon_avatar"), kDiscOf80, "../public/qun/photo60x60.svg");
  AttachBubbledEvent(kEventClick, [this](const EventArgs& args) { return OnClick(args.sender->GetName()); });
  // Load() sets these options from the profile as well. Should that raise the event, SetAuth()
  // finds the value equal to the profile's and sends nothing.
  for (const char* option : {"option_check", "option_no_check"}) {
    Find(option)->AttachSelect([this, option](const EventArgs&) {
      SetAuth(std::string_view(option) == "option_check");
      return true;
    });
  }
  // One handler for both events: entering shows the mask to the owner only, leaving hides it for
  // everybody.
  for (const EventType type : {kEventMouseEnter, kEventMouseLeave}) {
    Find("bb_avatar")->AttachEvent(type, [this, type](const EventArgs&) {
      Find("icon_modify_mask")->SetVisible(owns_ && type == kEventMouseEnter);
      return true;
    });
  }
  AttachResize([this](const EventArgs&) {
    FitWidth();
    return true;
  });
}

// Works in unscaled units. At a width of 1000 the margin is 56, the card gets min(1000 - 56 - 24,
// 700) = 700 and the name at most 700 - 136 = 564. At 600 the margin is 24 and the name gets 552 -
// 136 = 416. The lower bound of 0 keeps a very narrow page from giving a negative width.
void MailQunPage::FitWidth() {
  constexpr int kRight = 24, kMostCard = 700, kBesideName = 136, kTitle = 104, kShortTitle = 40;
  const int width = GetWindow()->UnscaleInt(GetWidth());
  const int margin = width < kWidePage ? kRight : 56;
  constexpr int kAroundRow = 10;  // the ground of a member's row is wider than what stands in it
  Find("box_card")->SetMargin(margin - kAroundRow, 26, kRight - kAroundRow, 0);
  Find("lab_qun_name")->SetMaxWidth(std::max(std::min(width - margin - kRight, kMostCard) - kBesideName, 0));
  const bool tiny = width < kRoomForTitles;
  Find("lab_auth_title")->SetVisible(!tiny || !owns_);  // without it two choices fit
  Find("lab_member_title")->SetFixedWidth(tiny ? kShortTitle : kTitle);
  // Without room for words the tools are icons with tips.
  const bool narrow = width < kRoomForWords;
  const auto* const tools = Find<Box>("box_tools");
  tools->GetLayout()->SetPadding(tiny ? 12 : 44, 0, 0, 0);
  for (int i = 0; i < tools->GetCount(); ++i) {
    auto* const tool = static_cast<Button*>(tools->GetItemAt(i));
    const std::string text = tool->GetText(), tip = tool->GetToolTipText();
    // The words of a tool live either in its text or in its tip, and this skips a tool that has
    // them in the right place already. Without it a second narrow pass would copy the empty text
    // over the tip and lose the words for good.
    if (text.empty() == narrow) continue;
    tool->SetText(narrow ? "" : tip);
    tool->SetToolTipText(narrow ? text : "");
    tool->SetFixedWidth(narrow ? kIcon : kAuto);
  }
}

// An address given before there is a window is kept, and a later Show("") loads it.
void MailQunPage::Show(const std::string& address) {
  if (!address.empty()) address_ = address;
  if (address_.empty() || !GetWindow()) return;
  Load();
}

void MailQunPage::Load() {
  profile_ = cache::GetMailQunCache()->GetQunInfo(address_);
  // With the group gone the controls keep their last contents, but OnClick() and SetAuth() test
  // for the null profile and do nothing.
  if (!profile_) return;
  owns_ = IsOwnQun(*profile_);
  Find<Label>("lab_qun_name")->SetText(profile_->Name);
  Find("lab_qun_name")->SetToolTipText(profile_->Name);
  Find<Label>("lab_qun_address")->SetText(profile_->Address);
  Find<Option>("option_check")->Selected(profile_->OwnerCheck);
  Find<Option>("option_no_check")->Selected(!profile_->OwnerCheck);
  Find<Label>("lab_auth")->SetText(profile_->OwnerCheck ? "由群主确认" : "直接加入");
  Find("box_qun_owner")->SetVisible(owns_);
  Find("box_qun_self")->SetVisible(!owns_);
  for (const char* control : {"btn_modify_info", "btn_add_member", "btn_drop_qun"}) Find(control)->SetVisible(owns_);
  Find("btn_leave_qun")->SetVisible(!owns_);
  photo_->Load("", profile_->Address);
  // Needed here and not just on a resize: owns_ may have changed, and on a tiny page it decides
  // whether lab_auth_title is shown.
  FitWidth();
  LoadMembers();
}

void MailQunPage::LoadMembers() {
  const cache::MailQunEntity::Members members = cache::GetMailQunCache()->GetMembers(address_);
  const int strangers =
      static_cast<int>(std::ranges::count_if(members, [](const auto& entry) { return !entry.second.QX; }));
  // Only strangers use up the quota, however many members there are. With a quota of 50, the 50th
  // stranger turns the note into the warning; at 49 it still tells both numbers, 50 and 49.
  const bool full = strangers >= profile_->Quota;
  Find<Label>("lab_member_count")->SetText(FormatString("%d人", static_cast<int>(members.size())));
  auto* const note = Find<Label>("lab_not_quorvane_user");
  note->SetText(full ? FormatString(GetStringById("STRID_QUN_NOT_QUORVANE_USER_OVERFLOW"), profile_->Quota)
                     : FormatString(GetStringById("STRID_QUN_NOT_QUORVANE_USER_TIPS"), profile_->Quota, strangers));
  note->SetToolTipText(note->GetText());
  note->SetStateTextColor(kStateNormal, full ? "warning" : "summary");
  Find("btn_view_explain")->SetVisible(full && !shared::GetServiceText(kLimitsPage).empty());

  ShowRows(members);
}

// Rows that say the same stay: somebody may just write in one of them.
void MailQunPage::ShowRows(const cache::MailQunEntity::Members& members) {
  // The role is part of what a row shows, so a change of owner or of the user's rights can replace
  // a row even if the member's data stayed the same.
  const auto get_role = [this](const entity::QunMember& member) {
    return QunMemberRole{.is_owner = member.Email == profile_->OwnerEmail,
                         .is_self = FindMyAccount(member.Email) != 0,
                         .manages = owns_};
  };
  const auto make_row = [&](const entity::QunMember* member) -> Control* {
    return new MailQunMemberItem(*member, get_role(*member),
                                 ToWeakCallback([this](const std::string& command, const entity::QunMember& chosen) {
                                   OnMemberMenu(command, chosen);
                                 }));
  };
  std::vector<const entity::QunMember*> sorted;
  for (const auto& [address, member] : members) sorted.push_back(&member);
  // Puts the owner first and, being stable, leaves the others in the order of the cache.
  std::ranges::stable_partition(sorted, [&](const auto* member) { return get_role(*member).is_owner; });

  auto* const list = Find<Box>("box_member_list");
  const auto get_row = [list](int index) { return static_cast<MailQunMemberItem*>(list->GetItemAt(index)); };
  // The exchange notes the new address in the same step. Another group starts with no rows and at
  // the top; the same group keeps its rows and its scroll position.
  if (std::exchange(shown_address_, address_) != address_) {
    list->RemoveAll();
    Find<ScrollableBox>("mail_qun_member_page")->SetScrollPosY(0);
  }
  int focused = -1;
  // Runs backwards, so that removing row i does not shift the rows still to be looked at. A row
  // goes if its member has left or if it would now say something else.
  for (int i = list->GetCount() - 1; i >= 0; --i) {
    const auto member = members.find(get_row(i)->GetMember().Email);
    if (member != members.end() && get_row(i)->Shows(member->second, get_role(member->second))) continue;
    if (get_row(i)->HasFocus()) focused = i;
    list->RemoveAt(i);
  }
  // The first filling adds all rows in one call. The loop below then finds each in its place and
  // adds nothing.
  if (list->GetCount() == 0) {
    std::vector<Control*> rows;
    std::ranges::transform(sorted, std::back_inserter(rows), make_row);
    list->AddRange(rows);
  }
  // Fills the gaps between the rows that stayed. With rows A and C left and A, B, C wanted, i = 1
  // meets C, so B is put in at 1 and C is found at 2. This relies on the kept rows standing in the
  // same order as sorted.
  for (int i = 0; i < std::ssize(sorted); ++i) {
    const bool there = i < list->GetCount() && get_row(i)->GetMember().Email == sorted[i]->Email;
    if (!there) list->AddAt(make_row(sorted[i]), i);
  }
  // If the focused row was removed, the focus goes to the row now at its index, or to the last
  // one: index 4 with 3 rows left gives row 2.
  if (focused >= 0 && !sorted.empty()) get_row(std::min(focused, list->GetCount() - 1))->SetFocusByKey();
}

bool MailQunPage::OnClick(const std::string& name) {
  // The branches below use the profile without a test of their own.
  if (!profile_) return true;
  if (name == "bb_show_correspondences") ShowCorrespondencesWindow(profile_->Name, {profile_->Address});
  if (name == "btn_send_mail") {
    // Writes from the user's account that belongs to this group, whereas a mail to a single member
    // goes out from the shown account.
    WriteMailTo(cache::GetMailQunCache()->FindOwnAccount(address_).account_id, {{profile_->Name, profile_->Address}});
  }
  if (name == "bb_avatar") ChangePhoto();
  if (name == "btn_modify_info") ShowQunProfileWindow(GetOwner(), address_);
  if (name == "btn_add_member") ShowCreateQunSuccessWindow(GetOwner(), address_, true);
  if (name == "btn_drop_qun") DropQun();
  if (name == "btn_leave_qun") LeaveQun();
  if (name == "btn_view_explain") OpenPageLink(GetOwner(), shared::GetServiceText(kLimitsPage));
  return true;
}

void MailQunPage::ChangePhoto() {
  if (!owns_) return void(ShowContactPhoto(address_));
  ChooseGroupPhoto(GetOwner(), address_);
  qx::Statistics::SetCount("op_has_modified_qun_avatar", 1);
}

void MailQunPage::OnMemberMenu(const std::string& command, const entity::QunMember& member) {
  if (command == "send_mail") WriteMailTo(GetShownAccount(), {{member.Name, member.Email}});
  if (command == "copy") CopyNamedAddress(GetWindow(), member.Name, member.Email);
  if (command == "transfer_qun") Transfer(member);
  if (command == "remove_member") RemoveMember(member);
  // The account is looked up only for the one command that is left.
  if (command != "join_to_contact_list") return;
  const int64_t account = cache::GetMailQunCache()->FindOwnAccount(address_).account_id;
  GetWindowHooks().show_contact({.AccountId = account, .Name = member.Name, .email = member.Email}, false, {});
}

// Operations. The page changes when the observers hear of them.

qx::DoneCallback MailQunPage::ShowOutcome() {
  // The common end of the operations that started wait_: the wait stops before any box or toast
  // appears.
  return ToWeakCallback([this](const shared::ErrorPtr& error) {
    wait_.Stop();
    if (error) return ShowError(error);
    ShowToast(GetOwner(), ToastWindow::kIconOk, "STRID_QUN_SUCCESS_DEFAULT");
  });
}

void MailQunPage::ShowError(const shared::ErrorPtr& error) {
  // The refusal says that the page shows an old state, so the groups are fetched anew; the user
  // gets the general message all the same.
  if (qx::QunService::IsOutOfDate(error)) qx::RefreshMailQuns(false);
  ShowQunBox(GetOwner(), MsgBox::kIconWrong, "STRID_QUN_ERROR_DEFAULT");
}

void MailQunPage::DropQun() {
  // The question stays open while notices may replace profile_ or set it to null. The captured
  // copy keeps the group that the user was asked about.
  AskQun(GetOwner(), Format("STRID_QUN_DROP_QUN_TIPS", profile_->Name), ToWeakCallback([this, qun = profile_] {
           wait_.Start(GetWindow());
           qx::DropQunFlow::Start(qun->Address, GetQunAvatar(qun->Address), qun->OwnerEmail, ShowOutcome());
         }));
}

void MailQunPage::LeaveQun() {
  AskQun(GetOwner(), Format("STRID_QUN_LEAVE_QUN_DOUBLE_CHECK", profile_->Name), ToWeakCallback([this, qun = profile_] {
           to_leave_.clear();
           // Read when the user has agreed, not when he was asked, so the list is up to date. The
           // owner's address is left out, and with no address to leave the wait is never started.
           for (const auto& [address, member] : cache::GetMailQunCache()->GetMembers(qun->Address)) {
             if (address != qun->OwnerEmail && FindMyAccount(address) != 0) to_leave_.push_back(address);
           }
           if (to_leave_.empty()) return;
           wait_.Start(GetWindow());
           LeaveNext(qun->Address);
         }));
}

// With all addresses that the user has there, one after the other.
void MailQunPage::LeaveNext(const std::string& address) {
  // Needs at least one address in to_leave_. With a and b in it, b leaves first; success calls
  // this again for a, and only the last answer reaches ShowOutcome(), so one wait and one toast
  // cover them all. An error drops the addresses that remain.
  const std::string email = to_leave_.back();
  to_leave_.pop_back();
  qx::LeaveQunFlow::Start(address, email, ToWeakCallback([this, address](const shared::ErrorPtr& error) {
                            if (!error && !to_leave_.empty()) return LeaveNext(address);
                            to_leave_.clear();
                            if (error) qx::RefreshMailQuns(false);  // he is still there with the others
                            ShowOutcome()(error);
                          }));
}

void MailQunPage::SetAuth(bool auth) {
  if (!profile_ || profile_->OwnerCheck == auth) return;
  wait_.Start(GetWindow());
  qx::UpdateQunAuthFlow::Start(address_, profile_->OwnerEmail, auth,
                               [this, shown = ShowOutcome(), alive = GetWeakFlag()](const shared::ErrorPtr& error) {
                                 // This lambda holds a plain pointer to the page, so the flag is
                                 // tested before Load(). The profile still has the old value, and
                                 // loading it sets the options back.
                                 if (!alive.expired() && error) Load();  // as it was
                                 shown(error);
                               });
}

void MailQunPage::Transfer(const entity::QunMember& member) {
  // The member is captured by value, since his row may be replaced while the question is open. The
  // answer goes to DidTransfer() because two of the refusals have messages of their own.
  AskQun(GetOwner(), Format("STRID_QUN_AFFIRM_TRANS_QUN", member.Name), ToWeakCallback([this, member, qun = profile_] {
           qx::QunService::TransferOwner(
               qun->Address, GetQunAvatar(qun->Address), member.Email, member.Name, qun->OwnerEmail,
               ToWeakCallback([this, member](const shared::ErrorPtr& error) { DidTransfer(error, member); }));
         }));
}

void MailQunPage::DidTransfer(const shared::ErrorPtr& error, const entity::QunMember& member) {
  using qx::QunService;
  if (!error) {
    ShowToast(GetOwner(), ToastWindow::kIconOk, "STRID_QUN_SUCCESS_DEFAULT");
    return qx::RefreshMailQuns(false);
  }
  if (QunService::IsRefusal(error, QunService::kTooManyQuns)) {
    return ShowQunBox(GetOwner(), MsgBox::kIconWrong, "STRID_QUN_ERROR_QUN_UPPER_LIMITE");
  }
  // Whatever is neither of the two known refusals ends here. What remains is a member who may not
  // manage a group, and for him the box offers an invitation by mail.
  if (!QunService::IsRefusal(error, QunService::kNoManagePermission)) return ShowError(error);
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(Format("STRID_QUN_ERROR_NO_MANAGE_PERMISSION_DETAIL", member.Name));
  box->SetButtonTexts("STRID_QUN_SEND_INVITE_MAIL", "", "STRID_CANCEL");
  box->ShowModal(GetOwner(), ToWeakCallback([this, member](int answer) {
                   if (answer == MsgBox::kYes) Invite(member);
                 }));
}

void MailQunPage::RemoveMember(const entity::QunMember& member) {
  AskQun(GetOwner(), Format("STRID_QUN_REMOVE_MEMEBER_TIPS", member.Name, profile_->Name),
         ToWeakCallback([this, member, qun = profile_] {
           qx::RemoveQunMemberFlow::Start(qun->Address, GetQunAvatar(qun->Address), member.Email, qun->OwnerEmail,
                                          ShowOutcome());
         }));
}

void MailQunPage::Invite(const entity::QunMember& member) {
  const auto myself = cache::GetMailQunCache()->FindOwnAccount(address_);
  // Does not end in ShowOutcome(): no wait was started, and the toast has its own text.
  qx::QunService::InviteMembers(myself.address, myself.name, member.Email, member.Name,
                                ToWeakCallback([this](const shared::ErrorPtr& error) {
                                  if (error) return ShowError(error);
                                  ShowToast(GetOwner(), ToastWindow::kIconOk, "STRID_QUN_SEND_INVITE_MAIL_SUCCESS");
                                }));
}

}  // namespace ui
