#pragma once

#include <functional>
#include <memory>
#include <string>

#include "entity/signature.h"

namespace ui {

using MailTemplatePtr = std::shared_ptr<const cloud::MailTemplate>;

MailTemplatePtr GetMailTemplate(bool custom, const std::string& id);  // null: there is none

// What the user does to his own templates: in the cache, in the store, and told to the observers. UI thread.
class MailTemplateController {
 public:
  static void CreateTemplate(const std::string& name, const std::string& html);
  using Stored = std::function<void(bool stored)>;  // false: it is lost when the client ends
  static void CreateTemplateFrom(cloud::MailTemplate record, Stored stored = {});  // with an id of its own
  static void UpdateTemplate(const cloud::MailTemplate& record, Stored stored = {});
  static void DeleteTemplate(const std::string& id);

  static std::string MakeUniqueName(std::string base);
  static std::string DefaultTemplateName();
  static bool IsNameUsedByOther(const std::string& id, const std::string& name);
  static bool IsFull();  // no more may be made

  // What is being written in the template window, until it is saved there or given up: it outlives the client.
  static void StoreDraft(const cloud::MailTemplate& record);
  static MailTemplatePtr GetDraft();  // null: none
  static void ForgetDraft();

  // The example that is there from the start. It is stored only when the user changes it, as any other then.
  static bool IsBuiltin(const std::string& id);
  static void DeleteBuiltin();  // for good
};

void CreateBuiltinMailTemplates();  // nothing when the user has deleted it

}  // namespace ui
