/*
 * Fills and reads the fields for calendar and contact servers and shows what was wrong with a
 * typed one. The constructor shows the current servers and keeps their texts, and Read compares
 * the fields with these to find what the user changed. ShowError marks the field of the failed
 * service, and HideError takes back the marks of both. The object holds only pointers to the
 * controls, so these must outlive it.
 */
#include "ui/login_window/dav_form.h"

#include "engine/accounts/enterprise_accounts.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/login_window/server_form.h"

namespace ui {
namespace {

using qx::DavService, qx::TypedServers;

// The two differ in wrong_field alone, so putting back the first undoes the mark.
constexpr char kFieldClass[] = "simple normal prompt", kWrongClass[] = "simple normal prompt wrong_field";

const char* GetTextId(TypedServers::Fault fault) {
  switch (fault) {
    case TypedServers::kAddress:
      return "STRID_LOGIN_DAV_ADDRESS";
    case TypedServers::kNoAnswer:
      return "STRID_LOGIN_DAV_NO_ANSWER";
    case TypedServers::kCertificate:
      return "STRID_LOGIN_DAV_CERTIFICATE";
    case TypedServers::kLogin:
      return "STRID_LOGIN_DAV_REFUSED";
    default:
      return "STRID_LOGIN_DAV_NOTHING";
  }
}

}  // namespace

DavFields::DavFields(const Controls& controls, const entity::AccountConfig& config)
    : controls_(controls),
      calendars_(qx::GetServerToShow(config, DavService::kCalendars)),
      contacts_(qx::GetServerToShow(config, DavService::kContacts)) {
  const bool has_calendars = qx::MayTypeServer(config, DavService::kCalendars);
  const bool has_contacts = qx::MayTypeServer(config, DavService::kContacts);
  // The outer box goes away when neither server may be typed, so no empty frame remains.
  controls_.box->SetVisible(has_calendars || has_contacts);
  controls_.calendars_box->SetVisible(has_calendars);
  controls_.contacts_box->SetVisible(has_contacts);
  controls_.calendars->SetText(calendars_);
  controls_.contacts->SetText(contacts_);
}

// A field that still has its first text stays unset in the result, while an emptied one is set to
// "". With "dav.example.org" shown and then deleted, calendars holds an empty string and contacts
// stays unset if untouched.
std::unique_ptr<TypedServers> DavFields::Read() const {
  auto typed = std::make_unique<TypedServers>();
  const std::string calendars = GetTrimmedText(controls_.calendars), contacts = GetTrimmedText(controls_.contacts);
  if (calendars != calendars_) typed->calendars = calendars;
  if (contacts != contacts_) typed->contacts = contacts;
  // This tests whether a value was set, not whether it has text, so an emptied field counts as a
  // change.
  return typed->calendars || typed->contacts ? std::move(typed) : nullptr;
}

void DavFields::ShowError(const TypedServers::Result& result) {
  // A result for any service but kCalendars goes to the contacts field.
  const bool calendars = result.service == DavService::kCalendars;
  RichEdit* const field = calendars ? controls_.calendars : controls_.contacts;
  const std::string name = GetStringById(calendars ? "STRID_MAIN_TAB_CALENDAR" : "STRID_CONTACT_LOOK");
  // One text serves both services, with the name of the service put into it.
  controls_.error->SetText(FormatString(GetStringById(GetTextId(result.fault)), name));
  controls_.error->SetVisible(true);
  field->SetClass(kWrongClass);
  field->SetFocus();
  // All is selected, so that typing replaces the wrong address at once.
  field->SetSelAll();
}

void DavFields::HideError() {
  controls_.error->SetVisible(false);
  for (RichEdit* const field : {controls_.calendars, controls_.contacts}) field->SetClass(kFieldClass);
}

}  // namespace ui
