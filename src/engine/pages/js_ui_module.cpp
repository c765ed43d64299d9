/*
 * Receives a page's named calls for the user interface and passes them to whoever set callbacks on
 * the module. The constructor registers a lambda for each name; a call then arrives as text with a
 * query to answer. Event methods pass both on through Dispatch and leave the answer to the
 * callback. Methods with typed callbacks go through Tell, which answers by itself, while ShowMenu
 * and OpenLink use the functions in GetJsHooks. A callback has to be set before the page calls,
 * since nothing is kept for a later one.
 */
#include "engine/pages/js_ui_module.h"

#include "engine/pages/js_hooks.h"
#include "engine/pages/long_text.h"
#include "shared/json.h"
#include "shared/scheme_url.h"

namespace qx {
namespace {

using shared::Json;

void RefuseParameters(const JsQueryPtr& query) {
  query->Failure(-1, "Invalid parameters");
}

// The page learns whether anybody listens. A callback may destroy the page, so it runs as a copy.
template <class... Parameters, class... Args>
void Tell(const std::function<void(Parameters...)>& callback, const JsQueryPtr& query, const Args&... args) {
  // A missing callback is still a success for the page, so a script has to look at the value.
  // Failure is kept for refused parameters and, in ShowMenu and OpenLink, for a hook that is not
  // set.
  if (!callback) return query->Success("-1");
  // The copy keeps the function and what it captured alive if the call destroys the module.
  // Afterwards only the query is used, not the module.
  const auto running = callback;
  running(args...);
  query->Success("1");
}

// Dropped without a callback: the page is told that no answer comes.
void Dispatch(const JsUIModule::EventCallback& callback, const std::string& params, const JsQueryPtr& query) {
  // Copied for the same reason as in Tell. The text goes on unparsed, so bad JSON is for the
  // callback to notice.
  if (const JsUIModule::EventCallback running = callback) running(params, query);
}

// False unless every element is of this type.
template <class T>
bool GetList(const Json& json, std::string_view name, std::vector<T>* list) {
  // Comparing the sizes finds elements that Read left out: if it took two numbers from [7, "x",
  // 9], 2 differs from 3 and the whole list is refused. A missing member is refused too.
  const Json* member = json.Find(name);
  return member && member->Read(list) && list->size() == member->items().size();
}

}  // namespace

JsUIModule::JsUIModule() : JsModule("ui") {
  using Function = void (JsUIModule::*)(const std::string&, const JsQueryPtr&);
  // Pages call the names on the left, which need not match the C++ names: "webviewLinkClicked"
  // leads to OpenLink. A new method needs a row here before a page can reach it.
  constexpr std::pair<const char*, Function> kMethods[] = {
      {"readMailEvent", &JsUIModule::DispatchReadMailEvents},
      {"writeMailEvent", &JsUIModule::DispatchWriteMailEvents},
      {"calendarEvent", &JsUIModule::DispatchCalendarEvents},
      {"settingEvent", &JsUIModule::DispatchSettingEvents},
      {"signatureEvent", &JsUIModule::DispatchSignatureManageEvents},
      {"reloadMail", &JsUIModule::ReloadMail},
      {"viewContact", &JsUIModule::ViewContact},
      {"writeMail", &JsUIModule::WriteMail},
      {"setToolbarStatus", &JsUIModule::SetToolbarStatus},
      {"setEditTextChanged", &JsUIModule::SetEditTextChanged},
      {"setSignatureContent", &JsUIModule::SetSignatureContent},
      {"saveMailTemplateContent", &JsUIModule::SaveMailTemplateContent},
      {"removeAttachment", &JsUIModule::RemoveAttachment},
      {"showMenu", &JsUIModule::ShowMenu},
      {"webviewLinkClicked", &JsUIModule::OpenLink},
  };
  for (const auto& [name, function] : kMethods) {
    // The lambda holds a bare `this`, so it may run only while the module lives. The member
    // pointer is copied, because the binding refers to a table that ends with the constructor.
    RegisterMethod(name, [this, function = function](const std::string& params, const JsQueryPtr& query) {
      (this->*function)(params, query);
    });
  }
}

// Setting a callback again replaces the earlier one, and an empty one unsets it. The other setters
// work alike.
void JsUIModule::SetReadMailEventCallback(EventCallback callback) {
  read_mail_event_ = std::move(callback);
}

void JsUIModule::SetWriteMailEventCallback(EventCallback callback) {
  write_mail_event_ = std::move(callback);
}

void JsUIModule::SetCalendarEventCallback(EventCallback callback) {
  calendar_event_ = std::move(callback);
}

void JsUIModule::SetSettingEventCallback(EventCallback callback) {
  setting_event_ = std::move(callback);
}

void JsUIModule::SetSignatureManageEventCallback(EventCallback callback) {
  signature_event_ = std::move(callback);
}

void JsUIModule::SetReloadMailCallback(std::function<void(int64_t, int64_t)> callback) {
  reload_mail_ = std::move(callback);
}

void JsUIModule::SetViewContactCallback(
    std::function<void(int64_t, const std::string&, const std::string&, bool)> callback) {
  view_contact_ = std::move(callback);
}

void JsUIModule::SetWriteMailCallback(
    std::function<void(int64_t, const std::vector<entity::MailAddress>&, const std::vector<int64_t>&)> callback) {
  write_mail_ = std::move(callback);
}

void JsUIModule::SetToolbarStatusCallback(std::function<void(const std::string&)> callback) {
  toolbar_status_ = std::move(callback);
}

void JsUIModule::SetEditTextChangedCallback(std::function<void()> callback) {
  text_changed_ = std::move(callback);
}

void JsUIModule::SetSignatureContentCallback(std::function<void(int64_t, const std::string&)> callback) {
  signature_content_ = std::move(callback);
}

void JsUIModule::SetMailTemplateContentCallback(std::function<void(const std::string&)> callback) {
  template_content_ = std::move(callback);
}

void JsUIModule::SetAttachmentRemovedCallback(std::function<void(const std::vector<std::string>&)> callback) {
  attachment_removed_ = std::move(callback);
}

void JsUIModule::DispatchReadMailEvents(const std::string& params, const JsQueryPtr& query) {
  Dispatch(read_mail_event_, params, query);
}

void JsUIModule::DispatchWriteMailEvents(const std::string& params, const JsQueryPtr& query) {
  Dispatch(write_mail_event_, params, query);
}

void JsUIModule::DispatchCalendarEvents(const std::string& params, const JsQueryPtr& query) {
  Dispatch(calendar_event_, params, query);
}

void JsUIModule::DispatchSettingEvents(const std::string& params, const JsQueryPtr& query) {
  Dispatch(setting_event_, params, query);
}

void JsUIModule::DispatchSignatureManageEvents(const std::string& params, const JsQueryPtr& query) {
  Dispatch(signature_event_, params, query);
}

void JsUIModule::ReloadMail(const std::string& params, const JsQueryPtr& query) {
  const Json json = shared::JsonRead(params);
  int64_t account = 0, mail = 0;
  // The callback runs only if both ids could be read, so the zeros above do not stand in for a
  // missing one.
  if (!json.Get("accountId", &account) || !json.Get("mailId", &mail)) return RefuseParameters(query);
  Tell(reload_mail_, query, account, mail);
}

void JsUIModule::ViewContact(const std::string& params, const JsQueryPtr& query) {
  const Json json = shared::JsonRead(params);
  int64_t account = 0;
  std::string email, name;
  bool double_click = false;
  // All four members are required, the name included, unlike a receiver's name in WriteMail.
  if (!json.Get("accountId", &account) || !json.Get("email", &email) || !json.Get("name", &name) ||
      !json.Get("doubleClick", &double_click)) {
    return RefuseParameters(query);
  }
  Tell(view_contact_, query, account, email, name, double_click);
}

void JsUIModule::WriteMail(const std::string& params, const JsQueryPtr& query) {
  const Json json = shared::JsonRead(params);
  int64_t account = 0;
  std::vector<Json> listed;
  std::vector<int64_t> attachments;
  const Json* receivers = json.Find("receivers");
  // The receivers must be an array, but it may be empty. Without an "attachments" member the call
  // is refused, even if there is nothing to attach.
  if (!json.Get("accountId", &account) || !receivers || !receivers->IsArray() ||
      !GetList(json, "attachments", &attachments)) {
    return RefuseParameters(query);
  }
  std::vector<entity::MailAddress> addresses;
  for (const Json& receiver : receivers->items()) {
    entity::MailAddress address;
    // One receiver without an email refuses the whole call. The callback has not run yet, so it
    // does not see a partial list.
    if (!receiver.Get("email", &address.mail)) return RefuseParameters(query);
    // The result is not checked: a receiver may come without a name.
    receiver.Get("name", &address.name);
    addresses.push_back(std::move(address));
  }
  Tell(write_mail_, query, account, addresses, attachments);
}

void JsUIModule::SetToolbarStatus(const std::string& params, const JsQueryPtr& query) {
  // The text is passed on as it came, so the callback has to parse it and cope with malformed
  // input.
  Tell(toolbar_status_, query, params);
}

void JsUIModule::SetEditTextChanged(const std::string& params, const JsQueryPtr& query) {
  Tell(text_changed_, query);
}

void JsUIModule::SetSignatureContent(const std::string& params, const JsQueryPtr& query) {
  const Json json = shared::JsonRead(params);
  int64_t account = 0;
  std::string signature;
  if (!json.Get("accountId", &account) || !json.Get("signature", &signature)) return RefuseParameters(query);
  Tell(signature_content_, query, account, signature);
}

void JsUIModule::SaveMailTemplateContent(const std::string& params, const JsQueryPtr& query) {
  std::string content;
  if (!shared::JsonRead(params).Get("content", &content)) return RefuseParameters(query);
  Tell(template_content_, query, content);
}

void JsUIModule::RemoveAttachment(const std::string& params, const JsQueryPtr& query) {
  std::vector<std::string> ids;
  // The ids are strings here, while WriteMail takes numbers.
  if (!GetList(shared::JsonRead(params), "ids", &ids)) return RefuseParameters(query);
  Tell(attachment_removed_, query, ids);
}

void JsUIModule::ShowMenu(const std::string& params, const JsQueryPtr& query) {
  const Json json = shared::JsonRead(params);
  const Json* items = json.Find("items");
  if (!items || !items->IsArray()) return RefuseParameters(query);
  if (!GetJsHooks().show_menu) return query->Failure(-1, "No menus");
  // Only the items are passed on, written back to JSON text. The lambda holds the query, which can
  // so be answered after this method has returned, and it does not capture `this`, so the module
  // may be gone by then.
  GetJsHooks().show_menu(GetOwnerWindow(), shared::JsonWrite(*items),
                         [query](const std::string& id) { query->Success(id); });
}

void JsUIModule::OpenLink(const std::string& params, const JsQueryPtr& query) {
  std::string url;
  const Json link = shared::JsonRead(params);
  if (!link.Get("url", &url)) return RefuseParameters(query);
  // A link made by MakeLinkToWholeText is handled here: for account 7 and mail 42 the parsed URL
  // gives the key {7, 42}. Addresses of ours that are of another kind go on to the hook like
  // foreign ones.
  if (const auto own = ParseSchemeUrl(url); own && own->kind == SchemeUrlKind::kMailContent) {
    OpenWholeText(GetOwnerWindow(), {own->account_id, own->id});
    return query->Success();
  }
  if (!GetJsHooks().open_link) return query->Failure(-1, "No browser");
  // Answered before the hook runs: the page learns that the link is passed on, not whether
  // anything opened.
  query->Success();
  GetJsHooks().open_link(GetOwnerWindow(), url, link.Get("text", std::string()));
}

}  // namespace qx
