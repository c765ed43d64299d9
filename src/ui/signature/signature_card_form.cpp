/*
 * Shows the fields of a card signature for editing and reads them back into a card. One table ties
 * each control to its member of the card, and DoInit, SetCard and GetCard all walk through it, so
 * limits, filling and reading stay in step. Further lines are added below as the card or the user
 * needs them. Edits and a new avatar are reported through changed_. DoInit has to come first,
 * since the other methods look up controls that it builds.
 */
#include "ui/signature/signature_card_form.h"

#include "model/cache/cache_manager.h"
#include "model/cache/photo_cache.h"
#include "model/settings/config_service_manager.h"
#include "protocol/channel/session_manager.h"
#include "shared/json.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"
#include "ui/framework/window_builder.h"
#include "ui/portrait/photo_chooser.h"
#include "ui/utils/photo_helper.h"

namespace ui {
namespace {

using Card = entity::SignatureAvatar;

constexpr int kLongestLine = 40;
// One row of the table: the control's name in the XML, the member of the card that it edits, and
// its length limit.
struct Field {
  const char* name;
  std::string Card::*text;
  int longest;
};
// A new field needs a row here and a control of that name in the XML. It must be a RichEdit,
// because the casts below do not check.
constexpr Field kFields[] = {{"rchedt_name", &Card::name, 20},         {"rchedt_position", &Card::title, 40},
                             {"rchedt_company", &Card::company, 40},   {"rchedt_email", &Card::email, 40},
                             {"rchedt_phone", &Card::mobile, 20},      {"rchedt_address", &Card::address, 40},
                             {"rchedt_postcode", &Card::postcode, 20}, {"rchedt_faxcode", &Card::faxnumber, 20}};

std::string ReadField(const Control* field) {
  // Trimmed, so a field with nothing but spaces counts as empty in IsComplete and GetCard.
  return std::string(Trim(static_cast<const RichEdit*>(field)->GetText()));
}

}  // namespace

std::vector<std::pair<std::string, std::string>> GetSignatureTemplates() {
  std::vector<std::pair<std::string, std::string>> templates;
  if (!xqp::HasChannelServices()) return templates;
  const std::string stored = config::GetAppString("SignatureTemplates");
  // With nothing stored the list has no items, and the built-in pair below is used.
  const shared::Json list = stored.empty() ? shared::Json() : shared::JsonRead(stored);
  for (const shared::Json& one : list.items()) {
    std::string id, url;
    // An entry without an id or address is skipped. If none is left, the built-in pair steps in,
    // with empty picture addresses.
    if (one.Get("id", &id) && one.Get("url", &url)) templates.emplace_back(id, url);
  }
  if (templates.empty()) templates = {{"1", ""}, {"3", ""}};
  return templates;
}

void SignatureCardForm::DoInit() {
  BuildBoxFromXml(this, "signature_edit_window/signature_native_style.xml");
  for (const Field& field : kFields) static_cast<RichEdit*>(FindSubControl(field.name))->SetLimitText(field.longest);
  // One handler on the form hears the changes that bubble up from its fields, so AddLine need not
  // attach one to each new line.
  AttachBubbledEvent(kEventTextChange, [this](const EventArgs&) {
    changed_();
    return true;
  });
  FindSubControl("btn_avatar")->AttachClick([this](const EventArgs&) {
    ChooseAvatar();
    return false;
  });
  FindSubControl("btn_add_info")->AttachClick([this](const EventArgs&) {
    AddLine("", true);
    return false;
  });
  photos_.OnImageReady = [this](const std::string& url, const std::string& path) {
    // Photos of others arrive here, too, and so may be a late one for an avatar that has been
    // replaced.
    if (url == avatar_ && !path.empty()) ShowRoundPhoto(FindSubControl("icon_avatar"), path);
  };
}

void SignatureCardForm::SetCard(const Card& card) {
  for (const Field& field : kFields) static_cast<RichEdit*>(FindSubControl(field.name))->SetText(card.*field.text);
  // Lines are appended and none is cleared, so this is meant for a form that has no extra lines
  // yet.
  for (const std::string& note : card.notes) AddLine(note, false);
  // Set before the request, because the answer is compared with it.
  avatar_ = card.avatar;
  if (!avatar_.empty()) cache::GetPhotoCache()->EnsureSignaturePhoto(avatar_);
}

Card SignatureCardForm::GetCard() const {
  Card card;
  for (const Field& field : kFields) card.*field.text = ReadField(FindSubControl(field.name));
  const auto* const lines = static_cast<Box*>(FindSubControl("box_extra_lines"));
  for (int i = 0; i < lines->GetCount(); ++i) {
    // Empty lines are left out: "Tel 1", "  " and "Web" give two notes.
    if (std::string line = ReadField(lines->GetItemAt(i)); !line.empty()) card.notes.push_back(std::move(line));
  }
  card.avatar = avatar_;
  return card;
}

bool SignatureCardForm::IsComplete() const {
  return !ReadField(FindSubControl("rchedt_name")).empty();
}

void SignatureCardForm::TakeFocus() {
  FindSubControl("rchedt_name")->SetFocusByKey();
}

void SignatureCardForm::AddLine(const std::string& text, bool by_user) {
  // The limit binds only the user. A card with eight notes gets all eight lines, and the button is
  // then hidden.
  if (by_user && lines_ >= kMostExtraLines) return;
  auto* const line = new RichEdit;
  line->SetClass("simple normal prompt");
  line->SetMargin(0, 8, 0, 0);
  line->SetPromptTextId("STRID_SIGNATURE_INPUT_DATA_HERE");
  line->SetLimitText(kLongestLine);
  static_cast<Box*>(FindSubControl("box_extra_lines"))->Add(line);
  line->SetText(text);
  FindSubControl("btn_add_info")->SetVisible(++lines_ < kMostExtraLines);
  // Filling in a card must not move the focus.
  if (!by_user) return;
  line->SetFocus();
  // The new line has no place until the layout has run, and scrolling to it needs one.
  GetWindow()->PlaceNow();
  line->ScrollIntoView();
}

void SignatureCardForm::ChooseAvatar() {
  ChoosePhoto(GetWindow()->GetHandle(), ReadField(FindSubControl("rchedt_name")),
              ToWeakCallback([this](const std::string& path, const std::string& url) {
                // The card keeps the web address, while the picture is shown at once from the
                // local file. No text has changed, so changed_ has to be called here.
                avatar_ = url;
                ShowRoundPhoto(FindSubControl("icon_avatar"), path);
                changed_();
              }));
}

}  // namespace ui
