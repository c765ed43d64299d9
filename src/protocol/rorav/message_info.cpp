#include "protocol/rorav/message_info.h"

#include <cstdio>

#include "entity/mail_meta.h"
#include "platform/base/time.h"
#include "shared/json.h"
#include "shared/service_settings.h"
#include "shared/text.h"

namespace rorav {
namespace {

using shared::Json;

std::string FormatCompactLocalTime(int64_t seconds) {
  const platform::CalendarTime time = platform::ToLocal(seconds * 1000);
  char text[32];
  std::snprintf(text, sizeof text, "%d%02d%02d%02d%02d%02d", time.year, time.month, time.day, time.hour, time.minute,
                time.second);
  return text;
}

std::string FlattenSummaryText(std::string text) {
  for (char& letter : text) {
    if (letter == '\r' || letter == '\n' || letter == '\t') letter = ' ';
  }
  return std::string(shared::TrimAscii(text));
}

struct Preset {
  std::vector<std::string> fields;
  bool tags, all;
};

Preset GetPreset(InfoPreset preset) {
  switch (preset) {
    case InfoPreset::kAll:
      return {{"*", "emid", "composeExtra"}, true, true};
    case InfoPreset::kList:
      return {{"id", "fid", "size", "from", "to", "subject", "sentdate", "receiveddate", "label0", "flags", "tag",
               "emid", "composeExtra", "ctrls"},
              true,
              true};
    case InfoPreset::kState:
      return {{"fid", "flags", "label0", "tag", "composeExtra"}, true, false};
    case InfoPreset::kSummary:
      return {{"summary"}, false, false};
    case InfoPreset::kId:
      return {{"id"}, false, false};
    case InfoPreset::kIdDateSize:
      return {{"id", "receiveddate", "size"}, false, false};
  }
  return {};
}

int64_t GetMoment(const Json& json, std::string_view name) {
  double value = 0;
  json.Get(name, &value);
  constexpr double kLatest = 1e17;
  return value > -kLatest && value < kLatest ? static_cast<int64_t>(value) : 0;
}

void ReadFlags(const Json& flags, MessageInfo* info) {
  flags.Get("read", &info->read);
  flags.Get("realAttached", &info->really_attached);
  flags.Get("attached", &info->attached);
  flags.Get("inlineAttached", &info->inline_attached);
  flags.Get("replied", &info->replied);
  flags.Get("forwarded", &info->forwarded);
  flags.Get("draft", &info->draft);
  flags.Get("deleted", &info->deleted);
  flags.Get("at", &info->mentions_me);
  flags.Get("scheduleDelivery", &info->scheduled_delivery);
}

MessageInfoPtr ReadMessageInfo(const Json& json) {
  auto info = std::make_shared<MessageInfo>();
  json.Get("mid", &info->mid);
  json.Get("emid", &info->emid);
  json.Get("fid", &info->folder_id);
  json.Get("size", &info->size);
  json.Get("from", &info->from);
  json.Get("to", &info->to);
  json.Get("subject", &info->subject);
  json.Get("label0", &info->label0);
  json.Get("merchid", &info->merchant_id);
  json.Get("rootRef", &info->root_reference);
  json.Get("hmid", &info->hmid);
  info->sent_date = GetMoment(json, "sentDate");
  info->received_date = GetMoment(json, "receivedDate");
  if (std::string summary; json.Get("summary", &summary)) {
    info->summary = std::make_shared<const std::string>(FlattenSummaryText(std::move(summary)));
  }
  if (const Json* const flags = json.Find("flags")) ReadFlags(*flags, info.get());
  if (const Json* const one = json.FindPath("composeExtra.showOneRcpt")) one->Read(&info->show_one_recipient);
  if (const Json* const tags = json.Find("tag"); tags && !tags->items().empty()) info->tags = shared::JsonWrite(*tags);
  if (const Json* const mentioned = json.FindPath("ctrls.at")) info->mentioned = SplitAddresses(mentioned->text());
  return info;
}

ReadMessagePart ReadPart(const Json& json) {
  ReadMessagePart part;
  json.Get("id", &part.id);
  json.Get("contentId", &part.content_id);
  json.Get("contentLocation", &part.content_location);
  json.Get("contentType", &part.content_type);
  json.Get("filename", &part.file_name);
  json.Get("encoding", &part.encoding);
  json.Get("contentLength", &part.content_length);
  json.Get("estimateSize", &part.estimated_size);
  json.Get("contentOffset", &part.content_offset);
  json.Get("inlined", &part.inlined);
  json.Get("isMsg", &part.is_message);
  if (std::string content; json.Get("content", &content)) part.content = std::move(content);
  return part;
}

bool HasAttachments(std::string_view address, const MessageInfo& info) {
  for (const std::string& domain : shared::GetServiceTexts("mail_domains")) {
    if (address.ends_with("@" + domain)) return info.really_attached;
  }
  return info.attached && info.really_attached;
}

std::string WithoutBrackets(std::string_view id) {
  return std::string(id.starts_with('<') && id.ends_with('>') ? id.substr(1, id.size() - 2) : id);
}

std::shared_ptr<const entity::MailExtraInfo> MakeExtraInfo(const MessageInfo& info) {
  auto extra = std::make_shared<entity::MailExtraInfo>();
  extra->at_me = info.mentions_me;
  extra->schedule_delivery = info.scheduled_delivery;
  if (!info.mentioned.empty()) extra->ats = info.mentioned;
  if (info.merchant_id != -1) extra->merchid = std::to_string(info.merchant_id);
  return extra;
}

}  // namespace

std::vector<std::string> SplitAddresses(std::string_view text) {
  std::vector<std::string> addresses;
  for (const std::string_view address : shared::SplitAndTrim(text, ',')) {
    if (!address.empty()) addresses.emplace_back(address);
  }
  return addresses;
}

std::string ListMessagesBody(const ListMessagesParam& param) {
  Json body = Json::Object{{"fids", param.folders}};
  if (param.read) body.Set("read", *param.read);
  if (param.descending) body.Set("desc", *param.descending);
  if (param.label0) body.Set("label0", *param.label0);
  if (param.start > 0) body.Set("start", param.start);
  if (param.limit != 0) body.Set("limit", param.limit);
  if (!param.order.empty()) body.Set("order", param.order);
  if (param.sent_from > 0 || param.sent_to > 0) {
    body.Set("sentDate", FormatCompactLocalTime(param.sent_from) + ":" +
                             (param.sent_to > 0 ? FormatCompactLocalTime(param.sent_to) : ""));
  }
  return shared::JsonWrite(body);
}

std::string GetMessageInfosBody(const std::vector<std::string>& ids, InfoPreset preset) {
  const Preset wanted = GetPreset(preset);
  Json body = Json::Object{{"ids", ids}, {"filter", wanted.fields}};
  if (wanted.tags) body.Set("returnTag", true);
  if (wanted.all) {
    body.Set("returnThreadsInfo", true);
    body.Set("returnMerch", true);
  }
  return shared::JsonWrite(body);
}

bool ReadMessageInfos(const std::string& json, std::vector<MessageInfoPtr>* infos) {
  const Json list = shared::JsonRead(json);
  for (const Json& item : list.items()) {
    MessageInfoPtr info = ReadMessageInfo(item);
    if (!info->mid.empty()) infos->push_back(std::move(info));  // without an id nobody could ask for it
  }
  return list.IsArray();
}

std::string ReadMessageBody(const std::string& id, const std::vector<std::string>& attributes) {
  Json body = Json::Object{{"id", id}, {"mode", "both"}, {"autoName", false}};
  if (attributes.empty()) {
    body.Set("header", true);
  } else {
    body.Set("attrIds", attributes);
  }
  return shared::JsonWrite(body);
}

bool ReadMessageAnswer(const std::string& json, ReadMessageData* message) {
  const Json answer = shared::JsonRead(json);
  answer.Get("from", &message->from);
  answer.Get("to", &message->to);
  answer.Get("cc", &message->cc);
  answer.Get("bcc", &message->bcc);
  answer.Get("replyTo", &message->reply_to);
  answer.Get("headerRaw", &message->raw_header);
  if (const Json* const part = answer.Find("text")) message->text = ReadPart(*part);
  if (const Json* const part = answer.Find("html")) message->html = ReadPart(*part);
  if (const Json* const part = answer.Find("rtf")) message->rtf = ReadPart(*part);
  if (const Json* const list = answer.Find("attachments")) {
    for (const Json& item : list->items()) message->attachments.push_back(ReadPart(item));
  }
  return answer.IsObject();
}

void FillMailMetaFromMessageInfo(std::string_view address, const MessageInfo& info, entity::MailMeta* meta) {
  meta->RemoteId = info.mid;
  meta->Mailbox = std::to_string(info.folder_id);
  meta->Size = info.size;
  meta->Froms = entity::ParseMailAddress(info.from);
  meta->Tos = entity::ParseMailAddressList(info.to);
  meta->Subject = info.subject;
  meta->OrigDate = meta->ReceivedDate = info.sent_date;
  meta->Starred = info.label0 == 1;
  meta->Unread = !info.read;
  meta->Deleted = info.deleted;
  meta->Replied = info.replied;
  meta->Forwarded = info.forwarded;
  meta->Summary = info.summary;
  meta->MessageId = WithoutBrackets(info.hmid);
  meta->Topicid = WithoutBrackets(info.root_reference.empty() ? info.hmid : info.root_reference);
  if (meta->Topicid != meta->MessageId) meta->ReferenceIds = std::vector{meta->Topicid};  // until its text is here
  meta->ShowOneRcpt = info.show_one_recipient;
  meta->ViduduzeTag = info.tags;
  meta->ExtraInfos = MakeExtraInfo(info);
  meta->HasAttachments = HasAttachments(address, info);
}

}  // namespace rorav
