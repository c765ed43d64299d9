#include "shared/link_host.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <vector>

#include "platform/base/ascii.h"
#include "platform/http/url.h"
#include "shared/net_util.h"
#include "shared/typed_address.h"
#include "shared/url_text.h"
#include "shared/utf8.h"

namespace shared {
namespace {

constexpr std::string_view kWww = "www.";

// The first word, from its first letter on: an address may stand in brackets or quotes. is_alone: no other follows.
std::string GetFirstWord(std::string_view text, bool* is_alone) {
  std::string word;
  bool has_ended = false;
  *is_alone = true;
  for (size_t position = 0; position < text.size();) {
    const char32_t character = NextCharacter(text, &position);
    const auto code = static_cast<UChar32>(character);
    has_ended |= !word.empty() && u_isUWhiteSpace(code);
    if (has_ended) {
      *is_alone &= !u_isalnum(code);
    } else if (!word.empty() || u_isalnum(code)) {
      AppendCharacter(character, &word);
    }
  }
  return MakePlain(word);
}

bool HasScheme(std::string_view text) {
  return std::ranges::any_of(std::initializer_list<std::string_view>{"https:", "http:", "ftp:"}, [&](auto scheme) {
    return platform::EqualsIgnoringCase(text.substr(0, scheme.size()), scheme);
  });
}

// Without scheme and "www." much looks like an address that is none: names of files, of functions, "ASP.NET".
bool HasUsualEnding(std::string_view host) {
  static constexpr std::string_view kEndings[] = {"com", "net", "org", "edu", "gov", "cn", "hk", "tw", "jp",
                                                  "kr",  "sg",  "uk",  "de",  "fr",  "eu", "ru", "au", "example"};
  const size_t dot = host.rfind('.');
  return dot != host.npos && dot > 0 && std::ranges::find(kEndings, host.substr(dot + 1)) != std::end(kEndings);
}

std::string GetHost(std::string_view url) {
  const auto parsed = platform::http::Url::Parse(url);
  std::string host = parsed ? parsed->host() : "";
  if (host.starts_with(kWww)) host.erase(0, kWww.size());
  if (host.ends_with('.')) host.pop_back();
  return host;
}

// Browsers open hosts that are none by the rules, too. What follows the last mark in one says whose it is; without a
// dot it is nobody's.
std::string TidyLink(std::string_view url) {
  if (platform::http::Url::Parse(url)) return std::string(url);
  const size_t begin = url.find_first_not_of("/\\", url.find(':') + 1);
  const std::string place = PercentDecode(url.substr(0, url.find_first_of("/\\?#", begin)));
  const std::string owner = place.substr(place.find_last_of(" !\"$%&'()*+,;<=>@[]^`{|}/\\") + 1);
  return owner.contains('.') ? "http://" + owner : "";
}

// By each way to read it: other scripts write on behind an address without a blank, and may also stand in its host.
std::vector<std::string> GetNamedHosts(std::string_view text) {
  bool is_alone = false;
  std::string word = GetFirstWord(text, &is_alone);
  const bool has_scheme = HasScheme(word);
  const bool begins_so = has_scheme || platform::EqualsIgnoringCase(std::string_view(word).substr(0, 4), kWww);
  if (!has_scheme) word.insert(0, "http://");
  const size_t begin = std::min(word.find_first_not_of("/\\", word.find(':') + 1), word.size());
  const size_t end = std::min(word.find_first_of("/\\?#\"'<>(){},;!*|", begin), word.size());
  const size_t ascii_end =
      std::find_if(word.begin() + begin, word.begin() + end, [](char c) { return (c & 0x80) != 0; }) - word.begin();
  const std::string_view place = std::string_view(word).substr(begin, end - begin);
  if (!begins_so && (!is_alone || place.contains('@') || !HasUsualEnding(place))) return {};
  // With an odd port, or a mark that no host has, it is no address by the rules, but the reader still sees whose it is.
  const size_t mark = std::min(word.find_first_of("$%&+:=@[]^`", begin), end);
  std::vector<std::string> hosts;
  for (const size_t host_end : {end, ascii_end, mark}) {
    if (host_end == mark && !hosts.empty()) break;
    const std::string host = GetHost(std::string_view(word).substr(0, host_end));
    if (host.contains('.')) hosts.push_back(host);
  }
  return hosts;
}

}  // namespace

std::string FindHiddenHost(std::string_view link_text, std::string_view url) {
  constexpr size_t kLongest = 4096;
  if (!HasScheme(url)) return {};
  const std::string text(link_text.substr(0, kLongest));
  std::vector<std::string> named = GetNamedHosts(text);
  // It can be written from its end and shown the other way round.
  if (named.empty()) named = GetNamedHosts(std::string(text.rbegin(), text.rend()));
  const std::string link = TidyLink(url), host = GetHost(link);
  const auto is_same = [&](const std::string& name) { return IsHostOf(host, name) || IsHostOf(name, host); };
  if (named.empty() || host.empty() || std::ranges::any_of(named, is_same)) return {};
  return IdnToUnicode(platform::http::Url::Parse(link)->host());
}

}  // namespace shared
