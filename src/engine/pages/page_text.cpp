/*
 * Numbers each page text, keeps it in a map under that number, and finds it again by the "view="
 * field of an address.
 */
#include "engine/pages/page_text.h"

#include <map>

namespace qx {
namespace {

constexpr std::string_view kName = "view=";

std::map<std::string, std::shared_ptr<const std::string>, std::less<>>& GetTexts() {
  static auto* texts = new std::map<std::string, std::shared_ptr<const std::string>, std::less<>>;
  return *texts;
}

std::string_view GetView(std::string_view url) {
  url = url.substr(0, url.find('#'));
  size_t begin = url.find('?');
  while (begin != std::string_view::npos) {
    // ++begin steps over the '?' or '&'; after the last pair end is npos, which ends the loop.
    const size_t end = url.find('&', ++begin);
    const std::string_view pair = url.substr(begin, end == std::string_view::npos ? end : end - begin);
    if (pair.starts_with(kName)) return pair.substr(kName.size());
    begin = end;
  }
  return {};
}

}  // namespace

PageText::PageText(const std::string& url, std::string html) {
  static int64_t last = 0;
  page_ = std::to_string(++last);
  const size_t place = std::min(url.find('#'), url.size());
  const char sign = url.find('?') < place ? '&' : '?';
  // The field goes before the fragment: "a?b#c" becomes "a?b&view=1#c".
  url_ = url.substr(0, place) + sign + std::string(kName) + page_ + url.substr(place);
  GetTexts()[page_] = std::make_shared<const std::string>(std::move(html));
}

PageText::~PageText() {
  GetTexts().erase(page_);
}

std::shared_ptr<const std::string> FindPageText(std::string_view url) {
  const auto text = GetTexts().find(GetView(url));
  // Sharing the text keeps it alive for a reader even if its PageText goes meanwhile.
  return text == GetTexts().end() ? nullptr : text->second;
}

}  // namespace qx
