/*
 * Reads the start tags of a text once and notes an edit for each img whose address lies outside:
 * an empty picture goes into src, the address into data-held. Whatever else might load something
 * ends the walk with false. The edits are applied only after the last tag, so a refused text is
 * left unchanged.
 */
#include "engine/pages/held_pictures.h"

#include <algorithm>

#include "platform/base/ascii.h"
#include "shared/html_entities.h"
#include "shared/html_parser.h"
#include "shared/html_tokens.h"
#include "shared/text.h"

namespace qx {
namespace {

// Has no shape: a picture with a width alone would be as high as it is wide.
constexpr char kNothing[] = "data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' width='0' height='0'/%3E";

// A backslash may hide any word.
bool MayLoad(std::string_view css) {
  // Plain substrings, so this refuses too much rather than too little: "list-style-image: none"
  // counts as loading, as does "URL(" once lowered.
  const std::string lower = platform::ToLowerAscii(css);
  return lower.contains("url") || lower.contains("image") || lower.contains("src") || lower.contains('\\');
}

bool LoadsOtherThings(std::string_view tag) {
  static constexpr std::string_view kTags[] = {"svg",    "image", "use",    "video", "audio", "source", "picture",
                                               "object", "embed", "iframe", "frame", "link",  "track",  "input"};
  return std::ranges::any_of(kTags, [tag](std::string_view name) { return platform::EqualsIgnoringCase(name, tag); });
}

bool IsHere(std::string_view address) {
  return address.empty() || address.starts_with("cid:") || address.starts_with("data:") ||
         address.starts_with("quorvane:");
}

}  // namespace

bool HoldPictures(std::string* html) {
  std::vector<shared::HtmlEdit> edits;
  shared::HtmlTokenReader reader(*html);
  shared::HtmlAttribute attribute;
  for (shared::HtmlToken tag; reader.Next(&tag);) {
    if (tag.kind != shared::HtmlToken::kStartTag) continue;
    if (platform::EqualsIgnoringCase(tag.name, "style") && MayLoad(reader.SkipText(tag.name))) return false;
    if (LoadsOtherThings(tag.name)) return false;
    if (reader.FindAttribute(tag, "style", &attribute) && MayLoad(attribute.Value())) return false;
    // Their presence is enough, even with an empty value.
    for (const char* name : {"background", "srcset", "poster"}) {
      if (reader.FindAttribute(tag, name, &attribute)) return false;
    }
    if (!platform::EqualsIgnoringCase(tag.name, "img") || !reader.FindAttribute(tag, "src", &attribute)) continue;
    const std::string address = attribute.Value();
    // Trimmed and lowered for the comparison only, so " CID:1" counts as here, while a held
    // address keeps its spelling.
    if (IsHere(platform::ToLowerAscii(shared::TrimAscii(address)))) continue;
    // The new text closes the quotes of src itself and opens a second attribute. The address is
    // escaped, as a quote in it would otherwise end data-held early.
    edits.push_back({attribute.position, attribute.written.size(),
                     '"' + std::string(kNothing) + "\" data-held=\"" + shared::EscapeForHtml(address) + '"'});
  }
  if (!edits.empty()) *html = shared::ApplyHtmlEdits(*html, std::move(edits));
  return true;
}

}  // namespace qx
