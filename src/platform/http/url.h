#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace platform::http {

// A valid absolute address "scheme://host…" in its one canonical form: lower-case scheme and host, no default port,
// blanks and other bytes escaped, "." and ".." resolved, a path of at least "/", one "//" after http and https however
// many came. Addresses without a host ("mailto:…", "file:///…") are none.
class Url {
 public:
  static std::optional<Url> Parse(std::string_view text);
  std::optional<Url> Resolve(std::string_view reference) const;  // as a link on the page at this address

  const std::string& text() const { return text_; }
  std::string scheme() const;
  std::string host() const;  // IPv6 without brackets, IDN in ASCII
  int port() const;          // the scheme's own when none is named; 0 when it has none
  bool has_port() const { return port_ >= 0; }
  std::string path() const;      // as escaped
  std::string query() const;     // as escaped, without "?"
  std::string user() const;      // decoded
  std::string password() const;  // decoded

 private:
  Url() = default;

  std::string text_;  // scheme "://" [user [":" password] "@"] host [":" port] path ["?" query] ["#" fragment]
  size_t scheme_end_ = 0, host_ = 0, host_end_ = 0, path_ = 0, path_end_ = 0, query_end_ = 0;
  int port_ = -1;
};

}  // namespace platform::http
