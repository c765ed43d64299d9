/*
 * Writes the news of an update into a rich edit as a list of points with links that can be
 * clicked. ShowNews takes the text line by line, StripPoint removes a mark the line brought along,
 * and AppendWithLinks adds the rest in pieces of plain text and links.
 */
#include "ui/update/news_text.h"

#include "shared/win.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"

namespace ui {
namespace {

constexpr std::string_view kPoint = "•  ";

// The maker may have set points of his own.
std::string_view StripPoint(std::string_view line) {
  line = Trim(line);
  for (const std::string_view point : {"- ", "* ", "•", "·"}) {
    // The blank belongs to the first two marks, so "- Faster" becomes "Faster" but "-5 MB" stays
    // whole.
    if (line.starts_with(point)) return Trim(line.substr(point.size()));
  }
  return line;
}

void AppendWithLinks(RichEdit* edit, std::string_view line) {
  while (!line.empty()) {
    // With no address left, both searches give npos, and the size of the line is the least.
    const size_t start = std::min({line.find("https://"), line.find("http://"), line.size()});
    if (start > 0) edit->AppendText(line.substr(0, start), false);
    line.remove_prefix(start);
    // An address ends where other characters begin.
    const auto is_over = [](char c) { return c <= ' ' || c >= 127 || c < 0 || c == '"' || c == '<' || c == '>'; };
    // An address found has at least its scheme, so each round shortens the line and the loop ends.
    const size_t size = std::ranges::find_if(line, is_over) - line.begin();
    if (size > 0) edit->AppendLinkText(line.substr(0, size), "sk_theme_text", line.substr(0, size));
    line.remove_prefix(size);
  }
}

}  // namespace

void ShowNews(RichEdit* edit, std::string_view news) {
  edit->SetText("");
  const std::vector<std::string> lines = SplitString(news, "\r\n");
  for (const std::string& text : lines) {
    const std::string_view line = StripPoint(text);
    if (line.empty()) continue;
    // The break goes before each point but the first, so skipped lines leave no gap and none
    // trails at the end.
    if (edit->GetTextLength() > 0) edit->AppendText("\n", false);
    const int start = edit->GetTextLength();
    edit->AppendText(kPoint, false);
    edit->GetTextServices()->SetRangeColor(start, start + 1, GetColorByName("sk_theme_text"));
    AppendWithLinks(edit, line);
  }
  if (edit->GetTextLength() == 0) edit->SetText(GetStringById("STRID_UPDATE_NO_NEWS"));
  edit->SetSel(0, 0);  // from the top
  edit->SetCaretHiddenWhenReadOnly();
  edit->AttachEvent(kEventLinkClick, [edit](const EventArgs& args) {
    std::string link;
    if (edit->GetLinkAtPoint(args.mouse_point, &link)) shared::win::SafeOpenUrlOnWokerPool(link);
    return true;
  });
}

}  // namespace ui
