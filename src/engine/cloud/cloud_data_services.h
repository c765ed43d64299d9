#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "entity/signature.h"

// Signatures and mail templates in the store. Window code changes the cache and tells the observers
// (notify::NotificationCenter); these write the same down, say to the cache how each item stands to its copy in the
// cloud account (cache::CloudDataCache), and bring both into step (cloud_data_sync.h). UI thread.
namespace qx {

using Stored = std::function<void(bool stored)>;  // false: the disk is full, or the like

class SignatureService {
 public:
  using Items = std::vector<std::shared_ptr<const cloud::Signature>>;
  static void Reload();  // from the store into the cache
  static void CreateSignatures(const Items& signatures, Stored stored = {});
  static void TakeOverSignatures(const Items& signatures);  // that nobody has made here: a copy in the cloud is newer
  static void UpdateSignatures(const Items& signatures, Stored stored = {});
  static void DeleteSignatures(const std::vector<std::string>& ids);
};

class MailTemplateService {
 public:
  using Items = std::vector<std::shared_ptr<const cloud::MailTemplate>>;
  static void Reload(int kind);  // 0 own, 1 common, which the product brings and nobody changes here
  static void CreateMailTemplates(const Items& templates, Stored stored = {});
  static void UpdateMailTemplates(const Items& templates, Stored stored = {});
  static void DeleteMailTemplates(const std::vector<std::string>& ids);
};

void SyncCloudData();  // with the cloud account; nothing without a login
// After a logout they are the user's own, and go to the account to which he logs in next. With `keep_tags` those go
// here that it has had before, and has no more. What is returned does the same to the store, on QX_DB; false: it could
// not.
std::function<bool()> ForgetCloudCopies(bool keep_tags);

}  // namespace qx
