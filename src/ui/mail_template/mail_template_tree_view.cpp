/*
 * Lists the templates under two headings that fold, and reports the selected one through a
 * callback. The rows are rebuilt from the cache whenever its observers are told of a change, so
 * the selection is kept as a kind and an id, not as a node. Selecting by code goes through
 * SelectQuietly, which raises a flag that silences the rows' handlers; where the owner must still
 * hear of it, DidSelect is called explicitly. Whether a create callback was given decides between
 * the list for managing templates and the one for choosing a template.
 */
#include "ui/mail_template/mail_template_tree_view.h"

#include <algorithm>

#include "engine/usage/statistics.h"
#include "model/cache/cache_manager.h"
#include "model/cache/cloud_data_cache.h"
#include "shared/collation.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/window_builder.h"

namespace ui {
namespace {

constexpr int kOwn = 0, kCommon = 1;

// A template, or the row for none. Its name is the template's id.
class TemplateNode final : public TreeNode {
 public:
  TemplateNode(const std::string& id, std::string text) : text_(std::move(text)) { SetName(id); }

 private:
  void DoInit() override {
    // The id is read before the layout is built and set again after it, so a name from the XML
    // cannot replace the one FindNode compares.
    const std::string id = GetName();
    BuildBoxFromXmlCached(this, "mail_template/template_list/mail_template_node.xml");
    SetName(id);
    auto* const name = static_cast<Label*>(FindSubControl("lab_template_name"));
    name->SetText(text_);
    if (id.empty()) name->SetMargin(12, 0, 8, 0);  // it stands below no heading
    SetToolTipText(text_);
  }
  const std::string text_;
};

// It folds those below it.
class LabelNode final : public TreeNode {
 public:
  LabelNode(std::string text, std::function<void()> toggle) : text_(std::move(text)), toggle_(std::move(toggle)) {}
  bool Activate() override {
    toggle_();
    return true;
  }

