#include "engine/cloud/cloud_data_services.h"

#include <algorithm>
#include <functional>
#include <optional>
#include <set>

#include "model/cache/cache_manager.h"
#include "model/cache/cloud_data_cache.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "shared/json.h"
#include "shared/thread_manager.h"
#include "storage/app/cloud_row_providers.h"
#include "storage/app/main_storage.h"

namespace qx {
namespace {

enum State { kBeforeCloud = 0, kInStep = 1, kUploading = 2, kDeleting = 3, kChanged = 4, kDeleted = 5 };
const std::set<int> kAllStates = {kBeforeCloud, kInStep, kUploading, kDeleting, kChanged, kDeleted};

entity::CloudRow ToRow(const cloud::Signature& signature) {
  return {.UID = signature.id, .Status = kChanged, .Content = shared::JsonWrite(signature.ToJson())};
}
entity::CloudRow ToRow(const cloud::MailTemplate& one) {
  return {.UID = one.uid, .Status = kChanged, .Meta = shared::JsonWrite(one.ToJson()), .Content = one.content};
}

void FromRow(const entity::CloudRow& row, std::shared_ptr<const cloud::Signature>* signature) {
  *signature = entity::ParseSignature(row.Content);
}
void FromRow(const entity::CloudRow& row, std::shared_ptr<const cloud::MailTemplate>* one) {
  const auto read = std::make_shared<cloud::MailTemplate>();
  if (!read->FromJson(shared::JsonRead(row.Meta))) return;
  read->uid = row.UID;
  read->content = row.Content;
  *one = read;
}

// One kind of items: where they are stored, cached and told of. All three kinds are kept alike.
template <class T>
struct Collection {
  using Provider = storage::CloudRowProvider;
  using Items = std::vector<std::shared_ptr<const T>>;

  std::function<Provider*(const storage::MainStorage& storage)> get_provider;  // on QX_DB; null: there is no store
  cache::CloudDataCache<T>* cache;
  notify::CloudDataNotification* observers;

  void Reload() const {
    shared::PostTaskForResult(
        shared::QX_DB,
        [get_provider = get_provider] {
          std::vector<entity::CloudRow> rows;
          Provider* const provider = get_provider(*storage::MainStorage::GetInstance());
          const bool read = provider && provider->GetByStatus(kAllStates, &rows);
          return read ? std::optional(rows) : std::nullopt;
        },
        [*this](const std::optional<std::vector<entity::CloudRow>>& rows) {
          if (rows) DidRead(*rows);
        });
  }

  void DidRead(const std::vector<entity::CloudRow>& rows) const {
    Items items;
    for (const entity::CloudRow& row : rows) {
      std::shared_ptr<const T> item;
      if (row.Status != kDeleted) FromRow(row, &item);
      if (item) items.push_back(item);
    }
    cache->UpdateItems(items);
    for (const entity::CloudRow& row : rows) cache->SetState(row.UID, row.Status);
    cache->SetReady();
    observers->Notify(&notify::CloudDataNotificationObserver::OnReloaded);
  }

  // The tag of the cloud's copy stays, by which the next synchronisation knows what it changes.
  void Save(const Items& items, std::function<void(bool stored)> stored = {}) const {
    std::vector<entity::CloudRow> rows;
    for (const auto& item : items) {
      rows.push_back(ToRow(*item));
      cache->SetState(rows.back().UID, kChanged);
    }
    const auto save = [get_provider = get_provider, rows = std::move(rows)]() mutable {
      std::vector<entity::CloudRow> known;
      Provider* const provider = get_provider(*storage::MainStorage::GetInstance());
      bool saved = provider && provider->GetByStatus(kAllStates, &known);
      for (entity::CloudRow& row : rows) {
        const auto old = std::ranges::find(known, row.UID, &entity::CloudRow::UID);
        if (old != known.end()) row.Etag = old->Etag;
      }
      saved = saved && provider->Save(rows);
      if (!saved) LOG(ERROR) << "Signatures or templates were not stored";
      return saved;
    };
    shared::PostTaskForResult(shared::QX_DB, save, [stored = std::move(stored)](bool saved) {
      if (stored) stored(saved);
    });
  }

  // What the cloud has stays until it was deleted there.
  void Delete(const std::vector<std::string>& ids) const {
    for (const std::string& id : ids) cache->SetState(id, kDeleted);
    shared::PostTaskForResult(
        shared::QX_DB,
        [get_provider = get_provider, ids] {
          std::vector<entity::CloudRow> known;
          Provider* const provider = get_provider(*storage::MainStorage::GetInstance());
          if (!provider || !provider->GetByStatus(kAllStates, &known)) return std::vector<std::string>();
          std::vector<std::string> gone = ids, kept;
          std::erase_if(gone, [&](const std::string& id) {
            const auto row = std::ranges::find(known, id, &entity::CloudRow::UID);
            const bool keep = row != known.end() && !row->Etag.empty();
            if (keep) kept.push_back(id);
            return keep;
          });
          if (!provider->SetStatus(kept, kDeleted) || !provider->Delete(gone)) {
            LOG(ERROR) << "Signatures or templates were not deleted";
          }
          return gone;
        },
        [cache = cache](const std::vector<std::string>& gone) { cache->RemoveStates(gone); });
  }
};

Collection<cloud::Signature> Signatures() {
  return {
      [](const storage::MainStorage& storage) -> storage::CloudRowProvider* { return storage.signature_provider(); },
      cache::GetSignatureCache(), notify::NotificationCenter::GetInstance()->signatures()};
}

Collection<cloud::MailTemplate> Templates(int kind) {
  return {[kind](const storage::MainStorage& storage) -> storage::CloudRowProvider* {
            return storage.mail_template_provider(kind);
          },
          cache::GetMailTemplateCache(kind), notify::NotificationCenter::GetInstance()->mail_templates(kind)};
}

}  // namespace

void SignatureService::Reload() {
  Signatures().Reload();
}
void SignatureService::CreateSignatures(const Items& signatures, Stored stored) {
  Signatures().Save(signatures, std::move(stored));
}
void SignatureService::UpdateSignatures(const Items& signatures, Stored stored) {
  Signatures().Save(signatures, std::move(stored));
}
void SignatureService::DeleteSignatures(const std::vector<std::string>& ids) {
  Signatures().Delete(ids);
}

void MailTemplateService::Reload(int kind) {
  Templates(kind).Reload();
}
void MailTemplateService::CreateMailTemplates(const Items& templates, Stored stored) {
  Templates(0).Save(templates, std::move(stored));
}
void MailTemplateService::UpdateMailTemplates(const Items& templates, Stored stored) {
  Templates(0).Save(templates, std::move(stored));
}
void MailTemplateService::DeleteMailTemplates(const std::vector<std::string>& ids) {
  Templates(0).Delete(ids);
}

}  // namespace qx
