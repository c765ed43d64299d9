/*
 * Reads and writes the settings of contacts, calendars, the enterprise session and the webmail as
 * JSON, and makes ready configurations for known hosts. Apart from the cookies, which are emptied
 * first, FromJson fills in what it finds and reports at the end whether the value was an object.
 * Sender entries are JSON texts inside a JSON text, so writing and reading them takes two steps
 * that have to match.
 */
#include "entity/settings.h"

#include "entity/sealed_text.h"
#include "entity/service_hosts.h"
#include "shared/service_settings.h"

namespace entity {
namespace {

// As an empty text leaves no key behind, reading cannot tell "empty" from "not there": read into a
// new object, not into one that has texts already.
void SetIfAny(shared::Json* object, std::string_view key, const std::string& text) {
  if (!text.empty()) object->Set(key, text);
}

// The flag comes as a pointer to member because the classes name it differently, ssl and https.
template <class Config>
std::shared_ptr<Config> MakeSecure(bool Config::*secure, const std::string& host) {
  auto config = std::make_shared<Config>();
  (*config).*secure = true;
  config->host = host;
  return config;
}

}  // namespace

shared::Json ContactConfig::ToJson() const {
  shared::Json result;
  result.Set("ssl", ssl);
  SetIfAny(&result, "host", host);
  SetIfAny(&result, "path", path);
  SetIfAny(&result, "ctag", ctag);
  return result;
}

bool ContactConfig::FromJson(const shared::Json& value) {
  value.Get("ssl", &ssl);
  value.Get("host", &host);
  value.Get("path", &path);
  value.Get("ctag", &ctag);
  return value.IsObject();
}

shared::Json CalendarConfig::ToJson() const {
  shared::Json result;
  result.Set("https", https);
  SetIfAny(&result, "host", host);
  SetIfAny(&result, "path", path);
  return result;
}

bool CalendarConfig::FromJson(const shared::Json& value) {
  value.Get("https", &https);
  value.Get("host", &host);
  value.Get("path", &path);
  return value.IsObject();
}

shared::Json VelmarkConfig::ToJson() const {
  shared::Json result = shared::Json::MakeObject();
  // The list becomes one JSON text and is sealed as a whole, so FromJson has to open it before it
  // can parse it.
  if (!cookies.empty()) result.Set("sealedCookies", SealText(shared::JsonWrite(cookies)));
  return result;
}

bool VelmarkConfig::FromJson(const shared::Json& value) {
  // Cleared first, so that a sealed text that does not open leaves no cookies instead of those of
  // a former session. The older "cookies" count only where no sealed text is stored.
  cookies.clear();
  std::string sealed;
  if (value.Get("sealedCookies", &sealed)) {
    shared::JsonRead(OpenSealedText(sealed).value_or("")).Read(&cookies);
  } else {
    value.Get("cookies", &cookies);
  }
  return value.IsObject();
}

shared::Json WebSignature::ToJson() const {
  shared::Json result;
  result.Set("id", id);
  result.Set("content", content);
  result.Set("name", name);
  result.Set("default", is_default);
  result.Set("html", html);
  return result;
}

bool WebSignature::FromJson(const shared::Json& value) {
  value.Get("id", &id);
  value.Get("content", &content);
  value.Get("name", &name);
  value.Get("default", &is_default);
  value.Get("html", &html);
  return value.IsObject();
}

std::string SenderEntry::ToJsonText() const {
  shared::Json result;
  result.Set("id", id);
  result.Set("type", type);
  result.Set("modified", modified);
  result.Set("address", address);
  return shared::JsonWrite(result);
}

bool SenderEntry::FromJsonText(std::string_view text) {
  const shared::Json value = shared::JsonRead(text);
  // The address is read first because it decides: without one, id, type and modified are not
  // touched.
  if (!value.Get("address", &address)) return false;
  value.Get("id", &id);
  value.Get("type", &type);
  value.Get("modified", &modified);
  return true;
}

shared::Json WebMailSettings::ToJson() const {
  // Two layers: each sender is a text in the list, and the list is written as a text again.
  // "senders" is therefore a string, not an array.
  shared::Json entries = shared::Json::MakeArray();
  for (const SenderEntry& sender : senders) entries.Add(sender.ToJsonText());

  shared::Json result;
  result.Set("useSignature", useSignature);
  result.Set("useContactName", useContactName);
  result.Set("useRemoteSignature", useRemoteSignature);
  result.Set("senders", shared::JsonWrite(entries));
  result.Set("signature", signature);
  result.Set("defaultAddress", defaultAddress);
  result.Set("mobileAddress", mobileAddress);
  result.Set("enterpriseSettings", enterpriseSettings);
  result.Set("localSignature", localSignature);
  result.Set("status2", status2);
  result.Set("firstTimeSync", firstTimeSync);
  result.Set("supportsVelmarkHugeAttachment", supportsVelmarkHugeAttachment);
  return result;
}

bool WebMailSettings::FromJson(const shared::Json& value) {
  value.Get("useSignature", &useSignature);
  value.Get("useContactName", &useContactName);
  value.Get("useRemoteSignature", &useRemoteSignature);
  // The result is not needed: a text that is no list leaves the senders as they were, and the
  // other settings are still read.
  if (std::string text; value.Get("senders", &text)) rorav::ParseSenderEntries(text, &senders);
  // Both one object and a list are accepted. The single object is tried first and becomes a list
  // of one.
  if (WebSignature single; value.Get("signature", &single)) {
    signature = {single};
  } else {
    value.Get("signature", &signature);
  }
  value.Get("defaultAddress", &defaultAddress);
  value.Get("mobileAddress", &mobileAddress);
  value.Get("enterpriseSettings", &enterpriseSettings);
  value.Get("localSignature", &localSignature);
  value.Get("status2", &status2);
  value.Get("firstTimeSync", &firstTimeSync);
  value.Get("supportsVelmarkHugeAttachment", &supportsVelmarkHugeAttachment);
  return value.IsObject();
}

std::shared_ptr<ContactConfig> MakeBrellinContactConfig() {
  constexpr std::string_view kPlain = "http://", kSecure = "https://";
  std::string host = shared::GetServiceText("web_services.contacts");
  const bool plain = host.starts_with(kPlain);
  if (plain || host.starts_with(kSecure)) host.erase(0, plain ? kPlain.size() : kSecure.size());
  auto config = MakeSecure(&ContactConfig::ssl, host);
  config->ssl = !plain;
  return config;
}
std::shared_ptr<CalendarConfig> MakeBrellinCalendarConfig() {
  return MakeSecure(&CalendarConfig::https, shared::GetServiceText("web_services.calendar"));
}
std::shared_ptr<CalendarConfig> MakeGoogleCalendarConfig() {
  return MakeSecure(&CalendarConfig::https, QUORVANE_GOOGLE_CALENDAR_HOST);
}

}  // namespace entity

namespace rorav {

bool ParseSenderEntries(std::string_view text, std::vector<SenderEntry>* entries) {
  const shared::Json list = shared::JsonRead(text);
  if (!list.IsArray()) return false;
  entries->clear();
  for (const shared::Json& element : list.items()) {
    // Elements that are no text, or have no address, are passed over without failing: of three
    // with one such, two entries remain and the result is still true.
    if (SenderEntry entry; element.IsString() && entry.FromJsonText(element.text())) entries->push_back(entry);
  }
  return true;
}

}  // namespace rorav
