/*
 * Stores signatures and mail templates as JSON. ParseSignature picks the class of a signature by
 * its "kind", and the FromJson of that class then fills the fields. On writing, the base method
 * asks the virtual kind(), so the stored number follows the class of the object.
 */
#include "entity/signature.h"

#include "platform/base/ids.h"
#include "platform/base/time.h"

namespace entity {
namespace {

// Serves ToJson and FromJson alike: a text added here is both written and read. The keys stand in
// stored signatures, so with a changed key the old texts are no longer found.
constexpr std::pair<const char*, std::string SignatureAvatar::*> kAvatarTexts[] = {
    {"tid", &SignatureAvatar::tid},
    {"uid", &SignatureAvatar::uid},
    {"name", &SignatureAvatar::name},
    {"mobile", &SignatureAvatar::mobile},
    {"email", &SignatureAvatar::email},
    {"company", &SignatureAvatar::company},
    {"title", &SignatureAvatar::title},
    {"avatar", &SignatureAvatar::avatar},
    {"address", &SignatureAvatar::address},
    {"postcode", &SignatureAvatar::postcode},
    {"faxnumber", &SignatureAvatar::faxnumber},
};

}  // namespace

shared::Json SignatureData::ToJson() const {
  shared::Json result;
  result.Set("kind", kind());
  result.Set("id", id);
  result.Set("version", version);
  result.Set("created", shared::Json::Number(created));
  result.Set("saved", saved);
  result.Set("content", content);
  return result;
}

bool SignatureData::FromJson(const shared::Json& value) {
  value.Get("id", &id);
  value.Get("version", &version);
  value.Get("created", &created);
  value.Get("saved", &saved);
  value.Get("content", &content);
  return value.IsObject();
}

shared::Json SignatureAvatar::ToJson() const {
  shared::Json result = SignatureData::ToJson();
  for (const auto& [key, text] : kAvatarTexts) result.Set(key, this->*text);
  result.Set("notes", notes);
  return result;
}

bool SignatureAvatar::FromJson(const shared::Json& value) {
  for (const auto& [key, text] : kAvatarTexts) value.Get(key, &(this->*text));
  value.Get("notes", &notes);
  // The base reads the common fields, and its answer, whether the value is an object, holds for
  // the card as well.
  return SignatureData::FromJson(value);
}

std::shared_ptr<SignatureData> MakeHtmlSignature(std::string html) {
  auto signature = std::make_shared<SignatureHtml>();
  signature->id = platform::NewGuid();
  signature->created = platform::NowSeconds();
  signature->saved = true;
  signature->content = std::move(html);
  return signature;
}

std::shared_ptr<SignatureData> ParseSignature(std::string_view json) {
  const shared::Json value = shared::JsonRead(json);
  std::shared_ptr<SignatureData> signature;
  switch (value.Get("kind", 0)) {
    case 1:
      signature = std::make_shared<SignatureHtml>();
      break;
    case 2:
      signature = std::make_shared<SignatureAvatar>();
      break;
    default:
      // Any other kind, or none, still gives an object with the common fields.
      signature = std::make_shared<SignatureData>();
  }
  // Text that cannot be read ends here: it yields no object, FromJson says false, and the caller
  // gets null.
  return signature->FromJson(value) ? signature : nullptr;
}

// uid and content are not part of this JSON, and FromJson does not touch them: whoever loads a
// template has to set them separately.
shared::Json MailTemplate::ToJson() const {
  shared::Json result;
  result.Set("name", name);
  result.Set("timestamp", shared::Json::Number(timestamp));
  result.Set("tos", tos);
  result.Set("ccs", ccs);
  result.Set("bccs", bccs);
  result.Set("subject", subject);
  result.Set("showOneRcpt", showOneRcpt);
  return result;
}

bool MailTemplate::FromJson(const shared::Json& value) {
  value.Get("name", &name);
  value.Get("timestamp", &timestamp);
  value.Get("tos", &tos);
  value.Get("ccs", &ccs);
  value.Get("bccs", &bccs);
  value.Get("subject", &subject);
  value.Get("showOneRcpt", &showOneRcpt);
  return value.IsObject();
}

}  // namespace entity
