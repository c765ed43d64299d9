#include "protocol/services/veskel_translate.h"

#include <utility>

#include "platform/base/log.h"
#include "protocol/dav/multistatus.h"
#include "shared/service_settings.h"
#include "shared/xml.h"

namespace protocol {
namespace {

using shared::xml::Element;

constexpr size_t kLongestTexts = 400'000;
constexpr int64_t kTimeoutMs = 20'000, kLargestAnswer = 8 << 20;

// "" without a service.
std::string GetTranslationUrl() {
  std::string host = shared::GetServiceText("web_services.translation");
  if (host.empty()) return {};
  if (host.ends_with('/')) host.pop_back();
  if (!host.contains("://")) host.insert(0, "https://");
  return host + "/WebpageTranslatorXmlrpc?keyform=tavik";
}

TranslateResult Fail(TranslateErrorCode code, std::string text = {}) {
  constexpr const char* kDescriptions[] = {"Error translate.", "Time out.", "Error net link.", "Content is too long."};
  if (text.empty()) text = kDescriptions[code];
  return {shared::MakeNetError(code, kTranslateErrorDomain, std::move(text)), {}};
}

std::string MakeCall(const TranslateTexts& texts) {
  std::string call =
      "<?xml version=\"1.0\" encoding=\"UTF-8\"?><methodCall><methodName>WebpageTranslatorXmlrpc.translate"
      "</methodName><params>";
  for (const auto& text : texts) {
    if (text) call.append("<param><value>").append(webdav::EscapeXml(*text)).append("</value></param>");
  }
  return call += "</params></methodCall>";
}

std::string ReadFaultText(const Element& answer) {
  const Element* const fault = shared::xml::FindElement(answer, "fault/value/struct");
  if (!fault) return {};
  for (const Element& member : fault->children) {
    if (GetElementText(FindElement(member, "name")) != "faultString") continue;
    return GetElementText(FindElement(member, "value"));
  }
  return {};
}

}  // namespace

bool HasTranslationService() {
  return !GetTranslationUrl().empty();
}

void VeskelTranslate::Start(const TranslateTexts& texts, Callback callback) {
  Cancel();
  callback_ = std::move(callback);
  single_ = texts.size() == 1;
  size_t size = 0;
  for (const auto& text : texts) size += text ? text->size() : 0;
  const std::string url = GetTranslationUrl();
  if (size > kLongestTexts || url.empty()) {
    return timer_.Start(0, [this, size] { Finish(Fail(size > kLongestTexts ? kTextTooLong : kNoTranslateLink)); });
  }
  timer_.Start(kTimeoutMs, [this] {
    LOG(ERROR) << "OnTimeOut : Translate failed, time is out.";
    Finish(Fail(kTranslateTimedOut));
  });
  request_ = std::make_unique<http::URLRequest>(url, http::Method::kPost);
  request_->SetFetcherSetupCallback([call = MakeCall(texts)](http::Fetcher* fetcher) {
    fetcher->AddHeader("Accept: text/html");
    fetcher->AddHeader("Connection: close");
    fetcher->SetStayEncrypted(true);
    fetcher->SetBodyLimit(kLargestAnswer);
    fetcher->SetBody("text/xml", call);
  });
  request_->SetCompletionCallback([this](http::Fetcher* fetcher) { DidRequestURL(*fetcher); });
  request_->Start();
}

void VeskelTranslate::DidRequestURL(const http::Fetcher& fetcher) {
  if (fetcher.code() != 200) {
    LOG(ERROR) << "DidRequestURL : Translate failed, HTTP error code=" << fetcher.code();
    Finish(Fail(kNoTranslateLink));
  } else if (fetcher.body().empty()) {
    LOG(ERROR) << "ParseResponse : Translate failed, response is empty.";
    Finish(Fail(kNotTranslated));
  } else {
    Finish(ReadTranslateResponse(fetcher.body(), single_));
  }
}

void VeskelTranslate::Cancel() {
  timer_.Stop();
  request_.reset();
  callback_ = nullptr;
}

// The callback may destroy the object.
void VeskelTranslate::Finish(TranslateResult result) {
  const Callback callback = std::exchange(callback_, nullptr);
  Cancel();
  if (callback) callback(result.error, result.texts);
}

TranslateResult ReadTranslateResponse(std::string_view answer, bool single) {
  const std::optional<Element> root = shared::xml::ParseDocument(answer);
  const auto share = [](const Element& value) { return std::make_shared<const std::string>(value.text); };
  if (const Element* const value = root ? FindElement(*root, "params/param/value") : nullptr) {
    if (single && value->children.empty()) return {nullptr, {share(*value)}};
    const Element* const list = FindElement(*value, "array/data");
    if (!single && list && list->children.size() >= 2 && list->children[0].name == "value") {
      return {nullptr, {share(list->children[0]), share(list->children[1])}};
    }
  }
  const std::string fault = root ? ReadFaultText(*root) : "";
  LOG(ERROR) << "GetResult : error info=" << fault;
  return Fail(kNotTranslated, fault);
}

}  // namespace protocol
