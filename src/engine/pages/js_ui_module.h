/*
 * Declares the module through which a page's scripts reach the window around it, for contacts, new
 * mails, menus and links. The page's owner fills the callbacks with the public setters; the
 * private methods run when a page calls their registered names, and use whatever callback is set
 * at that moment. Event callbacks take the raw request and answer the query themselves, while for
 * the other callbacks the module gives the answer. ShowMenu and OpenLink have no setter, as they
 * take their functions from GetJsHooks.
 */
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "engine/pages/js_module.h"
#include "entity/mail_address.h"

namespace qx {

// Module "ui". Each method calls the callback that the page's owner has set. Bind them weakly.
class JsUIModule : public JsModule {
 public:
  // Registers the method names only. The callbacks start out empty.
  JsUIModule();

  // {action: {…}} as JSON text, and the query that the owner answers.
  using EventCallback = std::function<void(const std::string& request, const JsQueryPtr& query)>;
  // The callback has to answer the query, at once or later through a kept copy of the pointer. The
  // module adds no answer of its own.
  void SetReadMailEventCallback(EventCallback callback);         // "readMailEvent"
  void SetWriteMailEventCallback(EventCallback callback);        // "writeMailEvent"
  void SetCalendarEventCallback(EventCallback callback);         // "calendarEvent"
  void SetSettingEventCallback(EventCallback callback);          // "settingEvent"
  void SetSignatureManageEventCallback(EventCallback callback);  // "signatureEvent"

  // From here on the module answers: "1" after the callback has returned, "-1" if none is set. The
  // page does not learn what the callback achieved. Reference arguments hold only during the call,
  // so copy what is needed later.
  void SetReloadMailCallback(std::function<void(int64_t account, int64_t mail)> callback);
  void SetViewContactCallback(
      std::function<void(int64_t account, const std::string& email, const std::string& name, bool double_click)>
          callback);
  // The receivers may be empty, and one of them may lack a name.
  void SetWriteMailCallback(std::function<void(int64_t account, const std::vector<entity::MailAddress>& receivers,
                                               const std::vector<int64_t>& attachments)>
                                callback);
  // Gets the page's text unchanged; nothing has checked that it is JSON.
  void SetToolbarStatusCallback(std::function<void(const std::string& json)> callback);
  void SetEditTextChangedCallback(std::function<void()> callback);
  void SetSignatureContentCallback(std::function<void(int64_t account, const std::string& html)> callback);
  void SetMailTemplateContentCallback(std::function<void(const std::string& html)> callback);
  void SetAttachmentRemovedCallback(std::function<void(const std::vector<std::string>& ids)> callback);

 private:
  void DispatchReadMailEvents(const std::string& params, const JsQueryPtr& query);
  void DispatchWriteMailEvents(const std::string& params, const JsQueryPtr& query);
  void DispatchCalendarEvents(const std::string& params, const JsQueryPtr& query);
  void DispatchSettingEvents(const std::string& params, const JsQueryPtr& query);
  void DispatchSignatureManageEvents(const std::string& params, const JsQueryPtr& query);
  void ReloadMail(const std::string& params, const JsQueryPtr& query);
  void ViewContact(const std::string& params, const JsQueryPtr& query);
  void WriteMail(const std::string& params, const JsQueryPtr& query);
  void SetToolbarStatus(const std::string& params, const JsQueryPtr& query);
  void SetEditTextChanged(const std::string& params, const JsQueryPtr& query);
  void SetSignatureContent(const std::string& params, const JsQueryPtr& query);
  void SaveMailTemplateContent(const std::string& params, const JsQueryPtr& query);
  void RemoveAttachment(const std::string& params, const JsQueryPtr& query);
  // The answer is the id that the hook passes back, which may come after this method has returned.
  void ShowMenu(const std::string& params, const JsQueryPtr& query);
  void OpenLink(const std::string& params, const JsQueryPtr& query);

  // Dispatch and Tell copy a callback before they call it, so it may replace itself or destroy the
  // module while it runs.
  EventCallback read_mail_event_, write_mail_event_, calendar_event_, setting_event_, signature_event_;
  std::function<void(int64_t, int64_t)> reload_mail_;
  std::function<void(int64_t, const std::string&, const std::string&, bool)> view_contact_;
  std::function<void(int64_t, const std::vector<entity::MailAddress>&, const std::vector<int64_t>&)> write_mail_;
  std::function<void(const std::string&)> toolbar_status_, template_content_;
  std::function<void()> text_changed_;
  std::function<void(int64_t, const std::string&)> signature_content_;
  std::function<void(const std::vector<std::string>&)> attachment_removed_;
};

}  // namespace qx
