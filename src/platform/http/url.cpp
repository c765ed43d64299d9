/*
 * Turns text into a Url in canonical form and reads its pieces back. Parse cuts the text into
 * scheme, authority, path, query and fragment, normalises them and appends them to text_, noting
 * the offsets at which they begin and end; the getters that return text cut it out by these
 * offsets. Resolve puts a reference behind the fitting prefix of text_ and leaves the rest to
 * Parse, so both obey the same rules. ToHost and ToPort signal bad input with "" and 0, which
 * Parse turns into nullopt.
 */
#include "platform/http/url.h"

#include <arpa/inet.h>
#include <unicode/uidna.h>

#include <algorithm>
#include <charconv>

namespace platform::http {
namespace {

// What each piece escapes besides blanks, control characters and everything beyond ASCII.
constexpr std::string_view kUserEscapes = "\"#/:;<=>?@[\\]^`{|}'%";
// Unlike the user's list, the three below leave out '%': these pieces are escaped without being
// decoded first, so "%20" must stay "%20" and not become "%2520".
constexpr std::string_view kPathEscapes = "\"#<>?\\^`{|}";
constexpr std::string_view kQueryEscapes = "\"#<>";
constexpr std::string_view kFragmentEscapes = "\"<>`";

bool IsLetter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}
bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}
int HexValue(char c) {
  if (IsDigit(c)) return c - '0';
  return (c >= 'a' && c <= 'f') ? c - 'a' + 10 : (c >= 'A' && c <= 'F') ? c - 'A' + 10 : -1;
}

// Works byte by byte, so a character beyond ASCII gives one escape for each of its UTF-8 bytes:
// "ä" becomes "%C3%A4".
void Escape(std::string_view text, std::string_view escapes, std::string* out) {
  constexpr char kHex[] = "0123456789ABCDEF";
  for (char c : text) {
    const auto byte = static_cast<unsigned char>(c);
    if (byte > 0x20 && byte < 0x7F && escapes.find(c) == std::string_view::npos) {
      *out += c;
    } else {
      *out += {'%', kHex[byte >> 4], kHex[byte & 15]};
    }
  }
}

// Malformed or cut-off escapes stay as they are, such as "%zz" and "%4". There is one pass only:
// "%2541" gives "%41", not "A".
std::string Unescape(std::string_view text) {
  std::string out;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '%' && i + 2 < text.size() && HexValue(text[i + 1]) >= 0 && HexValue(text[i + 2]) >= 0) {
      out += static_cast<char>(HexValue(text[i + 1]) * 16 + HexValue(text[i + 2]));
      i += 2;
    } else {
      out += text[i];
    }
  }
  return out;
}

// Links in mails are broken over lines: line ends and tabs inside an address do not count.
std::string Tidy(std::string_view text) {
  while (!text.empty() && static_cast<unsigned char>(text.front()) <= ' ') text.remove_prefix(1);
  while (!text.empty() && static_cast<unsigned char>(text.back()) <= ' ') text.remove_suffix(1);
  std::string tidy(text);
  std::erase_if(tidy, [](char c) { return c == '\t' || c == '\n' || c == '\r'; });
  return tidy;
}

// With the colon; 0: `text` does not begin with a scheme.
size_t SchemeLength(std::string_view text) {
  if (text.empty() || !IsLetter(text[0])) return 0;
  size_t end = 1;
  while (end < text.size() &&
         (IsLetter(text[end]) || IsDigit(text[end]) || text[end] == '+' || text[end] == '-' || text[end] == '.')) {
    ++end;
  }
  return end < text.size() && text[end] == ':' ? end + 1 : 0;
}

int DefaultPort(std::string_view scheme) {
  return scheme == "http" ? 80 : scheme == "https" ? 443 : 0;
}

// Web browsers take "\" for "/" in addresses of the web, so those who mean to deceive write it.
void TurnBackslashes(std::string* address) {
  // Stops at the query or fragment, where a backslash is plain data; find_first_of gives npos if
  // there is neither, and then the whole address is turned.
  const size_t end = std::min(address->size(), address->find_first_of("?#"));
  std::replace(address->begin(), address->begin() + end, '\\', '/');
}

std::string ToLowerAscii(std::string text) {
  for (char& c : text) {
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
  }
  return text;
}

std::string ToAscii(const std::string& name) {
  UErrorCode error = U_ZERO_ERROR;
  // Opened once, on first use, and kept. A name whose ASCII form does not fit into the 256 bytes
  // fails like any other bad name; ToHost refuses the "" that comes back.
  static const UIDNA* const converter =
      uidna_openUTS46(UIDNA_CHECK_BIDI | UIDNA_CHECK_CONTEXTJ | UIDNA_NONTRANSITIONAL_TO_ASCII, &error);
  if (!converter) return {};
  UIDNAInfo info = UIDNA_INFO_INITIALIZER;
  char ascii[256];
  const int size = uidna_nameToASCII_UTF8(converter, name.data(), static_cast<int>(name.size()), ascii, sizeof(ascii),
                                          &info, &error);
  return U_FAILURE(error) || info.errors ? "" : std::string(ascii, size);
}

