/*
 * Fills one row of the mail list from a mail, a conversation or a collection and handles the
 * pointer on it. ShowRow is the main path: it stores row_, which the later steps read, then sets
 * flags, texts, portrait and time. ShowSearchResult runs it first and lays the highlighted matches
 * over the result. ShowNothing drops row_, after which RefreshTime does nothing and the date gets
 * no tip. DoInit has to come first, as star_ is used unchecked.
 */
#include "ui/mail_page/mail_item.h"

#include <algorithm>

#include "engine/rules/aggregation_rules.h"
#include "entity/send_state.h"
#include "model/lookup/mail_util.h"
#include "model/lookup/mailbox_util.h"
#include "platform/base/ascii.h"
#include "platform/base/time.h"
#include "shared/pinyin.h"
#include "shared/utf8.h"
#include "shared/visible_text.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"
#include "ui/framework/window_builder.h"
#include "ui/mail_commands/mail_display_text.h"

namespace ui {
namespace {

std::string OrText(const std::string& text, const char* text_id) {
  return text.empty() ? GetStringById(text_id) : text;
}

std::string GetSummary(const entity::MailMeta& mail) {
  // A Summary that is not set leaves the line empty; one without visible text gets the
  // placeholder.
  return mail.Summary ? OrText(shared::KeepVisible(*mail.Summary), "STRID_MAIL_NO_SUMMARY") : "";
}

// Each once; the user comes last.
std::string JoinSenders(const entity::MailMetas& mails) {
  constexpr size_t kMostNames = 10;
  std::vector<std::string> names;
  bool with_me = false;
  for (const entity::MailMetaPtr& mail : mails) {
    bool is_me = false;
    const std::string name = GetMailSenderText(*mail, &is_me);
    with_me |= is_me;
    if (!is_me && !name.empty() && std::ranges::count(names, name) == 0) names.push_back(name);
    // The user is not counted, so the text has at most ten names and the user. Mails after the
    // tenth name are not looked at, not even for the user. Senders Ann, the user, Ann, Bob give
    // Ann, Bob and then the user.
    if (names.size() == kMostNames) break;
  }
  if (with_me) names.push_back(GetStringById("STRID_MAIL_MYSELF"));
  std::string text;
  for (const std::string& name : names) text += (text.empty() ? "" : "、") + name;
  return OrText(text, "STRID_MAIL_NO_FROM");
}

// Of whom the mail is exchanged with.
std::string GetCorrespondentAddress(const entity::MailMeta& mail) {
  if (!qx::MailboxUtil::IsOutgoingMailboxType(qx::MailboxUtil::GetMailboxType(mail.account_id, mail.Mailbox))) {
    return mail.Froms.mail;
  }
  // The first recipient of the first list that has one; an outgoing mail without recipients gives
  // an empty address.
  for (const auto* recipients : {&mail.Tos, &mail.Ccs, &mail.Bccs}) {
    if (!recipients->items().empty()) return recipients->items().front().mail;
  }
  return "";
}

Label::MatchSegments ToSegments(const std::vector<cache::SearchTextPiece>& pieces) {
  Label::MatchSegments segments;
  for (const cache::SearchTextPiece& piece : pieces) segments.emplace_back(piece.text, piece.highlighted);
  return segments;
}

}  // namespace

void MailItem::DoInit() {
  BuildBoxFromXmlCached(this, "main_window/mail_list/list_item.xml");
  star_ = static_cast<CheckBox*>(FindSubControl("star"));
  for (const EventType type : {kEventSelect, kEventUnSelect}) {
    star_->AttachEvent(type, [this, type](const EventArgs&) {
      if (on_star_) on_star_(this, type == kEventSelect);
      return false;
    });
  }
  for (const EventType type : {kEventMouseEnter, kEventMouseLeave}) {
    // Bubbled events, so those from controls inside the row count as well.
    AttachBubbledEvent(type, [this](const EventArgs&) {
      UpdateStar();
      return true;
    });
  }
  for (const EventType type : {kEventMouseMove, kEventMouseLeave}) {
    AttachEvent(type, [this, type](const EventArgs&) {
      OnPointerMoved(type == kEventMouseMove);
      return true;
    });
  }
}

// What it shows.

void MailItem::ShowRow(const MailInfoPtr& row, const entity::MailMetas& members, const std::string& shown_mailbox,
                       int64_t send_state) {
  // The steps below take members.front(); without members the row stays as it was.
  if (members.empty()) return;
  row_ = row;
  Show("vbox_info", true);
  Show("head_portrait", show_photo_);
  ShowFlags(members, shown_mailbox, send_state);
  ShowTexts(members);
  // ShowSearchResult may have left it visible on a row used again.
  Show("contact_label", false);
  RefreshTime();
}

void MailItem::ShowNothing() {
  row_.reset();
  portrait_owner_ = {};
  for (const char* const part : {"vbox_info", "head_portrait", "single_status"}) Show(part, false);
}

void MailItem::ShowFlags(const entity::MailMetas& members, const std::string& shown_mailbox, int64_t send_state) {
  enum Status { kUnread = 1, kForwarded = 2, kReplied = 4 };
  int status = 0;
  bool starred = false, attachment = false, meeting = false, at_me = false;
  // The mail that the row's id names; the first member if none matches.
  entity::MailMetaPtr face = members.front();
  for (const entity::MailMetaPtr& mail : members) {
    if (mail->key() == row_->id) face = mail;
    starred |= mail->Starred;
    attachment |= mail->HasAttachments;
    meeting |= mail->has_calendar;
    at_me |= mail->IsAtMe();
    if (mail->Unread) status |= kUnread;
    // In a conversation, replied and forwarded are taken from the mails in the shown folder;
    // unread, star and the other marks from every member.
    const bool is_here = members.size() == 1 || mail->Mailbox == shown_mailbox;
    if (is_here && row_->type != kPromotionCollection) {
      status |= mail->Replied ? kReplied : mail->Forwarded ? kForwarded : 0;
    }
  }
  // Replied hides forwarded, so 7 becomes 5 and 6 becomes 4; the images asked for below are 1 to
  // 5.
  if (status & kReplied) status &= ~kForwarded;
  const int type = qx::MailboxUtil::GetMailboxType(face->account_id, face->Mailbox);
  const bool own = type == entity::kDrafts || type == entity::kOutbox;
  // Decided by the face alone: drafts and mails in the outbox have no status icon and no star,
  // even if unread.
  if (own) status = 0;
  Control* const icon = FindSubControl("single_status");
  icon->SetVisible(status != 0);
  if (status != 0) icon->SetBkImage(FormatString("../public/mail/%d.svg", status));
  const int size = status == kUnread ? 8 : 12;  // the dot is smaller than the arrows
  icon->SetFixedWidth(size);
  icon->SetFixedHeight(size);
  // Keeps the centre at 12, 28: a size of 8 gives margins of 8 and 24, a size of 12 gives 6 and
  // 22.
  icon->SetMargin(12 - size / 2, 28 - size / 2, 0, 0);
  GetLabel("author")->SetFont(status & kUnread ? 7 : 6);
  GetLabel("time")->SetState(status & kUnread ? kStateHot : kStateNormal);
  // UpdateStar reads this and the selected state, so both are set before it is called.
  star_allowed_ = !own;
  star_->Selected(starred && !own);
  star_->SetToolTipTextId(starred ? "TOOLTIP_MAIN_UNSTARRED" : "TOOLTIP_MAIN_STARRED");
  UpdateStar();
  Show("attachment", attachment);
  Show("meeting", meeting);
  Show("lab_at", at_me);
  Label* const count = GetLabel("session_count");
  count->SetVisible(members.size() > 1);
  count->SetText(members.size() < 10'000 ? std::to_string(members.size()) : "9999+");
  ShowScheduled(face, send_state);
}

// A mail that was to go at a time which has passed has not gone.
void MailItem::ShowScheduled(const entity::MailMetaPtr& face, int64_t send_state) {
  constexpr int64_t kPatienceMs = 60'000;
  const bool scheduled = qx::MailUtil::IsTimedMail(face);
  Show("timed_icon", scheduled);
  // A send that counts as done is still an error if the mail is marked as timed more than 60,000
  // ms after its time: due at 12:00:00, it shows once 12:01:00 is past. This is judged when the
  // row is filled; time passing does not change it by itself.
  Show("error", send_state == entity::kSendFailed ||
                    (send_state == entity::kSendDone && scheduled && platform::NowMs() - row_->time > kPatienceMs));
}

void MailItem::ShowTexts(const entity::MailMetas& members) {
  const entity::MailMeta& newest = *members.front();
  const auto face = std::ranges::find(members, row_->id, [](const entity::MailMetaPtr& mail) { return mail->key(); });
  const entity::MailMeta& shown = face == members.end() ? newest : **face;
  const std::string subject = GetMailSubjectText(newest);
  // Texts for a single mail: the author is that of the face, subject and summary those of the
  // first member. The branches below replace them for collections and conversations. A rule
  // collection that does not go by subject keeps them, even with several members.
  std::string author = GetMailCorrespondentText(shown), title = subject, summary = GetSummary(newest);
  if (row_->type == kPromotionCollection) {
    author = GetStringById("STRID_MAIL_PROMOTION");
    title = JoinSenders(members);
    summary = subject;
  } else if (row_->type == kRuleCollection) {
    const qx::MailManageRule rule = qx::GetMailManageRule(shown.account_id, row_->key);
    if (rule.Type == qx::MailManageRule::kSubject) {
      author = rule.Value;
      title = JoinSenders(members);
      summary = subject;
    }
  } else if (members.size() > 1) {
    author = JoinSenders(members);
    title = OrText(qx::MailUtil::GetConversationSubject(newest), "STRID_MAIL_NO_SUBJECT");
  }
  GetLabel("author")->SetText(author);
  GetLabel("subject")->SetText(title);
  GetLabel("summary")->SetText(summary);
  // No address and no merchant: the portrait is the initial of the label shown as author.
  if (row_->type == kPromotionCollection) return SetPortrait("", "", author);
  SetPortrait(GetCorrespondentAddress(shown), shown.GetMerchId(), GetMailCorrespondentText(shown));
}

void MailItem::ShowSearchResult(const MailInfoPtr& row, const cache::SearchResultEntity& result) {
  if (!result.meta) return;
  ShowRow(row, {result.meta}, result.meta->Mailbox, result.send_state);
  constexpr const char* kFields[] = {"", "STRID_SEARCH_RESULT_LABEL_TOS", "STRID_SEARCH_RESULT_LABEL_CCS",
                                     "STRID_SEARCH_RESULT_LABEL_BCCS"};
  if (!result.person.empty() && !shared::NamesOtherAddress(result.name, result.address)) {
    GetLabel("author")->SetMatchSegments(ToSegments(result.person));
    Show("contact_label", result.matched_field > 0);
    if (result.matched_field > 0 && result.matched_field < 4) {
      GetLabel("contact_label")->SetTextId(kFields[result.matched_field]);
    }
  }
  if (!result.subject.empty()) GetLabel("subject")->SetMatchSegments(ToSegments(result.subject));
  // Content and attachment share the summary line; content wins.
  if (!result.content.empty()) {
    GetLabel("summary")->SetMatchSegments(ToSegments(result.content));
  } else if (!result.attachment.empty()) {
    Label::MatchSegments segments = ToSegments(result.attachment);
    segments.insert(segments.begin(), {GetStringById("STRID_SEARCH_RESULT_LABE_ATTACHMENT"), false});
    GetLabel("summary")->SetMatchSegments(segments);
  }
}

void MailItem::RefreshTime() {
  if (!row_) return;
  std::string full;
  Label* const time = GetLabel("time");
  time->SetText(FormatMailTime(row_->time, &full));
  full_time_ = full;
}

// The date is no control of its own to the pointer: whoever presses it presses the row.
void MailItem::OnPointerMoved(bool inside) {
  constexpr int64_t kRestMs = 500;
  const bool on_time = inside && row_ && GetLabel("time")->IsPointInWithScrollOffset(GetWindow()->GetMousePos());
  // exchange returns the former state, so moves within the date end here and do not restart the
  // wait; entering and leaving it both clear the tip.
  if (std::exchange(on_time_, on_time) == on_time) return;
  tip_.Stop();
  SetToolTipText("");
  // The text is read when the wait is over, so a RefreshTime in between is taken in.
  if (on_time) tip_.Start(kRestMs, [this] { SetToolTipText(full_time_); });
}

void MailItem::SetSelected(bool selected, bool list_has_focus) {
  OptionBox::Selected(selected);
  Control* const bar = FindSubControl("reflect");
  bar->SetVisible(selected);
  bar->SetBkColor(list_has_focus ? "sk_theme_text" : "textdefaultdisablecolor");
}

void MailItem::UpdateStar() {
  // A starred mail shows its star at all times, others while the pointer is on the row;
  // star_allowed_ overrules both.
  star_->SetVisible(star_allowed_ && (star_->IsSelected() || IsUnderPointer()));
}

// Portraits.

void MailItem::SetShowPhoto(bool show) {
  show_photo_ = show;
  Show("head_portrait", show);
  FindSubControl("vbox_info")->SetMargin(show ? 62 : 25, 10, 15, 0);
}

void MailItem::SetPortrait(const std::string& address, const std::string& merchant, const std::string& name) {
  // A merchant takes precedence and leaves the address empty. Lower case makes addresses that
  // differ only in case one owner.
  portrait_owner_ = {merchant.empty() ? platform::ToLowerAscii(address) : "", merchant};
  portrait_letter_ = shared::GetInitial(name.empty() ? address : name);
  // ShowPortrait takes a character from this, so it must not be empty.
  if (portrait_letter_.empty()) portrait_letter_ = "?";
  ShowPortrait("");
}

void MailItem::ShowPortrait(const std::string& path) {
  constexpr int kColors = 9;
  if (!show_photo_) return;
  Label* const portrait = GetLabel("head_portrait");
  size_t start = 0;
  // The same letter gets the same colour: A has the number 65, and 65 % 9 is 2, which gives
  // portrait_2 and 112.png.
  const int color = static_cast<int>(shared::NextCharacter(portrait_letter_, &start) % kColors);
  portrait->SetText(path.empty() ? portrait_letter_ : "");
  portrait->SetStateTextColor(kStateNormal, FormatString("portrait_%d", color));
  portrait->SetBkImage(path.empty() ? FormatString("../public/portrait/11%d.png", color) : path);
  portrait->SetClip(!path.empty());
  portrait->SetBorderRound(path.empty() ? 0 : 32, path.empty() ? 0 : 32);
}

// Input.

bool MailItem::Activate() {
  return IsActivatable() && GetWindow()->SendEvent(this, kEventClick);
}

void MailItem::SetFocus() {
  GetParent()->SetFocus();
}

void MailItem::HandleMessage(const EventArgs& args) {
  if (args.type == kEventPressAgain) {
    // A second press on a row that cannot be activated ends here too, and is not passed to
    // OptionBox.
    if (IsActivatable()) GetWindow()->SendEvent(this, kEventDoubleClick);
  } else if (args.type == kEventContextMenu) {
    GetWindow()->SendEvent(this, kEventMenu);
  } else {
    OptionBox::HandleMessage(args);
  }
}

}  // namespace ui
