#include "shared/text_to_html.h"

#include <utility>

#include "platform/base/ascii.h"
#include "shared/html_entities.h"

namespace shared {
namespace {

// The length of the address that begins here; 0 for none.
size_t GetLinkSize(std::string_view text) {
  constexpr std::string_view kBeginnings[] = {"http://", "https://", "www."};
  const auto begins = [text](std::string_view beginning) {
    return platform::EqualsIgnoringCase(text.substr(0, beginning.size()), beginning);
  };
  const auto* beginning = std::ranges::find_if(kBeginnings, begins);
  if (beginning == std::end(kBeginnings)) return 0;

  // Other scripts write on without a blank, so an address ends where ASCII ends.
  size_t end = beginning->size();
  while (end < text.size() && text[end] > ' ' && text[end] != 0x7F && text[end] != '<' && text[end] != '>' &&
         text[end] != '"') {
    ++end;
  }
  const std::string_view link = text.substr(0, end);
  const bool has_bracket = link.find('(') != link.npos;
  while (end > beginning->size() && std::string_view(".,;:!?'*)]}").contains(link[end - 1])) {
    if (link[end - 1] == ')' && has_bracket) break;
    --end;
  }
  return end > beginning->size() ? end : 0;
}

bool IsWordCharacter(char c) {
  return (c >= '0' && c <= '9') || (platform::ToLowerAscii(c) >= 'a' && platform::ToLowerAscii(c) <= 'z');
}

// Whether the line that ends here is empty.
bool EndsEmptyLine(std::string_view text, size_t end) {
  if (end > 0 && text[end - 1] == '\r') --end;
  return end == 0 || text[end - 1] == '\n';
}

}  // namespace

// Browsers look through all the rest of a block after each word that they find, so a long text has many. A block cannot
// end in an empty line: that would not be seen.
std::string ConvertTextToHtml(std::string_view text) {
  constexpr int kBlockLines = 100;
  int lines = 0;
  bool in_block = false;
  std::string html;
  html.reserve(text.size() + text.size() / 8);
  size_t plain = 0;  // what stands from here on has yet to be written
  const auto write_plain = [&](size_t end) {
    html += EscapeForHtml(text.substr(plain, end - plain));
    plain = end;
  };
  for (size_t i = 0; i < text.size();) {
    const bool line_begins = i == 0 || text[i - 1] == '\n';
    if (text[i] == '\n' || text[i] == '\r' || text[i] == '\t') {
      write_plain(i);
      if (text[i] == '\n' && ++lines > kBlockLines && !EndsEmptyLine(text, i)) {
        html += std::exchange(in_block, true) ? "</div>\n<div>" : "\n<div>";
        lines = 0;
      } else {
        html += text[i] == '\n' ? "<br>\n" : text[i] == '\t' ? "&nbsp;&nbsp;&nbsp; " : "";
      }
      plain = ++i;
    } else if (text[i] == ' ' && (line_begins || text[i - 1] == ' ')) {
      write_plain(i);
      html += "&nbsp;";
      plain = ++i;
    } else if (const size_t size = i > 0 && IsWordCharacter(text[i - 1]) ? 0 : GetLinkSize(text.substr(i))) {
      write_plain(i);
      const std::string link = EscapeForHtml(text.substr(i, size));
      const bool has_scheme = platform::ToLowerAscii(text[i]) == 'h';
      html += "<a href=\"" + std::string(has_scheme ? "" : "http://") + link + "\">" + link + "</a>";
      plain = i += size;
    } else {
      ++i;
    }
  }
  write_plain(text.size());
  if (in_block) html += "</div>";
  return html;
}

}  // namespace shared