// As addresses write them: "10", "0xa".
bool IsNumber(std::string_view text) {
  const bool hex = text.starts_with("0x");
  return !text.empty() && text.find_first_not_of(hex ? "0123456789abcdef" : "0123456789", hex ? 2 : 0) == text.npos;
}

// Canonical, IPv6 in brackets; "" when it is no host.
std::string ToHost(std::string_view text) {
  // Going through the binary form makes all spellings one: "[0:0:0:0:0:0:0:1]" becomes "[::1]".
  if (text.starts_with('[')) {
    in6_addr address;
    char canonical[INET6_ADDRSTRLEN];
    if (!text.ends_with(']')) return {};
    if (inet_pton(AF_INET6, std::string(text.substr(1, text.size() - 2)).c_str(), &address) != 1) return {};
    return "[" + std::string(inet_ntop(AF_INET6, &address, canonical, sizeof(canonical))) + "]";
  }
  // Decoding has to come before the checks: "%61.com" is the host "a.com", and "a%2Fb" shows its
  // '/' and is refused.
  std::string host = Unescape(text);
  const bool ascii = std::all_of(host.begin(), host.end(), [](char c) { return static_cast<signed char>(c) >= 0; });
  host = ascii ? ToLowerAscii(std::move(host)) : ToAscii(host);
  // As nothing else passes, the host can go into text_ unescaped: it cannot bring in a '/', '@' or
  // ':' that would shift the other pieces.
  const bool valid = std::all_of(host.begin(), host.end(), [](char c) {
    return IsLetter(c) || IsDigit(c) || c == '-' || c == '.' || c == '_' || c == '~';
  });
  if (!valid || host.size() > 253 || host.find_first_not_of('.') == std::string::npos) return {};
  // The final dot is set aside for this test: "example.com." keeps it, while "10.0.0.1." comes out
  // without it. In a name without a dot rfind gives npos, and npos + 1 is 0, which takes the whole
  // name.
  const std::string_view name = std::string_view(host).substr(0, host.size() - host.ends_with('.'));
  if (!IsNumber(name.substr(name.rfind('.') + 1))) return host;
  // "127.1", "0x7f000001" and their like are addresses, and what ends in a number cannot be a name.
  in_addr address;
  char canonical[INET_ADDRSTRLEN];
  return inet_aton(std::string(name).c_str(), &address) ? inet_ntop(AF_INET, &address, canonical, sizeof(canonical))
                                                        : "";
}

// -1: none; 0: no port at all.
int ToPort(std::string_view text) {
  if (text.empty()) return -1;
  int port = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), port);
  // The number must fill the whole text, so "80x" is refused, as are "0" and "65536".
  return error == std::errc() && end == text.data() + text.size() && port > 0 && port < 65536 ? port : 0;
}

// Escaped, without "." and "..", which may themselves be written escaped.
std::string ToPath(std::string_view text) {
  std::string path;
  if (!text.empty()) text.remove_prefix(1);
  // With "/a/b/../c" the path grows to "/a" and "/a/b", shrinks to "/a" and ends as "/a/c". An
  // empty text still yields one empty piece and so gives "/".
  for (bool last = false; !last;) {
    const size_t end = std::min(text.size(), text.find('/'));
    const std::string_view piece = text.substr(0, end);
    // The longest spelling of ".." is "%2e%2e" with 6 characters, so longer pieces need no
    // decoding.
    const std::string meaning = piece.size() <= 6 ? Unescape(piece) : "";
    last = end == text.size();
    text.remove_prefix(last ? end : end + 1);
    // Nothing lies above the root: on an empty path rfind gives npos, and the size stays 0.
    if (meaning == "..") path.resize(std::min(path.size(), path.rfind('/')));
    if (meaning != "." && meaning != "..") {
      path += '/';
      Escape(piece, kPathEscapes, &path);
    } else if (last) {
      // A dot piece at the end stands for a directory, so the slash stays: "/a/." gives "/a/" and
      // "/a/.." gives "/".
      path += '/';
    }
  }
  return path;
}

}  // namespace

