#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "entity/contact.h"
#include "model/notify/delegates.h"
#include "ui/contacts/contact_edit_list.h"
#include "ui/utils/photo_helper.h"

namespace ui {

// What could not be stored, as it was left.
struct UnsavedContact {
  entity::ContactView contact;
  std::string card, original;  // `original`: the text that the editor began with
};

// A contact, which is edited where it is read. In the contacts page each field is stored when it loses the focus; a
// window with a button of its own switches that off and calls Save. Only lines of the card whose text was changed are
// written anew. It must be in a window before a contact is loaded. UI thread.
class ContactEditView final : public VBox {
 public:
  // A new one was stored, or one that was deleted elsewhere while somebody wrote about it.
  void SetCreatedCallback(std::function<void(int64_t cid)> created) { created_ = std::move(created); }
  void SetAutoSave(bool on) { auto_save_ = on; }

  void Load(const entity::ContactView& contact);     // a stored one. Unsaved changes of the same one stay
  void LoadNew(const entity::ContactView& contact);  // begins with this name and address
  void LoadUnsaved(const UnsavedContact& unsaved);
  void SetReadOnly(bool read_only);
  // Answers with the contact's id; 0 or less: nothing was stored, as of a new contact without any text. What has left
  // the fields by then comes back in a window of its own.
  void Save(std::function<void(int64_t cid)> done = {});

  const entity::ContactView& GetContact() const { return contact_; }
  bool HasFocusInside() const;
  bool IsModified() const { return modified_; }  // and not stored yet

 private:
  struct Texts {  // as the fields have them
    std::string name, company, department, title, note;
  };

  void DoInit() override;
  void AttachFields();
  bool OnClick(const std::string& name);
  void OnFocusLeft();

  // Showing a card.
  void LeaveContact();
  void Reset(const entity::ContactView& contact);
  void DidLoad(const entity::VCard& row);
  void ShowCard();
  void ShowCompany();
  void ShowGroups();
  void ShowPortrait();
  void OpenCompany();
  void DidChangeContact(const qx::ContactInfoPtr& contact);

  // Reading the fields.
  Texts GetTexts() const;
  std::string MakeName(const Texts& texts) const;
  bool IsEmpty(const Texts& texts) const;
  void FillCard(const Texts& texts);
  void DidSave(int64_t cid);

  void WriteMail(const std::string& address);
  template <class T>
  T* Find(const char* name) const {
    return static_cast<T*>(FindSubControl(name));
  }

  std::function<void(int64_t cid)> created_;
  bool auto_save_ = true;

  entity::ContactView contact_;
  entity::VCard row_;
  std::string original_;                 // its text as it was last read or stored
  entity::ContactDetail card_, loaded_;  // as it is stored, and as the rows know it
  Texts shown_;
  bool loading_ = false, modified_ = false, read_only_ = false;
  bool saving_ = false;
  bool outdated_ = false;  // the contact was changed elsewhere while the user was in the fields
  std::shared_ptr<std::optional<entity::VCard>> next_card_;  // to be stored behind the one that is being stored
  std::vector<std::function<void(int64_t)>> waiting_;        // they save again once it is done

  ContactEditList *emails_ = nullptr, *phones_ = nullptr, *addresses_ = nullptr;
  std::unique_ptr<PhotoHelper> portrait_;
  WeakCallbackFlag load_;  // ends with the contact that is shown
  notify::ContactsNotificationDelegate contacts_;
};

}  // namespace ui
