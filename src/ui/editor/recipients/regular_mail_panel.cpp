/*
 * Turns a date and a time picked in local fields into UTC seconds, and words a sentence that says
 * when the mail goes out. A pick in the fields and a call of SetTime both end in DidPick, which
 * marks the panel as touched and has UpdatePreview compose the sentence. ShowPreview then puts it
 * into the label if there is room. The fields themselves hold the time: GetScheduledTime reads
 * them anew at each call.
 */
#include "ui/editor/recipients/regular_mail_panel.h"

#include "entity/account_traits.h"
#include "model/cache/account_cache.h"
#include "model/cache/cache_manager.h"
#include "ui/fields/form_fields.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window_builder.h"

namespace ui {

void RegularMailPanel::DoInit() {
  if (!BuildBoxFromXml(this, "mail_write_window/timed_mail_panel_box.xml", CreateFormField)) return;
  date_ = static_cast<DateBox*>(FindSubControl("send_date"));
  time_ = static_cast<TimeBox*>(FindSubControl("send_time"));
  preview_ = static_cast<Label*>(FindSubControl("time_preview"));
  // A new width can make room for the sentence or take it away, so the fit is tested again.
  preview_->AttachResize([this](const EventArgs&) {
    ShowPreview();
    return true;
  });
  // The panel stands at the lower edge of its window.
  date_->SetMinDate(platform::ToLocal(platform::NowMs()));
  date_->SetOpenBelow(false);
  time_->SetOpenBelow(false);
  date_->SetDateChangedCallback([this](const std::string&, const DateBox::Date&) { DidPick(); });
  time_->SetTimeChangedCallback([this](const std::string&, bool, int, int) { DidPick(); });
}

void RegularMailPanel::DidPick() {
  touched_ = true;
  UpdatePreview();
}

void RegularMailPanel::SetAccount(int64_t account) {
  account_ = account;
  UpdatePreview();
}

void RegularMailPanel::ResetIfUntouched() {
  // SetTime below also sets touched_, so the reset takes effect at most once.
  if (touched_) return;
  constexpr int64_t kHour = 3600;
  const int64_t now = platform::NowSeconds();
  platform::CalendarTime hour = platform::ToLocal(now * 1000);
  // The panel may have been built on an earlier day, so the first day allowed is brought up to
  // date.
  date_->SetMinDate(hour);
  // At 14:25 this gives 14:00, and the added hour 15:00. At 23:10 the sum is 0:00 of the next day,
  // so the date moves along.
  hour.minute = hour.second = hour.millisecond = 0;
  SetTime(platform::FromLocal(hour) / 1000 + kHour);
}

void RegularMailPanel::SetTime(int64_t seconds) {
  const platform::CalendarTime time = platform::ToLocal(seconds * 1000);
  date_->SetDate(time);
  time_->SetTime(false, time.hour, time.minute);
  // Comes after both fields are set, so that the preview never joins the new date with the old
  // time.
  DidPick();
}

int64_t RegularMailPanel::GetScheduledTime() const {
  // Without the fields there is no time, which 0 stands for.
  if (!date_ || !time_) return 0;
  DateBox::Date date;
  date_->GetDate(&date);
  bool all_day = false;
  int hour = 0, minute = 0;
  time_->GetTime(&all_day, &hour, &minute);
  return platform::FromLocal(
             {.year = date.year, .month = date.month, .day = date.day, .hour = hour, .minute = minute}) /
         1000;
}

// A webmail server sends the mail itself; otherwise the client has to run then.
void RegularMailPanel::UpdatePreview() {
  const platform::CalendarTime time = platform::ToLocal(GetScheduledTime() * 1000);
  const cache::AccountCache* const account = cache::GetAccountCache(account_);
  // An account that is not in the cache counts as one whose server does not send by itself.
  const bool by_server = account && entity::TraitsOf(account->GetAccountInfo()->meta.type).sends_at_time;
  const std::string date = FormatString(GetStringById("STRID_CAL_DATE_FORMAT"), time.year, time.month, time.day);
  const std::string clock = FormatString("%02d:%02d", time.hour, time.minute);
  const std::string text = FormatString(
      GetStringById(by_server ? "STRID_TIMED_MAIL_WILL_SEND_AT" : "STRID_TIMED_MAIL_WILL_SEND_AT_EX"), date, clock);
  text_ = text;
  ShowPreview();
}

void RegularMailPanel::ShowPreview() {
  // Measures text_ and not the label, which may be empty now: the whole sentence can come back
  // when the label grows.
  const int width = platform::MeasureText(text_, GetWindow()->GetFont(preview_->GetFont()), 0).width;
  preview_->SetText(width <= preview_->GetPos().width() ? text_ : "");
}

}  // namespace ui
