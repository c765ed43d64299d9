#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace qx {

// Keeps a page's text for as long as a view shows it; the scheme handler serves it under url(). UI thread.
class PageText {
 public:
  PageText(const std::string& url, std::string html);
  ~PageText();
  PageText(const PageText&) = delete;

  const std::string& url() const { return url_; }    // the given one with "view=<number>" in its query
  const std::string& page() const { return page_; }  // that number, new for every text

 private:
  std::string page_, url_;
};

// The text that is kept for such an address; null: none is.
std::shared_ptr<const std::string> FindPageText(std::string_view url);

}  // namespace qx
