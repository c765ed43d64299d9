#include "ui/contacts/contact_edit_view.h"
#include "ui/utils/mail_window_util.h"

#include <algorithm>

#include "engine/contacts/address_books.h"
#include "engine/contacts/sync_contact.h"
#include "entity/vcard.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "model/lookup/contact_order.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/window/window.h"
#include "shared/text.h"
#include "shared/thread_manager.h"
#include "shared/utf8.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/contacts/vcard_sync_provider.h"
#include "ui/contacts/contact_window.h"
#include "ui/contacts/group_chips.h"
#include "ui/contacts/group_chooser.h"
#include "ui/contacts/name_parts.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"
#include "ui/framework/window_builder.h"
#include "ui/mail_write_window/compose.h"
#include "ui/toast/image_view_window.h"

namespace ui {
namespace {

constexpr int kPortraitKind = 4, kLongestNote = 1000;

std::string JoinParts(std::initializer_list<std::string_view> parts, std::string_view between) {
  std::string text;
  for (const std::string_view part : parts) {
    if (part.empty()) continue;
    if (!text.empty()) text += between;
    text += part;
  }
  return text;
}

std::string GetLocalPart(const std::string& address) {
  const size_t at = address.find('@');
  return at == 0 ? address : address.substr(0, at);
}

std::string ToOneKindOfLineEnds(std::string text) {
  ReplaceAll("\r\n", "\n", &text);
  ReplaceAll("\r", "\n", &text);
  return text;
}

std::string GetCardName(const entity::ContactDetail& card) {
  if (!card.fn.value.empty()) return card.fn.value;
  if (!card.n.family.empty()) return card.n.family;
  if (!card.emails.empty()) return GetLocalPart(card.emails.front().value);
  return card.tels.empty() ? "" : card.tels.front().value;
}

std::vector<ContactEditValue> ToValues(const std::vector<entity::ContactDetailItem>& lines) {
  std::vector<ContactEditValue> values;
  for (size_t i = 0; i < lines.size(); ++i) {
    if (!Trim(lines[i].value).empty()) values.push_back({lines[i].value, static_cast<int>(i)});
  }
  return values;
}

constexpr char kBetweenParts[] = " / ";
constexpr std::string entity::ContactPostalAddress::*kAddressParts[] = {
    &entity::ContactPostalAddress::country,  &entity::ContactPostalAddress::region,
    &entity::ContactPostalAddress::locality, &entity::ContactPostalAddress::postal_code,
    &entity::ContactPostalAddress::street,   &entity::ContactPostalAddress::extended,
    &entity::ContactPostalAddress::po_box};

std::string ToOneLine(std::string text) {
  std::ranges::replace(text, '\n', ' ');
  return text;
}

std::vector<std::string> GetShownParts(const entity::ContactPostalAddress& line) {
  std::vector<std::string> parts;
  for (const auto part : kAddressParts) {
    if (!(line.*part).empty()) parts.push_back(ToOneLine(line.*part));
  }
  return parts;
}

std::vector<ContactEditValue> ToValues(const std::vector<entity::ContactPostalAddress>& lines) {
  std::vector<ContactEditValue> values;
  for (size_t i = 0; i < lines.size(); ++i) {
    std::string text;
    for (const std::string& part : GetShownParts(lines[i])) text += (text.empty() ? "" : kBetweenParts) + part;
    if (!text.empty()) values.push_back({text, static_cast<int>(i)});
  }
  return values;
}

// What the one line shows was changed; the line breaks before and after the change stay.
std::string KeepLineBreaks(const std::string& old, const std::string& text) {
  const std::string shown = ToOneLine(old);
  const size_t shorter = std::min(shown.size(), text.size());
  size_t before = 0, after = 0;
  while (before < shorter && shown[before] == text[before]) ++before;
  while (after < shorter - before && shown[shown.size() - 1 - after] == text[text.size() - 1 - after]) ++after;
  return old.substr(0, before) + text.substr(before, text.size() - before - after) + old.substr(old.size() - after);
}

void SetText(const std::string& text, entity::ContactDetailItem* line) {
  line->value = text;
}
// While the text has as many parts as before, each goes back to where it came from.
void SetText(const std::string& text, entity::ContactPostalAddress* line) {
  std::vector<std::string> parts;
  for (size_t begin = 0; begin <= text.size();) {
    const size_t end = std::min(text.find(kBetweenParts, begin), text.size());
    parts.emplace_back(Trim(std::string_view(text).substr(begin, end - begin)));
    begin = end + std::size(kBetweenParts) - 1;
  }
  const bool same = parts.size() == GetShownParts(*line).size();
  size_t next = 0;
  for (const auto part : kAddressParts) {
    std::string& value = line->*part;
    if (!same) {
      value = part == &entity::ContactPostalAddress::street ? text : "";
    } else if (!value.empty()) {
      value = KeepLineBreaks(value, parts[next++]);
    }
  }
}

// A line keeps its kind (at home, at work) when its text changes, and all of it when it does not.
template <class Line>
std::vector<Line> ApplyValues(const std::vector<ContactEditValue>& values, const char* name,
                              const std::vector<Line>& loaded) {
  std::vector<Line> lines;
  for (const ContactEditValue& value : values) {
    Line line = value.line >= 0 ? loaded.at(value.line) : Line{.name = name};
    if (value.changed || value.line < 0) SetText(value.text, &line);
    lines.push_back(std::move(line));
  }
  return lines;
}

}  // namespace

void ContactEditView::DoInit() {
  BuildBoxFromXmlCached(this, "contact/edit_view.xml", [](const std::string& element) -> Control* {
    return element == "GroupChips" ? new GroupChips : nullptr;
  });
  auto* const values = Find<Box>("multi_item");
  values->Add(emails_ = new ContactEditList(ContactEditKind::kEmail));
  values->Add(phones_ = new ContactEditList(ContactEditKind::kPhone));
  values->Add(addresses_ = new ContactEditList(ContactEditKind::kAddress));
  for (ContactEditList* list : {emails_, phones_, addresses_}) {
    list->SetFixedHeight(kAuto);
    list->SetModifiedCallback([this] { modified_ |= !loading_; });
    list->SetWriteCallback([this](const std::string& address) { WriteMail(address); });
  }
  portrait_ = std::make_unique<PhotoHelper>(FindSubControl("head_portrait"), kPortraitKind,
                                            "../public/portrait/default60x60.svg");
  AttachFields();
  AttachBubbledEvent(kEventClick, [this](const EventArgs& args) { return OnClick(args.sender->GetName()); });
  contacts_.OnContactsChanged = [this] { ShowGroups(); };
  contacts_.OnGroupsAdded = contacts_.OnGroupsRemoved = [this](const qx::GroupInfos&) { ShowGroups(); };
  contacts_.OnGroupChanged = [this](const qx::GroupInfoPtr&) { ShowGroups(); };
  contacts_.OnContactChanged = [this](const qx::ContactInfoPtr& contact) { DidChangeContact(contact); };
}

void ContactEditView::AttachFields() {
  for (const char* name : {"re_name", "rch_company", "rch_department", "rch_title", "re_note"}) {
    auto* const edit = Find<RichEdit>(name);
    edit->AttachTextChange([this](const EventArgs&) {
      modified_ |= !loading_;
      return true;
    });
    if (edit->IsMultiLine()) continue;
    edit->AttachReturn([this](const EventArgs&) {
      GetWindow()->SetFocus(nullptr);
      return true;
    });
  }
  // Tab leads from the name to this button. Who types there means the company.
  Find<Button>("btn_company")->AttachEvent(kEventChar, [this](const EventArgs& args) {
    if (args.key <= ' ') return true;
    std::string typed;
    shared::AppendCharacter(static_cast<char32_t>(args.key), &typed);
    OpenCompany();
    Find<RichEdit>("rch_company")->ReplaceSel(typed, true);
    return true;
  });
  AttachBubbledEvent(kEventKillFocus, [this](const EventArgs&) {
    // Later, when it is known who has the focus now.
    shared::PostTaskToMain(load_.ToWeakCallback([this] { OnFocusLeft(); }));
    return true;
  });
}

void ContactEditView::OnFocusLeft() {
  const Control* const focus = GetWindow() ? GetWindow()->GetFocusControl() : nullptr;
  Control* const company = FindSubControl("box_company");
  if (company->IsVisible() && (!focus || focus->GetParent() != company)) ShowCompany();
  if (read_only_ || loading_) return;
  if (modified_ && auto_save_) return Save();
  if (outdated_ && !saving_ && !modified_ && !HasFocusInside()) return Load(contact_);
  auto* const name = Find<RichEdit>("re_name");
  if (contact_.CID > 0 && !name->IsFocused() && Trim(name->GetText()).empty()) name->SetText(MakeName(GetTexts()));
}

bool ContactEditView::OnClick(const std::string& name) {
  if (name == "head_portrait") {
    if (portrait_->HasPhoto()) ShowContactPhoto(portrait_->GetAddress());
  } else if (name == "btn_company") {
    OpenCompany();
  } else if (name == "btn_group" && !loading_) {
    if (card_.uid.value.empty()) {  // other programs do without one, but groups name their members by it
      modified_ = true;
      Save();
    }
    const Rect place = FindSubControl("btn_group")->GetPosWithScrollOffset();
    const WindowId window = GetWindow()->GetHandle();
    const Point origin = platform::ToScreen(window, {0, 0});
    ShowGroupChooser(window, platform::Offset(place, origin.x, origin.y), card_.uid.value);
  }
  return true;
}

// Showing a card.

void ContactEditView::Load(const entity::ContactView& contact) {
  const bool same = contact.CID == contact_.CID && contact.CID > 0;
  if (same && (modified_ || HasFocusInside())) return SetVisible(true);
  if (!same) {
    LeaveContact();
    Reset(contact);
  }
  const auto read = [cid = contact.CID] {
    entity::VCard row;
    auto* const provider = storage::ContactsStorage::GetInstance()->vcard_provider();
    return provider && provider->GetVCard(cid, &row) ? row : entity::VCard();
  };
  const auto did_read = [this, contact, same](const entity::VCard& row) {
    if (same) {
      // Who has begun to write meanwhile keeps the fields.
      outdated_ = saving_ || modified_ || HasFocusInside();
      if (outdated_) return;
      Reset(contact);
    }
    DidLoad(row);
  };
  shared::PostTaskForResult(shared::QX_DB, read, load_.ToWeakCallback(did_read));
}

// What was typed last is stored, also when what was typed before is still on its way: a new contact has no id by then.
void ContactEditView::LeaveContact() {
  if (!modified_ || !auto_save_ || read_only_) return;
  if (!saving_) return Save();
  FillCard(GetTexts());
  vcard::WriteVCard(card_, &row_.Raw);
  *next_card_ = row_;
}

void ContactEditView::Reset(const entity::ContactView& contact) {
  load_.Cancel();
  saving_ = false;  // the answer comes for another contact, and only its callback is run
  for (const auto& done : std::exchange(waiting_, {})) {
    if (done) done(0);
  }
  contact_ = contact;
  row_ = {};
  original_.clear();
  card_ = entity::ContactDetail(entity::kPersonalContact);
  loading_ = true;
  modified_ = outdated_ = false;
}

void ContactEditView::DidLoad(const entity::VCard& row) {
  if (row.CID <= 0) {
    LOG(ERROR) << "DidLoad: Not exist. cid=" << contact_.CID;
    SetReadOnly(true);
    return SetVisible(false);
  }
  row_ = row;
  original_ = row.Raw;
  if (!vcard::ReadLines(row.Raw, &card_)) {
    LOG(ERROR) << "DidLoad: Read contact raw failure. cid=" << row.CID;
    card_.SetFormattedName(contact_.Name);
  }
  ShowCard();
  SetVisible(true);
}

void ContactEditView::LoadNew(const entity::ContactView& contact) {
  LeaveContact();
  Reset(contact);
  contact_.CID = -1;
  const std::string name = contact.Name.empty() ? GetLocalPart(contact.email) : contact.Name;
  if (!name.empty()) card_.SetFormattedName(name);
  if (!contact.email.empty()) card_.AddEmail(contact.email);
  ShowCard();
  SetVisible(true);
  auto* const edit = Find<RichEdit>("re_name");
  edit->SetFocus();
  edit->SetSelAll();
}

void ContactEditView::LoadUnsaved(const UnsavedContact& unsaved) {
  Reset(unsaved.contact);
  row_ = {.CID = std::max<int64_t>(contact_.CID, 0),
          .AccountId = contact_.AccountId,
          .Type = entity::kPersonalContact,
          .Raw = unsaved.card};
  original_ = unsaved.original;
  vcard::ReadLines(unsaved.card, &card_);
  ShowCard();
  modified_ = true;
  SetVisible(true);
}

void ContactEditView::ShowCard() {
  loading_ = true;
  loaded_ = card_;
  const bool read_only = contact_.ContactType == entity::kEnterpriseContact;
  shown_ = {GetCardName(card_), card_.org.organization, card_.org.unit, card_.title.value,
            ToOneKindOfLineEnds(card_.note.value)};
  Find<RichEdit>("re_name")->SetText(shown_.name);
  Find<RichEdit>("re_name")->SetToolTipText(shown_.name);
  Find<RichEdit>("rch_company")->SetText(shown_.company);
  Find<RichEdit>("rch_department")->SetText(shown_.department);
  Find<RichEdit>("rch_title")->SetText(shown_.title);
  auto* const note = Find<RichEdit>("re_note");
  note->SetLimitText(0);
  note->SetText(shown_.note);
  note->SetLimitText(std::max(kLongestNote, note->GetTextLength()));  // what the card says stays whole
  shown_ = GetTexts();                                                // an edit may have shortened them
  emails_->SetValues(ToValues(card_.emails), !read_only);
  phones_->SetValues(ToValues(card_.tels), !read_only);
  addresses_->SetValues(ToValues(card_.addresses), !read_only);
  SetReadOnly(read_only);
  ShowGroups();
  ShowPortrait();
  loading_ = modified_ = false;
}

void ContactEditView::SetReadOnly(bool read_only) {
  read_only_ = read_only;
  for (const char* name : {"re_name", "re_note"}) Find<RichEdit>(name)->SetReadOnly(read_only);
  FindSubControl("box_note")->SetVisible(!read_only || !shown_.note.empty());
  ShowCompany();
}

void ContactEditView::ShowCompany() {
  const Texts texts = GetTexts();
  const std::string summary = JoinParts({texts.company, texts.department, texts.title}, " / ");
  FindSubControl("box_company")->SetVisible(false);
  auto* const label = Find<Label>("re_company");
  label->SetText(summary);
  label->SetVisible(read_only_ && !summary.empty());
  auto* const button = Find<Button>("btn_company");
  button->SetText(summary.empty() ? GetStringById("STRID_CONTACT_PROMPT_COMPANY") : summary);
  button->SetStateTextColor(kStateNormal, summary.empty() ? "richedit_prompt" : "summary");
  button->SetToolTipText(summary);
  button->SetVisible(!read_only_);
}

void ContactEditView::OpenCompany() {
  FindSubControl("btn_company")->SetVisible(false);
  FindSubControl("box_company")->SetVisible(true);
  Find<RichEdit>("rch_company")->SetFocus();
}

void ContactEditView::ShowGroups() {
  const bool stored = contact_.CID > 0 && contact_.ContactType != entity::kEnterpriseContact;
  FindSubControl("box_group")->SetVisible(stored);
  if (!stored) return;
  std::vector<std::string> names;
  for (const qx::GroupInfoPtr& group : qx::GetSortedGroups()) {
    if (group->members.contains(card_.uid.value)) names.push_back(group->name);
  }
  Find<GroupChips>("btn_group")->SetNames(std::move(names));
}

void ContactEditView::ShowPortrait() {
  portrait_->Load(shown_.name, card_.emails.empty() ? contact_.email : card_.emails.front().value);
}

// Another window, or the server, has changed the contact that is shown.
void ContactEditView::DidChangeContact(const qx::ContactInfoPtr& contact) {
  if (contact->contact.CID != contact_.CID || saving_ || loading_) return;
  outdated_ = modified_ || HasFocusInside();
  if (!outdated_) Load(contact_);
}

// Storing it.

ContactEditView::Texts ContactEditView::GetTexts() const {
  const auto get = [this](const char* name) { return std::string(Trim(Find<RichEdit>(name)->GetText())); };
  return {get("re_name"), get("rch_company"), get("rch_department"), get("rch_title"),
          ToOneKindOfLineEnds(get("re_note"))};
}

std::string ContactEditView::MakeName(const Texts& texts) const {
  if (!texts.name.empty()) return texts.name;
  const std::vector<ContactEditValue> emails = emails_->GetValues(), phones = phones_->GetValues();
  if (!emails.empty()) return GetLocalPart(emails.front().text);
  return phones.empty() ? GetStringById("STRID_CONTACT_NO_NAME") : phones.front().text;
}

bool ContactEditView::IsEmpty(const Texts& texts) const {
  return (texts.name + texts.company + texts.department + texts.title + texts.note).empty() &&
         emails_->GetValues().empty() && phones_->GetValues().empty() && addresses_->GetValues().empty();
}

void ContactEditView::Save(std::function<void(int64_t cid)> done) {
  if (saving_) return waiting_.push_back(std::move(done));
  const Texts texts = GetTexts();
  const bool is_new = contact_.CID <= 0;
  if (loading_ || read_only_ || (is_new ? IsEmpty(texts) : !modified_)) {
    if (done) done(std::max<int64_t>(contact_.CID, 0));
    return;
  }
  FillCard(texts);
  if (is_new) {
    row_ = {.AccountId = contact_.AccountId, .Type = entity::kPersonalContact, .Href = card_.uid.value + ".vcf"};
  }
  vcard::WriteVCard(card_, &row_.Raw);
  row_.Status = entity::kCardToBeUploaded;
  row_.AccountId = qx::GetBookForNewContact(row_.AccountId);
  modified_ = false;
  saving_ = true;
  const auto did_save = load_.ToWeakCallback([this](int64_t cid) { DidSave(cid); });
  const auto next = std::make_shared<std::optional<entity::VCard>>();
  next_card_ = next;
  const UnsavedContact unsaved{contact_, row_.Raw, original_};
  const auto tell_all = [did_save, next, unsaved, shown = load_.GetWeakFlag(), done = std::move(done)](int64_t cid) {
    if (*next) {
      if (cid > 0) (*next)->CID = cid;
      UnsavedContact later{unsaved.contact, (*next)->Raw, cid > 0 ? unsaved.card : unsaved.original};
      if (cid > 0) later.contact.CID = cid;
      const auto did_store = [later](int64_t cid) {
        if (cid == 0) ShowUnsavedContact(later);
      };
      qx::SyncContact::Modify(std::make_shared<entity::VCard>(**next), did_store, cid > 0 ? unsaved.card : "");
    } else if (cid == 0 && shown.expired()) {
      ShowUnsavedContact(unsaved);
    }
    auto tell = did_save;
    tell(cid);
    if (done) done(cid);
  };
  qx::SyncContact::Modify(std::make_shared<entity::VCard>(row_), tell_all, original_);
}

void ContactEditView::FillCard(const Texts& texts) {
  if (card_.uid.value.empty()) card_.SetUid(platform::NewGuid());
  const std::string name = MakeName(texts);
  if (texts.name.empty()) {
    loading_ = true;
    Find<RichEdit>("re_name")->SetText(name);
    loading_ = false;
  }
  if (name != shown_.name || card_.fn.value.empty()) card_.SetFormattedName(name);
  const bool renamed = name != shown_.name;
  if (card_.n.name.empty() || (renamed && !ChangeNameParts(shown_.name, name, &card_.n))) card_.SetName(name);
  if (texts.company != shown_.company || texts.department != shown_.department) {
    card_.SetOrganization(texts.company, texts.department);
  }
  if (texts.title != shown_.title) card_.SetTitle(texts.title);
  if (texts.note != shown_.note) card_.SetNote(texts.note);
  card_.emails = ApplyValues(emails_->GetValues(), "EMAIL", loaded_.emails);
  card_.tels = ApplyValues(phones_->GetValues(), "TEL", loaded_.tels);
  card_.addresses = ApplyValues(addresses_->GetValues(), "ADR", loaded_.addresses);
  shown_ = texts;
  shown_.name = name;
}

void ContactEditView::DidSave(int64_t cid) {
  saving_ = false;
  if (cid <= 0) {
    modified_ = true;  // the next try has it again
  } else {
    const bool is_new = contact_.CID != cid;
    row_.CID = contact_.CID = cid;
    original_ = row_.Raw;
    contact_.AccountId = row_.AccountId;
    contact_.Name = shown_.name;
    if (!card_.emails.empty()) contact_.email = card_.emails.front().value;
    ShowGroups();
    ShowPortrait();
    if (is_new && created_) created_(cid);
    if (outdated_ && !modified_ && !HasFocusInside()) Load(contact_);
  }
  for (auto& done : std::exchange(waiting_, {})) Save(std::move(done));
}

void ContactEditView::WriteMail(const std::string& address) {
  if (modified_ && auto_save_) Save();
  const int64_t account = GetShownAccount();
  if (account != 0) WriteMailTo(account, {entity::MailAddress(GetTexts().name, address)});
}

bool ContactEditView::HasFocusInside() const {
  const Control* control = GetWindow() ? GetWindow()->GetFocusControl() : nullptr;
  while (control && control != this) control = control->GetParent();
  return control != nullptr;
}

}  // namespace ui
