#include "protocol/rorav/huge_attachments.h"

#include <cstdlib>

#include "platform/base/log.h"
#include "platform/files/path.h"

namespace rorav {
namespace {

using shared::Json;

// Numbers of this server are texts.
int64_t GetNumber(const Json& json, std::string_view name) {
  return std::strtoll(json.Get(name, std::string()).c_str(), nullptr, 10);
}

// In seconds; the server counts milliseconds.
int64_t GetTime(const Json& json, std::string_view name) {
  const int64_t time = GetNumber(json, name);
  return time >= int64_t{1} << 32 ? time / 1000 : time;
}

// False: the answer is none.
template <class T>
bool ReadEnvelope(const std::string& text, Json* json, ValueResult<T>* result) {
  *json = shared::JsonRead(text);
  const std::string code = json->IsObject() ? json->Get("code", std::string()) : "";
  if (code == "402") {
    LOG(WARNING) << "Cookie verify failure";
    result->success = false;
    result->error_domain = kMailErrorDomain;
    result->error_code = kInvalidSession;
  } else if (code != "200") {
    LOG(ERROR) << "Huge attachment get result failed, code " << code;
    return false;
  }
  return true;
}

std::string MakeOptions(const HugeAttachCall& call) {
  Json options = call.options;
  options.Set("opt", call.operation);
  options.Set("uid", call.aid);
  if (call.operation != "bye") {
    options.Set("cookie", call.brln_sess_cookie);
    options.Set("ver", "1");
  }
  return shared::JsonWrite(options);
}

MailRequestParam WithoutHost(MailRequestParam param) {
  param.host.clear();
  return param;
}

}  // namespace

HugeAttachCall::HugeAttachCall(const char* operation) : operation(operation) {
  service = xqp::kHugeAttachmentService;
}

HugeAttachRequest::HugeAttachRequest(const HugeAttachCall& call)
    : MailRequest("xqpm:largeAttach", WithoutHost(call)), options_(MakeOptions(call)), block_(call.block) {
  SetInOnePiece();
}

bool ReadHugeFileInfo(const std::string& text, ValueResult<HugeFileInfo>* result) {
  Json json;
  if (!ReadEnvelope(text, &json, result)) return false;
  HugeFileInfo& info = result->value;
  json.Get("id", &info.id);
  if (const Json* const space = json.Find("ext"); space && space->IsObject()) {
    info.capacity = GetNumber(*space, "capacity");
    info.size_limit = GetNumber(*space, "sizelimit");
    info.space_used = GetNumber(*space, "spaceused");
  }
  if (const Json* const file = json.Find("var"); file && file->IsObject()) {
    info.existing = GetNumber(*file, "existlen");
    info.expires = GetTime(*file, "expireTime");
    info.duplicate_name = file->Get("dupname", false);
    info.exists = file->Get("exist", false);
    info.has_preview = file->Get("preview", false);
    file->Get("fid", &info.fid);
    file->Get("fileName", &info.file_name);
    file->Get("url", &info.url);
  }
  return true;
}

bool ReadHugeStatus(const std::string& text, ValueResult<bool>* result) {
  Json json;
  if (!ReadEnvelope(text, &json, result)) return false;
  result->value = result->success;
  return true;
}

bool ReadHugeAttachments(const std::string& text, ValueResult<std::vector<HugeAttachmentEntry>>* result) {
  Json json;
  if (!ReadEnvelope(text, &json, result)) return false;
  const Json* const data = json.Find("data");
  if (!data || !data->IsArray()) return true;
  for (const Json& file : data->items()) {
    if (!file.IsObject()) continue;
    result->value.push_back({.fid = GetNumber(file, "fid"),
                             .size = GetNumber(file, "size"),
                             .existing = GetNumber(file, "existLen"),
                             .created = GetTime(file, "createtime"),
                             .expires = GetTime(file, "expiretime"),
                             .file_name = file.Get("filename", std::string()),
                             .complete = file.Get("complete", false)});
  }
  return true;
}

bool ReadDeletedHugeAttachments(const std::string& text, ValueResult<DeletedHugeAttachments>* result) {
  Json json;
  if (!ReadEnvelope(text, &json, result)) return false;
  const Json* const files = json.Find("result");
  if (!files || !files->IsArray()) return true;
  for (const Json& file : files->items()) {
    const int64_t fid = file.IsObject() ? GetNumber(file, "fid") : 0;
    if (fid == 0) continue;
    if (file.Get("status", false)) {
      result->value.deleted.push_back(fid);
    } else {
      result->value.failed[fid] = file.Get("desc", std::string());
    }
  }
  return true;
}

}  // namespace rorav
