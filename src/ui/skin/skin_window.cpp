/*
 * Shows one tile for each skin and keeps the choice until the user applies it. A tile that becomes
 * selected calls PreviewSkin, which changes only this window and remembers the id in selected_.
 * The apply button asks whether to restart, and Apply then stores the skin as a setting. The skin
 * in use is not touched, so the running windows keep their colours.
 */
#include "ui/skin/skin_window.h"

#include "model/settings/config_service_manager.h"
#include "platform/base/log.h"
#include "ui/base/main_window_base.h"
#include "ui/base/quit.h"
#include "ui/base/service_page.h"
#include "ui/framework/box.h"
#include "ui/msgbox/msg_box.h"

namespace ui {
namespace {

constexpr char kMorePage[] = "skins";

// A tile in the colours of its skin; under the pointer it says its name.
class SkinItem final : public OptionTemplate<Box> {
 public:
  SkinItem(const SkinInfo& skin, std::function<void(const std::string& id)> selected)
      : id_(skin.id), name_(skin.name), selected_callback_(std::move(selected)) {
    SetGroup("skin_item_group");
    ApplyAttributeList(R"(width="120" height="80" bordersize="1" bordercolor="bk_line")");
    if (!id_.empty()) SetBkImage(id_ + ".png");
  }

  // Does its work only when the state really changes and DoInit has made the children; before that
  // mask_ is null. The callback runs even if send_event is false, so a selection made by code
  // previews the skin too.
  void Selected(bool selected, bool send_event) override {
    const bool was_selected = IsSelected();
    OptionTemplate<Box>::Selected(selected, send_event);
    if (selected == was_selected || !mask_) return;
    // The name may still be shown from hovering, and the hover handler leaves a selected tile
    // alone, so it has to be hidden here.
    label_->SetVisible(false);
    mask_->SetVisible(selected);
    check_->SetVisible(selected);
    if (selected) selected_callback_(id_);
  }

 private:
  void DoInit() override {
    const auto add = [this](auto* child, const char* attributes) {
      child->ApplyAttributeList(attributes);
      child->SetVisible(false);
      Add(child);
      return child;
    };
    mask_ = add(new Control, R"(bkimage="bk_skin_mask" mouse="false")");
    label_ = add(new Label, R"(width="auto" height="20" halign="center" valign="center" font="3")"
                            R"( normaltextcolor="white" mouse="false")");
    check_ = add(new Control, R"(width="26" height="26" halign="center" valign="center")"
                              R"( bkimage="select.svg" mouse="false")");
    label_->SetText(name_);
    const auto hover = [this](bool on) {
      // Otherwise the mask of the selected tile would vanish as soon as the pointer left it.
      if (IsSelected()) return true;
      mask_->SetVisible(on);
      label_->SetVisible(on);
      return true;
    };
    AttachMouseEnter([hover](const EventArgs&) { return hover(true); });
    AttachMouseLeave([hover](const EventArgs&) { return hover(false); });
  }

  const std::string id_, name_;
  const std::function<void(const std::string& id)> selected_callback_;
  Control *mask_ = nullptr, *check_ = nullptr;
  Label* label_ = nullptr;
};

}  // namespace

void SkinWindow::InitWindow() {
  const SkinManager* const manager = SkinManager::GetInstance();
  SkinInfo chosen;  // maybe only from the next start on
  SkinManager::SkinFromJson(config::GetAppString("SelectSkin"), &chosen);
  // FindSkin replaces what was stored by the entry of the list. An empty or unknown id finds
  // nothing, and then the skin in use is marked.
  if (!manager->FindSkin(&chosen)) chosen = manager->GetCurrentSkin();
  auto* const tiles = FindControl<Box>("tile_native_box");
  for (const SkinInfo& skin : manager->GetSkinList()) {
    auto* const item = new SkinItem(skin, [this](const std::string& id) { PreviewSkin(id); });
    tiles->Add(item);
    if (skin.id == chosen.id) item->Selected(true, false);
  }
  // Selecting the tile above can already have run PreviewSkin, which enables this button and sets
  // changed_. Both are taken back here, after the loop, so that only a choice of the user can be
  // applied.
  FindControl("btn_apply")->SetEnabled(false);
  FindControl("btn_more_skin")->SetVisible(HasServicePage(kMorePage));
  changed_ = false;
}

void SkinWindow::PreviewSkin(const std::string& id) {
  SkinInfo skin;
  // FindSkin looks at the id alone and fills in the name that the label needs.
  skin.id = id;
  if (!SkinManager::GetInstance()->FindSkin(&skin)) {
    LOG(WARNING) << "PreviewSkin: unknown skin id " << id;
    return;
  }
  selected_ = id;
  changed_ = true;
  FindControl<Label>("lab_skin_name")->SetText(skin.name);
  // The id "sea_blue" shows "preview_sea_blue.png", while its tile has "sea_blue.png"; a new skin
  // needs both images.
  FindControl("preview")->SetBkImage("preview_" + id + ".png");
  FindControl("btn_apply")->SetEnabled(true);
}

void SkinWindow::OnClick(const std::string& name) {
  if (name == "btn_apply" && changed_) AskToApply();
  if (name == "btn_more_skin") OpenServicePage(kMorePage);
  if (name == "btn_cancel") Close(1);
}

void SkinWindow::AskToApply() {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_SKIN_WINDOW_QUERY_RELAUCH");
  box->SetButtonTexts("STRID_SKIN_WINDOW_RELAUCH_NOW", "STRID_UPDATE_NO_RELAUNCH", "STRID_CANCEL");
  box->ShowModal(GetHandle(), ToWeakCallback([this](int answer) {
                   if (answer == MsgBox::kYes || answer == MsgBox::kNo) Apply(answer == MsgBox::kYes);
                 }));
}

// Runs for both yes and no, which differ only in the restart. The setting is written before
// ReLaunchApp, so that the next start can find it.
void SkinWindow::Apply(bool restart) {
  SkinInfo skin;
  skin.id = selected_;
  if (SkinManager::GetInstance()->FindSkin(&skin)) {
    config::StoreAppText("SelectSkin", SkinManager::SkinToJson(skin));
  }
  Close(1);
  if (restart) ReLaunchApp();
}

void ShowSkinWindow() {
  if (DialogWindow::ActivateOpen(SkinWindow::kName)) return;
  const MainWindowBase* const main = GetMainWindow();
  auto* const window = new SkinWindow;
  // Without a visible main window the dialog is created with 0 in place of an owner.
  if (!window->CreateOver(main && platform::IsVisible(main->GetHandle()) ? main->GetHandle() : 0)) return;
  window->CenterWindow();
  window->ShowWindow();
}

}  // namespace ui
