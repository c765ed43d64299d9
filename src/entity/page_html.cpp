/*
 * Adds a class to the blocks of huge attachments or cuts them out, and escapes text for JSON.
 * HugeAttachmentMarker works entirely in its constructor, so a temporary is enough.
 */
#include "entity/page_html.h"

#include <gumbo.h>

#include "entity/attachment_scanners.h"
#include "shared/json.h"

namespace shared {
namespace {

class HugeAttachmentMarker final : public HtmlAttachmentScanner {
 public:
  HugeAttachmentMarker(std::string* html, bool remove) : remove_(remove) { Edit(html, kBlocks); }

 private:
  void OnHugeAttachmentBlock(const GumboNode* div) override {
    const GumboElement& element = div->v.element;
    // Gumbo's end_pos is where the end tag begins: a block at 10 whose 6-byte end tag begins at 17
    // ends at 23.
    const size_t begin = element.start_pos.offset, end = element.end_pos.offset + element.original_end_tag.length;
    HtmlEdit edit;
    if (!remove_) {
      if (MakeAddClassEdit(div, "QXHugeAttached", &edit)) edits_.push_back(std::move(edit));
    } else if (element.original_tag.length > 0 && end > begin) {
      edits_.push_back({begin, end - begin, ""});
    }
  }

  const bool remove_;
};

}  // namespace

void MarkHugeAttachmentBlocks(std::string* html) {
  HugeAttachmentMarker(html, false);
}

void RemoveHugeAttachmentBlock(std::string* html) {
  HugeAttachmentMarker(html, true);
}

std::string EscapeJsonString(std::string_view text) {
  const std::string quoted = JsonWrite(Json(text));
  // Drops the two quotes; empty text gives "".
  return quoted.substr(1, quoted.size() - 2);
}

}  // namespace shared