 private:
  void DoInit() override {
    BuildBoxFromXmlCached(this, "mail_template/template_list/mail_template_label.xml");
    static_cast<Label*>(FindSubControl("lab_template_label_name"))->SetText(text_);
  }
  const std::string text_;
  const std::function<void()> toggle_;
};

class CreateNode final : public TreeNode {
  void DoInit() override { BuildBoxFromXmlCached(this, "mail_template/template_list/mail_template_create.xml"); }
};

}  // namespace

MailTemplateTreeview::MailTemplateTreeview(SelectCallback selected, std::function<void()> create)
    : selected_(std::move(selected)), create_(std::move(create)) {
  EnableScrollBar(true, false);
  Listen(&own_events_, kOwn);
  Listen(&common_events_, kCommon);
}

void MailTemplateTreeview::Listen(notify::CloudDataDelegate* events, int kind) {
  events->SetChanged([this, kind] { Refresh(kind); });
  // Set after SetChanged, so that this handler is the one that stays for new templates.
  events->OnCreated = [this, kind](const std::vector<std::string>& ids, int) { ShowCreated(kind, ids); };
}

// To who has made it.
void MailTemplateTreeview::ShowCreated(int kind, const std::vector<std::string>& ids) {
  // Listening starts in the constructor but the headings are made in DoInit. Until then events are
  // dropped, and DoInit fills the list from the cache anyway.
  if (!labels_[kind]) return;
  Refresh(kind);
  // Only the managing list jumps to a new template, and of several it takes the last. The row may
  // be absent if the cache no longer holds that id.
  if (!create_ || ids.empty() || !FindNode(kind, ids.back())) return;
  labels_[kind]->SetExpand(true);
  UpdateLabel(labels_[kind]);
  SelectQuietly(FindNode(kind, ids.back()));
  DidSelect(kind, ids.back());
}

void MailTemplateTreeview::DoInit() {
  if (!create_) {
    none_ = MakeNode(kOwn, "", GetStringById("STRID_MAIL_TEMPLATE_NO_USE"));
    GetRootNode()->AddChildNode(none_);
  }
  labels_[kOwn] = AddHeading("STRID_MAIL_TEMPLATE_MY_TEMPLATE");
  if (create_) {
    auto* const row = new CreateNode;
    GetRootNode()->AddChildNode(row);
    const auto create = [this](const EventArgs&) {
      qx::Statistics::IncreaseCount("op_create_mailtemplate_count");
      create_();
      return true;
    };
    row->FindSubControl("btn_create_template")->AttachClick(create);
    row->AttachEvent(kEventReturn, create);
  }
  labels_[kCommon] = AddHeading("STRID_MAIL_TEMPLATE_SAMPLE_TEMPLATE");
  FillLabel(kOwn);
  FillLabel(kCommon);
  // The choosing list starts on the row for none without a report. The managing list starts on the
  // first own template and reports it, with an empty id if there is none.
  if (!create_) return SelectQuietly(none_);
  TreeNode* const first = labels_[kOwn]->GetChildNode(0);
  SelectQuietly(first);
  DidSelect(kOwn, first ? first->GetName() : "");
}

TreeNode* MailTemplateTreeview::AddHeading(const char* text_id) {
  // The kind follows from the order of the calls: the first heading is the user's own, the second
  // the common one. The click looks the label up in labels_, since it has not been stored there
  // yet.
  const int kind = labels_[kOwn] ? kCommon : kOwn;
  auto* const label = new LabelNode(GetStringById(text_id), [this, kind] { ToggleLabel(labels_[kind]); });
  GetRootNode()->AddChildNode(label);
  return label;
}

TreeNode* MailTemplateTreeview::MakeNode(int kind, const std::string& id, const std::string& name) {
  auto* const node = new TemplateNode(id, name);
  // The handler holds the kind and id by value, so it needs nothing from the cache, where the
  // template may have gone.
  node->AttachSelect([this, kind, id = id](const EventArgs&) {
    if (!quiet_) DidSelect(kind, id);
    return true;
  });
  return node;
}

void MailTemplateTreeview::FillLabel(int kind) {
  // The sort works on the returned list and is stable, so templates of equal name keep the order
  // in which the cache gave them.
  auto templates = cache::GetMailTemplateCache(kind)->GetAllItems();
  std::ranges::stable_sort(templates,
                           [](const auto& a, const auto& b) { return shared::CompareChinese(a->name, b->name) < 0; });
  labels_[kind]->RemoveAllChildNode();
  for (const auto& one : templates) labels_[kind]->AddChildNode(MakeNode(kind, one->uid, one->name));
  UpdateLabel(labels_[kind]);
}

// The selected one may have gone: then its neighbour is next.
void MailTemplateTreeview::Refresh(int kind) {
  if (!labels_[kind]) return;
  // True if the selected template belongs to the kind being rebuilt. Its place must be taken now,
  // because the old nodes are gone after FillLabel.
  const bool was_here = selected_kind_ == kind && !selected_id_.empty();
  TreeNode* const old = was_here ? FindNode(kind, selected_id_) : nullptr;
  const int place = old ? labels_[kind]->GetChildNodeIndex(old) : 0;
  // A selection event raised while the rows are exchanged must not reach DidSelect, which would
  // overwrite the id that is looked up below.
  quiet_ = true;
  FillLabel(kind);
  quiet_ = false;
  const bool has_none = selected_id_.empty();
  // The selected template is under the other heading and still there, but its row may have moved,
  // so it is selected again by its new index.
  if (!was_here && !has_none) return SelectQuietly(FindNode(selected_kind_, selected_id_));
  if (TreeNode* const again = FindNode(kind, selected_id_); was_here && again) return SelectQuietly(again);
  // Here nothing is selected, or the selected template has gone. A list for choosing falls back to
  // the row for none.
  if (!create_) {
    selected_id_.clear();
    return SelectQuietly(none_);
  }
  if (kind != kOwn) return;
  const int last = labels_[kOwn]->GetChildNodeCount() - 1;
  // With A, B and C and B selected at place 1, deleting B selects C, now at 1. Deleting C at place
  // 2 instead gives min(2, 1), which is B. Without any left, the selection is empty. If nothing
  // was selected before, place is 0 and the first one is taken.
  TreeNode* const next = last < 0 ? nullptr : labels_[kOwn]->GetChildNode(std::min(place, last));
  SelectQuietly(next);
  DidSelect(kOwn, next ? next->GetName() : "");
}

void MailTemplateTreeview::ToggleLabel(TreeNode* label) {
  label->SetExpand(!label->IsExpand());
  UpdateLabel(label);
}

// A folded one is marked when the selected template lies within. Without any below it says nothing, but for the one
// that the row for a new template stands under.
void MailTemplateTreeview::UpdateLabel(TreeNode* label) {
  Control* const arrow = label->FindSubControl("ctl_front_icon");
  arrow->SetVisible(label->GetChildNodeCount() > 0);
  label->SetVisible(label->GetChildNodeCount() > 0 || (create_ && label == labels_[kOwn]));
  arrow->SetBkImage(label->IsExpand() ? "../public/icon/chevron-down.svg" : "../public/icon/chevron-right.svg");
  // The empty id is ruled out first, because selected_kind_ names a heading even when no template
  // is selected.
  const bool hides = !label->IsExpand() && !selected_id_.empty() && label == labels_[selected_kind_];
  label->SetState(hides ? kStateHot : kStateNormal);
}

void MailTemplateTreeview::DidSelect(int kind, const std::string& id) {
  // Stored before the callback runs, so that a selection made from within it through
  // SelectTemplate is not overwritten afterwards.
  selected_kind_ = kind;
  selected_id_ = id;
  selected_(kind == kOwn, id);
}

TreeNode* MailTemplateTreeview::FindNode(int kind, const std::string& id) const {
  for (int i = 0; i < labels_[kind]->GetChildNodeCount(); ++i) {
    if (labels_[kind]->GetChildNode(i)->GetName() == id) return labels_[kind]->GetChildNode(i);
  }
  return nullptr;
}

// A null node gives index -1, for no row. The flag is cleared at the end whatever it was before,
// so a caller that needs it raised for longer must raise it again.
void MailTemplateTreeview::SelectQuietly(TreeNode* node) {
  quiet_ = true;
  SelectItem(node ? node->GetIndex() : -1, false, false);
  quiet_ = false;
}

void MailTemplateTreeview::SelectTemplate(bool custom, const std::string& id) {
  const int kind = custom ? kOwn : kCommon;
  TreeNode* const node = id.empty() ? none_ : FindNode(kind, id);
  // An unknown id leaves the selection as it is, and so does an empty one in the managing list,
  // which has no row for none.
  if (!node) return;
  selected_kind_ = kind;
  selected_id_ = id;
  SelectQuietly(node);
  // Both headings are updated, as the mark of a folded one may leave the first and appear on the
  // second.
  for (TreeNode* label : labels_) UpdateLabel(label);
}

}  // namespace ui
