/*
 * Reads and writes the JSON forms of the extra and reference records and answers questions about a
 * mail's mentions and tags. MailMeta's setters go through Replace, which changes a copy and then
 * swaps the pointer, so other holders of the old record notice nothing. Code that changes
 * ExtraInfos should take the same way.
 */
#include "entity/mail_meta.h"

#include "platform/base/ascii.h"

namespace entity {
namespace {

constexpr char kSysFakeTag[] = "%st_sys_fake%";

// A new record with the change, because other mails may hold the old one.
template <class Change>
void Replace(std::shared_ptr<const MailExtraInfo>* info, Change change) {
  auto changed = *info ? std::make_shared<MailExtraInfo>(**info) : std::make_shared<MailExtraInfo>();
  change(changed.get());
  *info = std::move(changed);
}

}  // namespace

shared::Json MailExtraInfo::ToJson() const {
  shared::Json result;
  if (at_me) result.Set("atMe", true);
  if (close_sys_fake) result.Set("closeSysFake", true);
  if (schedule_delivery) result.Set("scheduleDelivery", true);
  if (!merchid.empty()) result.Set("merchid", merchid);
  // A list that is set but empty is written too, which keeps it apart from no list.
  if (ats) result.Set("ats", *ats);
  return result;
}

bool MailExtraInfo::FromJson(const shared::Json& value) {
  value.Get("atMe", &at_me);
  value.Get("closeSysFake", &close_sys_fake);
  value.Get("scheduleDelivery", &schedule_delivery);
  value.Get("merchid", &merchid);
  std::vector<std::string> addresses;
  if (value.Get("ats", &addresses)) {
    ats = std::move(addresses);
  } else {
    // Clears what a reused record held before, so old mentions do not survive.
    ats.reset();
  }
  return value.IsObject();
}

shared::Json RoravMailReferenceInfo::ToJson() const {
  shared::Json result = shared::Json::MakeObject();
  result.Set("MailId", MailId);
  result.Set("Type", Type);
  return result;
}

bool RoravMailReferenceInfo::FromJson(const shared::Json& value) {
  value.Get("MailId", &MailId);
  value.Get("Type", &Type);
  return value.IsObject();
}

void MailMeta::SetAtMe(bool on) {
  Replace(&ExtraInfos, [&](MailExtraInfo* info) { info->at_me = on; });
}

void MailMeta::SetScheduleDelivery(bool on) {
  Replace(&ExtraInfos, [&](MailExtraInfo* info) { info->schedule_delivery = on; });
}

std::string MailMeta::GetMerchId() const {
  // The null test comes first in the condition, so the record is read only if there is one.
  return ExtraInfos && ExtraInfos->merchid != "-1" ? ExtraInfos->merchid : "";
}

bool MailMeta::GetAts(std::vector<std::string>* ats) const {
  // Without a list *ats stays untouched. An empty list is copied out, yet the result is false.
  if (HasNoAts()) return false;
  if (ats) *ats = *ExtraInfos->ats;
  return !ExtraInfos->ats->empty();
}

void MailMeta::SetAts(std::vector<std::string> ats) {
  Replace(&ExtraInfos, [&](MailExtraInfo* info) { info->ats = std::move(ats); });
}

void MailMeta::ClearAts() {
  // Nothing to clear, and Replace would create an empty record.
  if (!ExtraInfos) return;
  Replace(&ExtraInfos, [](MailExtraInfo* info) {
    info->ats.reset();
    info->at_me = false;
  });
}

void MailMeta::UpdateAtMe(std::string_view address) {
  if (!ExtraInfos) return;
  const auto is_mine = [&](const std::string& at) { return platform::EqualsIgnoringCase(at, address); };
  // Without a list the mark is cleared, not left as it was.
  SetAtMe(ExtraInfos->ats && std::ranges::any_of(*ExtraInfos->ats, is_mine));
}

bool MailMeta::HasSysFakeTag() const {
  // A cheap search spares most mails the parsing. It can also hit inside a longer tag, such as
  // "%st_sys_fake%2", so the parsed items are compared as a whole.
  if (ViduduzeTag.find(kSysFakeTag) == ViduduzeTag.npos) return false;
  const shared::Json tags = shared::JsonRead(ViduduzeTag);
  return std::ranges::find(tags.items(), shared::Json(kSysFakeTag)) != tags.items().end();
}

bool MailMeta::WantsReadReceipt() const {
  return !DispositionNotifycationTos.empty() && !HasSysFakeTag();
}

}  // namespace entity
