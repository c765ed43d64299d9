#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/base/timer.h"
#include "protocol/http/url_request.h"
#include "shared/error.h"

namespace protocol {

bool HasTranslationService();

// Of an error whose domain is kTranslateErrorDomain.
enum TranslateErrorCode : uint32_t { kNotTranslated, kTranslateTimedOut, kNoTranslateLink, kTextTooLong };
inline constexpr char kTranslateErrorDomain[] = "VeskelTranslateErrorDomail";  // spelled so

using TranslateTexts = std::vector<std::shared_ptr<const std::string>>;
struct TranslateResult {
  shared::ErrorPtr error;  // null: it is translated
  TranslateTexts texts;
};

// Has the maker's service translate a few texts in UTF-8. One call at a time. Lives on the named thread that starts it;
// who drops it hears nothing more.
class VeskelTranslate {
 public:
  using Callback = std::function<void(const shared::ErrorPtr& error, const TranslateTexts& texts)>;

  // Answers later, never at once. Null texts are left out; of an answer the first two count.
  void Start(const TranslateTexts& texts, Callback callback);
  void Cancel();  // without an answer

 private:
  void DidRequestURL(const http::Fetcher& fetcher);
  void Finish(TranslateResult result);

  bool single_ = false;
  Callback callback_;
  std::unique_ptr<http::URLRequest> request_;
  platform::Timer timer_;
};

// An answer of the service. single: one text was sent.
TranslateResult ReadTranslateResponse(std::string_view answer, bool single);

}  // namespace protocol
