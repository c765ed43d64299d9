/*
 * Finds the controls of the tools by number and shows in them the state that the page reports as
 * JSON. ShowToolbarState sets the font, its size and the colours, then which tools are enabled,
 * and last which are pushed. Controls are looked up in the given box and passed over if they are
 * not there, so a box with only some of the tools will do.
 */
#include "ui/editor/popups/toolbar_buttons.h"

#include <charconv>

#include "shared/json.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"

namespace ui {
namespace {

// The position in this table is the kind of the button, so the order must match the numbers that
// callers use: 0 is "btn_box_atchmt", 7 is "splitline_font".
constexpr const char* kNames[] = {
    "btn_box_atchmt",       "btn_box_picture",          "btn_box_screenshot",    "btn_box_faces",
    "btn_box_form",         "btn_box_change_signature", "btn_box_brush",         "splitline_font",
    "btn_box_font",         "splitline_font_size",      "btn_box_font_size",     "splitline_bold",
    "btn_box_bold",         "btn_box_italics",          "btn_box_underline",     "btn_box_textdelete",
    "btn_box_fontcolor",    "btn_box_bgcolor",          "splitline_unorderlist", "btn_box_unorderlist",
    "btn_box_orderlist",    "btn_box_indent",           "btn_box_outdent",       "btn_box_align_left",
    "btn_box_align_center", "btn_box_align_right",      "splitline_hyperlink",   "btn_box_hyperlink",
    "btn_box_more"};
// Notices a missing or surplus name, but not two that are swapped.
static_assert(std::size(kNames) == kToolbarButtonCount);

// Pairs a key of the page's JSON with the control that shows it.
struct Switch {
  const char *key, *control;
};
constexpr Switch kPushed[] = {{"enableFormatPainter", "btn_box_brush"},
                              {"bold", "btn_box_bold"},
                              {"underline", "btn_box_underline"},
                              {"italic", "btn_box_italics"},
                              {"strikeThrough", "btn_box_textdelete"},
                              {"unorderlist", "btn_box_unorderlist"},
                              {"orderlist", "btn_box_orderlist"},
                              {"indent", "btn_box_indent"},
                              {"outdent", "btn_box_outdent"}};
// The indent and list tools stand in both tables: one key says whether they can be used, another
// whether they are on.
constexpr Switch kEnabled[] = {{"enableTable", "btn_box_form"},
                               {"enableIndent", "btn_box_indent"},
                               {"enableUnIndent", "btn_box_outdent"},
                               {"enableOrderList", "btn_box_orderlist"},
                               {"enableUnOrderList", "btn_box_unorderlist"},
                               {"enableInsertLink", "btn_box_hyperlink"},
                               {"enableInsertImage", "btn_box_picture"},
                               {"enableInsertFace", "btn_box_faces"},
                               {"enableScreenShot", "btn_box_screenshot"}};

void ShowText(Control* label, const std::string& text) {
  // The cast gives null for a missing control as well as for one that is no label, so callers can
  // pass on what they found.
  if (auto* const shown = dynamic_cast<Label*>(label)) shown->SetText(text);
}

// White is what the text stands on anyway: then the control has the colour of the skin.
void ShowColor(Control* control, const std::string& color) {
  if (!control) return;
  if (color == "ffffff") return control->SetBkColorValue(GetColorByName("color_toolbar_current"));
  uint32_t value = 0;
  const auto [end, error] = std::from_chars(color.data(), color.data() + color.size(), value, 16);
  // Only text that is hexadecimal to its end is taken, and it is made opaque: "ff0000" becomes
  // 0xFFFF0000. With "#ff0000" or an empty text the control keeps its colour.
  if (error == std::errc() && end == color.data() + color.size()) control->SetBkColorValue(0xFF000000 | value);
}

}  // namespace

Control* GetToolbarButtonByKind(const Box* container, int kind) {
  // A number outside the table gives null rather than a read beyond its end.
  return kind >= 0 && kind < kToolbarButtonCount ? container->FindSubControl(kNames[kind]) : nullptr;
}

bool IsToolbarSplitLine(int kind) {
  return kind >= 0 && kind < kToolbarButtonCount && std::string_view(kNames[kind]).starts_with("splitline");
}

void ShowToolbarState(const Box* container, const std::string& json) {
  const shared::Json state = shared::JsonRead(json);
  // Text that is not a JSON object leaves the toolbar as it was.
  if (!state.IsObject()) return;
  const auto find = [container](const char* name) { return container->FindSubControl(name); };
  const auto is_on = [&state](const char* key) {
    bool on = false;
    const shared::Json* const value = state.Find(key);
    // A key that is missing or not a boolean counts as off. A report without "enableTable"
    // therefore disables the table tool.
    return value && value->Read(&on) && on;
  };
  if (const shared::Json* const name = state.Find("fontName")) {
    // A list such as "Arial, serif" is not one font, so the default name is shown, as for an empty
    // name. Without the key the label stays as it is.
    const bool is_one = !name->text().empty() && name->text().find(',') == std::string::npos;
    ShowText(find("label_font"), is_one ? name->text() : GetDefaultFontName());
  }
  auto* const size = dynamic_cast<Box*>(find("btn_box_font_size"));
  if (const shared::Json* const text = state.Find("fontSize"); text && size) {
    // The label is looked for by its type, so its name in the layout does not matter.
    ShowText(size->FindControl([](Control* control) { return dynamic_cast<Label*>(control) != nullptr; }, {}, kFindAll),
             text->text());
  }
  if (const shared::Json* const color = state.Find("foreColor")) ShowColor(find("ctl_fontcolor"), color->text());
  if (const shared::Json* const color = state.Find("backColor")) ShowColor(find("box_font_bkcolor"), color->text());
  // Has to come before the pushed states, which are set only on tools that this same report leaves
  // enabled.
  for (const auto& [key, name] : kEnabled) {
    if (Control* const control = find(name)) control->SetEnabled(is_on(key));
  }
  for (const auto& [key, name] : kPushed) {
    Control* const control = find(name);
    // A disabled tool is left out, as setting it to normal or pushed would replace the state it
    // shows.
    if (control && control->IsEnabled()) control->SetState(is_on(key) ? kStatePushed : kStateNormal);
  }
}

}  // namespace ui
