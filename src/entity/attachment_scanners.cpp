/*
 * Finds in the HTML of a mail the addresses that name its parts, and the blocks that list huge
 * attachments. ReadAddresses goes over the tags as text, ReadBlocks over a parsed tree; both hand
 * what they find to hooks such as OnAddress and OnStyle, where the derived scanners mark
 * attachments as shown or rewrite addresses. Replacements gather in edits_ with their positions in
 * the HTML being read, and Edit applies them together afterwards, so the text does not shift under
 * the reader.
 */
#include "entity/attachment_scanners.h"

#include <gumbo.h>

#include <algorithm>

#include "entity/huge_attachment_blocks.h"
#include "entity/part_kinds.h"
#include "platform/base/ascii.h"
#include "platform/base/ids.h"
#include "shared/html_entities.h"
#include "shared/scheme_url.h"
#include "shared/text.h"
#include "shared/url_text.h"

namespace shared {
namespace {

using Attachments = std::vector<entity::MailAttachmentPtr>;

// Ids of the blocks: of the maker's webmail, of another one, and of its editor.
constexpr std::string_view kContentId = "cid:", kOwnScheme = "quorvane:";
constexpr std::string_view kMakerBlock = "divBrellinBigAttach", kQQMailBlock = "QQMailBigAttach",
                           kEditorBlock = "divEditorAttachLink";

constexpr std::string_view kEndOfAddress = "\"') \t\r\n";  // in a style

// "" for any other address.
std::string_view ContentIdOf(std::string_view address) {
  address = TrimAscii(address);
  return platform::EqualsIgnoringCase(address.substr(0, 4), kContentId) ? address.substr(4) : std::string_view();
}

// lower has to be in lower case already, as only the bytes of text are converted.
size_t FindIgnoringCase(std::string_view text, std::string_view lower, size_t from = 0) {
  const auto found = std::search(text.begin() + from, text.end(), lower.begin(), lower.end(),
                                 [](char a, char b) { return platform::ToLowerAscii(a) == b; });
  return found == text.end() ? text.npos : found - text.begin();
}

size_t FindContentId(std::string_view css, size_t from = 0) {
  return FindIgnoringCase(css, kContentId, from);
}

bool MayNamePart(std::string_view css) {
  return FindContentId(css) != css.npos || css.contains(kOwnScheme);
}

// Where a part has no id of its own, it bears the address by which pages name it.
bool IsLocation(std::string_view id) {
  return id.contains('/') || (!id.empty() && !id.contains('@'));
}

// Parts with a negative LocalId are keyed under account 0, just as NamePicture keys virtual parts.
// If the two differed, known_ would not be hit, and the picture would get a new id.
InlineImageCidScanner::Key KeyOf(const entity::MailAttachment& attachment) {
  return {attachment.LocalId < 0 ? 0 : attachment.account_id, attachment.LocalId};
}

}  // namespace

std::string MakePlainContentId(std::string_view id) {
  std::string plain = PercentDecode(id);
  std::erase(plain, ' ');
  return plain;
}

void HtmlAttachmentScanner::Scan(std::string_view html) {
  ReadAddresses(html);
  ReadBlocks(html);
}

void HtmlAttachmentScanner::ReadAddresses(std::string_view html) {
  HtmlTokenReader reader(html);
  HtmlAttribute address;
  for (HtmlToken tag; reader.Next(&tag);) {
    if (tag.kind != HtmlToken::kStartTag) continue;
    if (platform::EqualsIgnoringCase(tag.name, "style")) {
      const std::string_view css = reader.SkipText(tag.name);
      if (std::string changed = MayNamePart(css) ? OnStyle(css) : ""; !changed.empty()) {
        // css is a view into html, so the difference of the pointers is its position there.
        edits_.push_back({static_cast<size_t>(css.data() - html.data()), css.size(), std::move(changed)});
      }
    }
    if (tag.attributes == 0) continue;
    if (reader.FindAttribute(tag, "style", &address) && MayNamePart(address.written)) {
      const std::string changed = OnStyle(address.Value());
      if (!changed.empty()) {
        // The replacement brings its own quotes, since it takes the place of the value as written,
        // however that was quoted.
        edits_.push_back({address.position, address.written.size(), '"' + EscapeForHtml(changed) + '"'});
      }
    }
    const GumboTag kind = gumbo_tagn_enum(tag.name.data(), static_cast<unsigned>(tag.name.size()));
    const bool picture = kind == GUMBO_TAG_IMG;
    const bool background =
        kind == GUMBO_TAG_BODY || kind == GUMBO_TAG_TABLE || kind == GUMBO_TAG_TD || kind == GUMBO_TAG_TH;
    if ((picture || background) && reader.FindAttribute(tag, picture ? "src" : "background", &address) &&
        !address.written.empty()) {
      OnAddress(address);
    }
  }
}

void HtmlAttachmentScanner::ReadBlocks(std::string_view html) {
  // No entry is without one of these. A text that was cleaned for a page has no "xmp".
  const auto has = [html](std::string_view part) { return FindIgnoringCase(html, part) != html.npos; };
  // A search of the text is far cheaper than building a tree. BigAttach is common to the ids of
  // two of the blocks; a hit only makes parsing worthwhile, and the tree then decides.
  const bool has_entries =
      (html.contains("BigAttach") && has("expiretime")) || (html.contains(kEditorBlock) && has("<xmp"));
  if (!has_entries) return;
  const GumboParser parser(html);
  for (HtmlWalk walk(parser.GetRoot()); walk.Next();) {
    const GumboNode* node = walk.node();
    if (!walk.entering() || node->type != GUMBO_NODE_ELEMENT || node->v.element.tag != GUMBO_TAG_DIV) continue;
    const GumboAttribute* attribute = gumbo_get_attribute(&node->v.element.attributes, "id");
    const std::string_view id = attribute ? attribute->value : "";
    if (id != kMakerBlock && id != kQQMailBlock && id != kEditorBlock) continue;
    ReadBlock(node, id);
    // ReadBlock has walked all of the other two blocks, but only the direct children of an editor
    // block, so a block further down in that one is still to be found.
    if (id != kEditorBlock) walk.SkipChildren();
  }
}

void HtmlAttachmentScanner::ReadBlock(const GumboNode* div, std::string_view id) {
  bool found = false;
  for (HtmlWalk walk(div); walk.Next();) {
    const GumboNode* node = walk.node();
    if (!walk.entering() || node->type != GUMBO_NODE_ELEMENT) continue;
    const GumboElement& element = node->v.element;
    HugeAttachmentPtr attachment;
    if (id == kMakerBlock && element.tag == GUMBO_TAG_A) attachment = ReadMakerEntry(node);
    if (id == kQQMailBlock && element.tag == GUMBO_TAG_SPAN &&
        gumbo_get_attribute(&element.attributes, "downloadlink")) {
      attachment = ReadQQMailEntry(node);
      walk.SkipChildren();
    }
    // Without the test for div, the walk would skip the children of the editor block itself and
    // read none of its entries.
    if (id == kEditorBlock && node != div) {  // directly in it
      if (element.tag == GUMBO_TAG_XMP) attachment = ReadEditorEntry(node);
      walk.SkipChildren();
    }
    if (!attachment) continue;
    // Set for a repeated link, too: the list takes each link once, but a second block with the
    // same files is still reported below.
    found = true;
    if (huge_links_.insert(attachment->HudgeAttachUrl).second) huge_attachments_.push_back(std::move(attachment));
    walk.SkipChildren();
  }
  if (found && id != kEditorBlock) OnHugeAttachmentBlock(div);
}

void HtmlAttachmentScanner::Edit(std::string* html, Place place) {
  if (html->starts_with("\xEF\xBB\xBF")) html->erase(0, 3);  // the tree's positions begin behind it
  place == kBlocks ? ReadBlocks(*html) : ReadAddresses(*html);
  if (!edits_.empty()) *html = ApplyHtmlEdits(*html, std::move(edits_));
}

InlineAttachmentScanner::InlineAttachmentScanner(const Attachments& attachments)
    : attachments_(attachments), shown_(attachments.size()) {
  // ids_, shown_ and attachments_ share their indexes, so a part without an id keeps an empty
  // place here, which OnLink never matches.
  for (const entity::MailAttachmentPtr& attachment : attachments) {
    ids_.push_back(MakePlainContentId(attachment->ContentId));
  }
}

void InlineAttachmentScanner::OnAddress(const HtmlAttribute& address) {
  const std::string value = address.Value();
  const std::string_view id = ContentIdOf(value);
  if (!id.empty()) return OnLink(id);
  if (const std::string_view location = TrimAscii(value); IsLocation(location)) OnLink(location);
}

std::string InlineAttachmentScanner::OnStyle(std::string_view css) {
  // In url(cid:a@x) the prefix is at 4, the id runs from 8 to the parenthesis at 11, and the
  // search goes on there. The empty result leaves the style as it is.
  for (size_t at = 0; (at = FindContentId(css, at)) != css.npos;) {
    const size_t begin = at + kContentId.size();
    at = std::min(css.find_first_of(kEndOfAddress, begin), css.size());
    OnLink(css.substr(begin, at - begin));
  }
  return {};
}

void InlineAttachmentScanner::OnLink(std::string_view id) {
  const std::string wanted = MakePlainContentId(id);
  if (wanted.empty()) return;
  for (size_t i = 0; i < ids_.size(); ++i) {
    // Where two parts have the same id, the first link marks the first and the second link the
    // other; passing over shown ones makes that work.
    if (!shown_[i] && ids_[i] == wanted) {
      shown_[i] = true;
      return;
    }
  }
}

// Works both ways: a part that no link names goes back to the listed files. It belongs after Scan,
// since before that no part counts as shown. The result tells by index which types changed.
std::vector<bool> InlineAttachmentScanner::Finish() {
  std::vector<bool> changed(attachments_.size());
  for (size_t i = 0; i < attachments_.size(); ++i) {
    const int32_t type = shown_[i] ? entity::kInlineFile : entity::kListedFile;
    changed[i] = std::exchange(attachments_[i]->AttachmentType, type) != type;
  }
  return changed;
}

LocationLinker::LocationLinker(std::string* html, const Attachments& attachments) {
  for (const auto& attachment : attachments) {
    if (IsLocation(attachment->ContentId)) locations_.insert(attachment->ContentId);
  }
  // Edit calls OnAddress while this constructor still runs, so locations_ has to be complete by
  // now. Without locations the HTML stays untouched, byte order mark included.
  if (!locations_.empty()) Edit(html, kAddresses);
}

void LocationLinker::OnAddress(const HtmlAttribute& address) {
  const std::string value = address.Value();
  const auto location = locations_.find(TrimAscii(value));
  if (location == locations_.end()) return;
  edits_.push_back({address.position, address.written.size(), "\"cid:" + EscapeForHtml(*location) + '"'});
}

InlineImageCidScanner::InlineImageCidScanner(std::string* html, const Attachments& attachments) {
  for (const auto& attachment : attachments) {
    const std::string& id = attachment->ContentId;
    const bool is_address = id.contains('/');  // no other program would look for that
    if (attachment->AttachmentType == entity::kInlineFile && !id.empty() && !is_address) {
      known_[KeyOf(*attachment)] = id;
    }
  }
  Edit(html, kAddresses);
}

std::string InlineImageCidScanner::NamePicture(std::string_view address) {
  const std::optional<qx::SchemeUrl> url = qx::ParseSchemeUrl(TrimAscii(address));
  if (!url || (url->kind != qx::SchemeUrlKind::kMailPart && url->kind != qx::SchemeUrlKind::kVirtualPart)) return {};
  const Key key{url->kind == qx::SchemeUrlKind::kVirtualPart ? 0 : url->account_id, url->id};
  // Made on first sight and used again, so a picture that is shown twice keeps one id. Addresses
  // of other kinds have returned above and leave no entry.
  std::string& id = content_ids_[key];
  if (id.empty()) {
    const auto known = known_.find(key);
    id = known != known_.end() ? known->second : platform::NewGuid() + "@quorvane";
  }
  return id;
}

void InlineImageCidScanner::OnAddress(const HtmlAttribute& address) {
  const std::string id = NamePicture(address.Value());
  if (!id.empty()) edits_.push_back({address.position, address.written.size(), "\"cid:" + EscapeForHtml(id) + '"'});
}

std::string InlineImageCidScanner::OnStyle(std::string_view css) {
  std::string changed;
  size_t copied = 0;
  for (size_t at = css.find(kOwnScheme), end = 0; at != css.npos; at = css.find(kOwnScheme, end)) {
    end = std::min(css.find_first_of(kEndOfAddress, at), css.size());
    const std::string id = NamePicture(css.substr(at, end - at));
    if (id.empty()) continue;
    // A quote, parenthesis or blank could end the address in the style too early, and a % would be
    // read as the start of an escape, so such an id is encoded.
    const bool is_plain = id.find_first_of("\"'()<>\\% ") == id.npos;
    changed.append(css, copied, at - copied).append(kContentId) += is_plain ? id : PercentEncode(id);
    copied = end;
  }
  // copied is 0 only when nothing was replaced, and the empty result then means no change.
  return copied == 0 ? "" : changed.append(css, copied);
}

}  // namespace shared