std::optional<Url> Url::Parse(std::string_view text) {
  std::string tidy = Tidy(text);
  const size_t scheme_length = SchemeLength(tidy);
  if (scheme_length == 0) return std::nullopt;
  const std::string scheme = ToLowerAscii(tidy.substr(0, scheme_length - 1));
  const int default_port = DefaultPort(scheme);
  if (default_port) TurnBackslashes(&tidy);
  std::string_view rest = std::string_view(tidy).substr(scheme_length);
  const size_t slashes = std::min(rest.size(), rest.find_first_not_of('/'));
  if (slashes != 2 && !default_port) return std::nullopt;  // "mailto:", "file:///"
  rest.remove_prefix(slashes);

  std::string_view authority = rest.substr(0, rest.find_first_of("/?#"));
  rest.remove_prefix(authority.size());
  std::string_view user;
  if (const size_t at = authority.rfind('@'); at != std::string_view::npos) {
    user = authority.substr(0, at);
    authority.remove_prefix(at + 1);
  }
  std::string_view port_text;
  // If the authority ends in ']', its last colon belongs to an IPv6 address and not to a port.
  if (const size_t colon = authority.rfind(':'); colon != std::string_view::npos && !authority.ends_with(']')) {
    port_text = authority.substr(colon + 1);
    authority = authority.substr(0, colon);
  }
  const std::string host = ToHost(authority);
  const int port = ToPort(port_text);
  if (host.empty() || port == 0) return std::nullopt;
  // The fragment must be cut off before the query, since a '?' behind the '#' belongs to the
  // fragment.
  std::string_view fragment = rest.substr(std::min(rest.size(), rest.find('#')));
  rest.remove_suffix(fragment.size());
  std::string_view query = rest.substr(std::min(rest.size(), rest.find('?')));
  rest.remove_suffix(query.size());

  Url url;
  url.text_ = scheme + "://";
  url.scheme_end_ = scheme.size();
  if (!user.empty()) {
    const size_t colon = std::min(user.size(), user.find(':'));
    // Decoded and escaped anew, so "%61" and "a" give the same text. A ':' inside name or password
    // becomes "%3A", which leaves the first plain colon as the divider that user() and password()
    // look for.
    Escape(Unescape(user.substr(0, colon)), kUserEscapes, &url.text_);
    if (colon + 1 < user.size()) {
      url.text_ += ':';
      Escape(Unescape(user.substr(colon + 1)), kUserEscapes, &url.text_);
    }
    url.text_ += '@';
  }
  url.host_ = url.text_.size();
  url.text_ += host;
  url.host_end_ = url.text_.size();
  if (port > 0 && port != default_port) {
    url.port_ = port;
    url.text_ += ":" + std::to_string(port);
  }
  url.path_ = url.text_.size();
  url.text_ += ToPath(rest);
  url.path_end_ = url.text_.size();
  if (!query.empty()) Escape(query.substr(1), kQueryEscapes, &(url.text_ += '?'));
  url.query_end_ = url.text_.size();
  if (!fragment.empty()) Escape(fragment.substr(1), kFragmentEscapes, &(url.text_ += '#'));
  return url;
}

std::optional<Url> Url::Resolve(std::string_view reference) const {
  std::string tidy = Tidy(reference);
  if (SchemeLength(tidy) > 0) return Parse(tidy);
  if (DefaultPort(scheme())) TurnBackslashes(&tidy);
  if (tidy.starts_with("//")) return Parse(scheme() + ":" + tidy);
  size_t kept = path_;
  if (tidy.empty() || tidy[0] == '#') {
    kept = query_end_;
  } else if (tidy[0] == '?') {
    kept = path_end_;
  } else if (tidy[0] != '/') {
    // The search starts at the last character of the path, so a '/' in the query is not found; the
    // path begins with '/', so there is a hit.
    kept = text_.rfind('/', path_end_ - 1) + 1;
  }
  return Parse(text_.substr(0, kept) + tidy);
}

std::string Url::scheme() const {
  return text_.substr(0, scheme_end_);
}

std::string Url::host() const {
  const bool brackets = text_[host_] == '[';
  return text_.substr(host_ + brackets, host_end_ - host_ - 2 * brackets);
}

int Url::port() const {
  return has_port() ? port_ : DefaultPort(scheme());
}

std::string Url::path() const {
  return text_.substr(path_, path_end_ - path_);
}

std::string Url::query() const {
  return query_end_ == path_end_ ? "" : text_.substr(path_end_ + 1, query_end_ - path_end_ - 1);
}

std::string Url::user() const {
  const std::string_view both = std::string_view(text_).substr(scheme_end_ + 3, host_ - scheme_end_ - 3);
  return Unescape(both.substr(0, both.find_first_of(":@")));
}

std::string Url::password() const {
  // This is "user:password@", or empty if there is no user. For "u:pw@" the size is 5 and the
  // colon at 1; 5 - 1 - 2 = 2 characters remain, without the colon and the '@'.
  const std::string_view both = std::string_view(text_).substr(scheme_end_ + 3, host_ - scheme_end_ - 3);
  const size_t colon = both.find(':');
  return colon == std::string_view::npos ? "" : Unescape(both.substr(colon + 1, both.size() - colon - 2));
}

}  // namespace platform::http
