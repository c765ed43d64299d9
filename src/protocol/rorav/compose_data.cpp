#include "protocol/rorav/compose_data.h"

#include <charconv>
#include <string_view>

#include "protocol/rorav/message_info.h"

namespace rorav {
namespace {

using shared::Json;

template <class T>
void SetIf(Json* json, const char* name, const std::optional<T>& value) {
  if (value) json->Set(name, *value);
}

std::string Join(const std::vector<std::string>& texts) {
  std::string joined;
  for (const std::string& text : texts) joined += (joined.empty() ? "" : ",") + text;
  return joined;
}

Json MakeAccountSettings(int32_t pop_web_id) {
  return Json::Object{{"smtpHost", "@"}, {"popWebId", pop_web_id}};
}

Json ToJson(const ComposeAttachment& attachment) {
  if (attachment.type != "internal") return Json::Object{{"id", attachment.id}, {"deleted", attachment.deleted}};
  return Json::Object{{"_mid", attachment.mid},
                      {"_part", attachment.part},
                      {"name", attachment.name},
                      {"size", attachment.size},
                      {"type", attachment.type}};
}

Json MakeAttributes(const ComposeData& data) {
  Json attributes;
  SetIf(&attributes, "account", data.account);
  SetIf(&attributes, "subject", data.subject);
  SetIf(&attributes, "content", data.content);
  SetIf(&attributes, "isHtml", data.is_html);
  SetIf(&attributes, "saveSentCopy", data.save_sent_copy);
  SetIf(&attributes, "showOneRcpt", data.show_one_recipient);
  SetIf(&attributes, "requestReadReceipt", data.request_read_receipt);
  SetIf(&attributes, "to", data.to);
  SetIf(&attributes, "cc", data.cc);
  SetIf(&attributes, "bcc", data.bcc);
  if (data.attachments) {
    Json::Array list;
    for (const ComposeAttachment& attachment : *data.attachments) list.push_back(ToJson(attachment));
    attributes.Set("attachments", std::move(list));
  }
  if (data.pop_web_id) attributes.Set("accountSettings", MakeAccountSettings(*data.pop_web_id));
  if (data.mentioned) {
    Json mentioned = Json::MakeObject();
    if (!data.mentioned->empty()) mentioned.Set("at", Join(*data.mentioned));
    attributes.Set("ctrls", std::move(mentioned));
  }
  if (data.schedule_date) attributes.Set("scheduleDate", std::to_string(*data.schedule_date));
  return attributes;
}

ComposeAttachment ReadAttachment(const Json& json) {
  ComposeAttachment attachment;
  json.Get("id", &attachment.id);
  json.Get("deleted", &attachment.deleted);
  json.Get("contentType", &attachment.content_type);
  json.Get("name", &attachment.name);
  json.Get("type", &attachment.type);
  json.Get("size", &attachment.size);
  return attachment;
}

template <class T>
void ReadIf(const Json& json, const char* name, std::optional<T>* value) {
  if (T read{}; json.Get(name, &read)) *value = std::move(read);
}

}  // namespace

const char* ComposeActionName(ComposeAction action) {
  constexpr const char* kNames[] = {"continue", "save", "deliver", "schedule"};
  return kNames[static_cast<int>(action)];
}

std::string ComposeDataToJson(const ComposeData& data) {
  Json json = Json::MakeObject();
  SetIf(&json, "returnInfo", data.return_info);
  if (!data.id.empty()) json.Set("id", data.id);
  if (data.action) json.Set("action", ComposeActionName(*data.action));
  if (Json attributes = MakeAttributes(data); !attributes.IsNull()) json.Set("attrs", std::move(attributes));
  SetIf(&json, "verifyCode", data.verify_code);
  SetIf(&json, "flagLinkAttached", data.flag_link_attached);
  if (!data.not_returned.empty()) json.Set("notReturn", data.not_returned);
  SetIf(&json, "ori_mid", data.source_mid);
  if (data.kept_attachments) {
    Json::Array list;
    for (const int64_t part : *data.kept_attachments) list.push_back(static_cast<int32_t>(part));
    json.Set("kept_attas", std::move(list));
  }
  if (data.schedule_date) json.Set("notifyEML", true);
  return shared::JsonWrite(json);
}

std::unique_ptr<ComposeData> ComposeDataFromJson(const std::string& text) {
  const Json json = shared::JsonRead(text);
  if (!json.IsObject()) return nullptr;
  auto data = std::make_unique<ComposeData>();
  json.Get("id", &data->id);
  json.Get("draftId", &data->draft_id);
  ReadIf(json, "account", &data->account);
  ReadIf(json, "subject", &data->subject);
  ReadIf(json, "content", &data->content);
  ReadIf(json, "isHtml", &data->is_html);
  ReadIf(json, "saveSentCopy", &data->save_sent_copy);
  ReadIf(json, "showOneRcpt", &data->show_one_recipient);
  ReadIf(json, "flagLinkAttached", &data->flag_link_attached);
  ReadIf(json, "to", &data->to);
  ReadIf(json, "cc", &data->cc);
  ReadIf(json, "bcc", &data->bcc);
  if (const Json* const attachments = json.Find("attachments")) {
    data->attachments.emplace();
    for (const Json& item : attachments->items()) {
      if (item.IsObject()) data->attachments->push_back(ReadAttachment(item));
    }
  }
  if (const Json* const map = json.Find("idmap")) {
    for (const auto& [name, value] : map->members()) {
      int32_t id = -1;
      int64_t part = 0;
      std::from_chars(name.data(), name.data() + name.size(), part);
      if (value.Read(&id) && id != -1) data->parts[id] = part;
    }
  }
  if (const Json* const mentioned = json.FindPath("ctrls.at")) data->mentioned = SplitAddresses(mentioned->text());
  return data;
}

std::string UploadPrepareBody(const UploadInfo& info) {
  return shared::JsonWrite(Json::Object{{"composeId", info.compose_id},
                                        {"attachmentId", info.attachment_id},
                                        {"fileName", info.file_name},
                                        {"size", info.size}});
}

bool ReadUploadInfo(const std::string& text, UploadInfo* info) {
  const Json json = shared::JsonRead(text);
  json.Get("attachmentId", &info->attachment_id);
  json.Get("size", &info->size);
  json.Get("actualSize", &info->actual_size);
  json.Get("crc", &info->checksum);
  json.Get("fileName", &info->file_name);
  json.Get("contentType", &info->content_type);
  json.Get("crcOK", &info->checksum_ok);
  return json.IsObject();
}

std::string ComposeWithMIMEOptions(const ComposeWithMIMEData& data) {
  Json attributes = Json::Object{{"saveSentCopy", data.save_sent_copy}, {"showOneRcpt", data.show_one_recipient}};
  if (data.subject) {
    attributes.Set("subject", *data.subject);
    if (!data.to.empty()) attributes.Set("to", data.to);
    if (!data.cc.empty()) attributes.Set("cc", data.cc);
    if (!data.bcc.empty()) attributes.Set("bcc", data.bcc);
  }
  if (data.schedule_date != 0) attributes.Set("scheduleDate", std::to_string(data.schedule_date));
  if (data.pop_web_id > 0) attributes.Set("accountSettings", MakeAccountSettings(data.pop_web_id));
  Json options = Json::Object{{"action", ComposeActionName(data.action)}, {"attrs", std::move(attributes)}};
  if (data.schedule_date != 0) options.Set("notifyEML", true);
  if (!data.verify_code.empty()) options.Set("verifyCode", data.verify_code);
  return shared::JsonWrite(options);
}

}  // namespace rorav
