/*
 * Keeps signatures and mail templates alike in the store, in a cache and with their observers, and
 * connects them to the cloud. A change by the user marks its state in the cache at once, is
 * written on QX_DB, and then starts a synchronisation. Collection holds this work for one kind of
 * item; CloudDataSync gets it as a set of callbacks, and what the cloud sends comes back through
 * Take and Drop. The states in the cache decide between the two sides: what the user has changed
 * is not overwritten.
 */
#include "engine/cloud/cloud_data_services.h"

#include <algorithm>
#include <functional>
#include <optional>
#include <set>

#include "engine/cloud/cloud_data_sync.h"
#include "engine/cloud/cloud_login.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/cloud_data_cache.h"
#include "model/notify/notification_center.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "protocol/channel/session_manager.h"
#include "protocol/cloud/cloud_bodies.h"
#include "shared/json.h"
#include "shared/thread_manager.h"
#include "storage/app/cloud_row_providers.h"
#include "storage/app/main_storage.h"

namespace qx {
namespace {

// Providers are asked by status, so this set stands for the whole table. With a state missing
// here, Reload would not see such rows, and Save would lose their tags.
const std::set<int> kAllStates = {kBeforeCloud, kInStep, kUploading, kDeleting, kChanged, kDeleted};

// A signature goes into Content as a whole. A template keeps its text in Content and its other
// values in Meta, so the FromRow of each has to read the same columns.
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
  // Leaves the result as it was, which is null in DidRead and Take; both pass over such a row.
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

  void Reload(std::function<void()> done) const {
    // The tasks hold copies, because the Collection is a temporary: in Signatures().Reload(...) it
    // is gone before the rows arrive.
    shared::PostTaskForResult(
        shared::QX_DB,
        [get_provider = get_provider] {
          std::vector<entity::CloudRow> rows;
          Provider* const provider = get_provider(*storage::MainStorage::GetInstance());
          const bool read = provider && provider->GetByStatus(kAllStates, &rows);
          // A failed read is kept apart from an empty table. After a failure the cache stays as it
          // was, isn't marked ready, and done is not called; an empty table goes through all of
          // it.
          return read ? std::optional(rows) : std::nullopt;
        },
        [*this, done = std::move(done)](const std::optional<std::vector<entity::CloudRow>>& rows) {
          if (!rows) return;
          DidRead(*rows);
          done();
        });
  }

  void DidRead(const std::vector<entity::CloudRow>& rows) const {
    Items items;
    for (const entity::CloudRow& row : rows) {
      std::shared_ptr<const T> item;
      // A deleted row gives no item, but its state is still set below. By that Take knows not to
      // bring it back while the cloud has yet to hear of the deletion.
      if (row.Status != kDeleted) FromRow(row, &item);
      if (item) items.push_back(item);
    }
    cache->UpdateItems(items);
    for (const entity::CloudRow& row : rows) cache->SetState(row.UID, row.Status);
    // Comes after items and states, since is_ready lets the synchronisation begin and that relies
    // on both.
    cache->SetReady();
    observers->Notify(&notify::CloudDataNotificationObserver::OnReloaded);
  }

  // The tag of the cloud's copy stays, by which the next synchronisation knows what it changes.
  void Save(const Items& items, std::function<void(bool stored)> stored = {}, int state = kChanged) const {
    std::vector<entity::CloudRow> rows;
    for (const auto& item : items) {
      rows.push_back(ToRow(*item));
      // Replaces the kChanged that ToRow has set; TakeOverSignatures passes kBeforeCloud.
      rows.back().Status = state;
      // Set before the task is posted, so that rows from the cloud arriving in between don't
      // replace the user's version.
      cache->SetState(rows.back().UID, state);
    }
    const auto save = [get_provider = get_provider, rows = std::move(rows)]() mutable {
      std::vector<entity::CloudRow> known;
      Provider* const provider = get_provider(*storage::MainStorage::GetInstance());
      bool saved = provider && provider->GetByStatus(kAllStates, &known);
      for (entity::CloudRow& row : rows) {
        const auto old = std::ranges::find(known, row.UID, &entity::CloudRow::UID);
        // A row made by ToRow has no tag, and saving it like that would wipe the stored one. An id
        // that is new to the store stays without.
        if (old != known.end()) row.Etag = old->Etag;
      }
      // If the known rows could not be read, nothing is written, because their tags would be lost.
      saved = saved && provider->Save(rows);
      if (!saved) LOG(ERROR) << "Signatures or templates were not stored";
      return saved;
    };
    shared::PostTaskForResult(shared::QX_DB, save, [stored = std::move(stored)](bool saved) {
      if (stored) stored(saved);
    });
  }

  // What the cloud has stays until it was deleted there; also what it may have, from an upload whose answer was lost.
  void Delete(const std::vector<std::string>& ids, std::function<void()> done) const {
    // Read here, before the work moves to QX_DB, and handed over as a plain value.
    const bool has_cloud = cache::GetAppCloudCache()->HasAnyBinding();
    for (const std::string& id : ids) cache->SetState(id, kDeleted);
    shared::PostTaskForResult(
        shared::QX_DB,
        [get_provider = get_provider, ids, has_cloud] {
          std::vector<entity::CloudRow> known;
          Provider* const provider = get_provider(*storage::MainStorage::GetInstance());
          // An empty answer means that no states are removed: the ids stay kDeleted in the cache.
          // done is called all the same.
          if (!provider || !provider->GetByStatus(kAllStates, &known)) return std::vector<std::string>();
          std::vector<std::string> gone = ids, kept;
          std::erase_if(gone, [&](const std::string& id) {
            const auto row = std::ranges::find(known, id, &entity::CloudRow::UID);
            // Decides between a mark and a real removal. Without a login, a row with a tag is kept
            // as kDeleted, and one without a tag in kChanged is removed; with a login both are
            // kept. An id without a row counts as gone.
            const bool keep = row != known.end() && (has_cloud || !row->Etag.empty() || row->Status == kInStep);
            if (keep) kept.push_back(id);
            return keep;
          });
          if (!provider->SetStatus(kept, kDeleted) || !provider->Delete(gone)) {
            LOG(ERROR) << "Signatures or templates were not deleted";
          }
          return gone;
        },
        [cache = cache, done = std::move(done)](const std::vector<std::string>& gone) {
          // Ids that were only marked keep their kDeleted state, by which Take leaves out the
          // cloud's copy of them.
          cache->RemoveStates(gone);
          done();
        });
  }

  // What came from the cloud is read like what is stored. What cannot be read is not shown.
  void Take(std::vector<entity::CloudRow> rows) const {
    // The user has been quicker: his is stored next.
    std::erase_if(rows, [this](const entity::CloudRow& row) {
      const int state = cache->GetState(row.UID);
      return state == kChanged || state == kDeleted;
    });
    Items items;
    std::vector<std::string> created, updated;
    for (const entity::CloudRow& row : rows) {
      std::shared_ptr<const T> item;
      FromRow(row, &item);
      // The id inside the item has to match that of the row, or the cache would hold the item and
      // its state under different ids.
      if (!item || cache::IdOf(*item) != row.UID) continue;
      (cache->GetItem(row.UID) ? updated : created).push_back(row.UID);
      items.push_back(item);
    }
    // Must follow the loop above, where GetItem tells created from updated: afterwards the new
    // ones would be found, too.
    cache->UpdateItems(items);
    // Also covers rows that gave no item: they get a state, but observers don't hear of them.
    for (const entity::CloudRow& row : rows) cache->SetState(row.UID, row.Status);
    using Observer = notify::CloudDataNotificationObserver;
    if (!created.empty()) observers->Notify(&Observer::OnCreated, created, static_cast<int>(created.size()));
    if (!updated.empty()) observers->Notify(&Observer::OnUpdated, updated, static_cast<int>(updated.size()));
  }

  void Drop(std::vector<std::string> ids) const {
    std::erase_if(ids, [this](const std::string& id) { return cache->GetState(id) == kChanged; });  // likewise
    cache->RemoveStates(ids);
    // An id that has no item in the cache loses its state above, but isn't told to observers as
    // deleted.
    std::erase_if(ids, [this](const std::string& id) { return !cache->GetItem(id); });
    if (ids.empty()) return;
    cache->RemoveItems(ids);
    observers->Notify(&notify::CloudDataNotificationObserver::OnDeleted, ids, static_cast<int>(ids.size()));
  }

  // What is returned does the same to the store, on QX_DB.
  std::function<bool()> ForgetCopies(bool keep_tags) const {
    // A copy, because the loop changes the states it goes through.
    const typename cache::CloudDataCache<T>::States states = cache->states();
    for (const auto& [id, state] : states) {
      // Once the link to the cloud's copies is forgotten, there is nothing left to delete there,
      // so these need no state.
      if (state == kDeleted || state == kDeleting) {
        cache->RemoveStates({id});
      } else {
        // A change by the user stays one. The rest starts afresh: kInStep and kUploading both
        // become kBeforeCloud.
        cache->SetState(id, state == kChanged ? kChanged : kBeforeCloud);
      }
    }
    // The cache has been changed by now; the store follows when the caller runs this. Having no
    // store counts as success.
    return [get_provider = get_provider, keep_tags] {
      Provider* const provider = get_provider(*storage::MainStorage::GetInstance());
      return !provider || ForgetStoredCopies(provider, keep_tags);
    };
  }

  CloudDataKind MakeKind() const {
    // Fills in what depends on the cache. Before a Reload the cache may lack the states by which
    // Take spares the user's changes, so nothing is ready until then. Slot, commands and parsers
    // are added by MakeSignatureKind and MakeTemplateKind.
    return {.get_provider = get_provider,
            .is_ready = [cache = cache] { return cache->IsReady() && HasCloudLogin(); },
            .get_state = [cache = cache](const std::string& id) { return cache->GetState(id); },
            .set_state = [cache = cache](const std::string& id, int state) { cache->SetState(id, state); },
            .take = [*this](const CloudDataKind::Rows& rows) { Take(rows); },
            .drop = [*this](const CloudDataKind::Ids& ids) { Drop(ids); }};
  }
};

Collection<cloud::Signature> Signatures() {
  return {
      [](const storage::MainStorage& storage) -> storage::CloudRowProvider* { return storage.signature_provider(); },
      cache::GetSignatureCache(), notify::NotificationCenter::GetInstance()->signatures()};
}

// Kind 0 holds the user's own templates, kind 1 the common ones; each has its own provider, cache
// and observers.
Collection<cloud::MailTemplate> Templates(int kind) {
  return {[kind](const storage::MainStorage& storage) -> storage::CloudRowProvider* {
            return storage.mail_template_provider(kind);
          },
          cache::GetMailTemplateCache(kind), notify::NotificationCenter::GetInstance()->mail_templates(kind)};
}

CloudDataKind MakeSignatureKind() {
  CloudDataKind kind = Signatures().MakeKind();
  kind.slot = protocol::TokenRegistry::kOwnData;
  kind.save = cloud::kSaveSignature;
  kind.remove = cloud::kDeleteSignatures;
  kind.list = cloud::kListSignatures;
  kind.fetch = cloud::kFetchSignatures;
  // The id stands in the row and in the JSON as well. If only one changed, Take would reject the
  // signature, because it compares them.
  kind.rename = [](const std::string& id, entity::CloudRow* row) {
    shared::Json signature = shared::JsonRead(row->Content);
    signature.Set("id", id);
    row->UID = id;
    row->Content = shared::JsonWrite(signature);
  };
  kind.build_row = xqp::cloud::BuildSignatureContentBody;
  kind.build_ids = xqp::cloud::BuildSignatureIdsBody;
  kind.parse_list = xqp::cloud::ParseSignatureListResult;
  kind.parse_rows = xqp::cloud::ParseSignatureUpdateResult;
  // ForgetCloudCopies clears the text under this key by the same literal, so the two have to
  // change together; likewise the key of the own templates.
  kind.tag_key = "CloudSignatures";
  return kind;
}

CloudDataKind MakeTemplateKind(int template_kind) {
  CloudDataKind kind = Templates(template_kind).MakeKind();
  kind.slot = template_kind == 0 ? protocol::TokenRegistry::kOwnData : protocol::TokenRegistry::kCommonData;
  // The common templates need no login, so the check for one is replaced by that of the cache
  // alone.
  if (template_kind == 1) kind.is_ready = [] { return cache::GetMailTemplateCache(1)->IsReady(); };
  kind.save = cloud::kSaveTemplate;
  kind.remove = cloud::kDeleteTemplates;
  kind.list = cloud::kListTemplates;
  kind.fetch = cloud::kFetchTemplates;
  kind.rename = [](const std::string& id, entity::CloudRow* row) {
    shared::Json values = shared::JsonRead(row->Meta);
    // "Invoice" becomes "Invoice1". The id needs no place in Meta, as FromRow takes it from the
    // row.
    values.Set("name", values.Get("name", std::string()) + "1");  // no two have the same
    row->UID = id;
    row->Meta = shared::JsonWrite(values);
  };
  kind.build_row = xqp::cloud::BuildMailTemplateBody;
  kind.build_ids = xqp::cloud::BuildTemplateIdsBody;
  kind.parse_list = xqp::cloud::ParseTemplateListResult;
  kind.parse_rows = xqp::cloud::ParseTemplateUpdateResult;
  kind.tag_key = template_kind == 0 ? "CloudMailTemplates_Custom" : "CloudMailTemplates_Common";
  return kind;
}

// One synchronisation for each kind, made at first use and shared from then on, so Run and Stop
// reach the same object.
struct Syncs {
  static Syncs* GetInstance() { return platform::Lazy<Syncs>::Get(); }

  CloudDataSync signatures{MakeSignatureKind()}, own_templates{MakeTemplateKind(0)},
      common_templates{MakeTemplateKind(1)};
};

void SyncSignatures() {
  Syncs::GetInstance()->signatures.Run();
}
void SyncTemplates() {
  Syncs::GetInstance()->own_templates.Run();
}

// The caller hears the result first. A failed write starts no synchronisation, and an empty stored
// is allowed.
Stored ThenSync(Stored stored, void (*sync)()) {
  return [stored = std::move(stored), sync](bool done) {
    if (stored) stored(done);
    if (done) sync();
  };
}

}  // namespace

void SignatureService::Reload() {
  Signatures().Reload(SyncSignatures);
}
void SignatureService::CreateSignatures(const Items& signatures, Stored stored) {
  Signatures().Save(signatures, ThenSync(std::move(stored), SyncSignatures));
}
// Stored as kBeforeCloud and not as kChanged, so Take doesn't protect them: a cloud row with the
// same id replaces the one taken over.
void SignatureService::TakeOverSignatures(const Items& signatures) {
  Signatures().Save(signatures, ThenSync({}, SyncSignatures), kBeforeCloud);
}
// New and changed signatures can share one way, because Save looks up the tag by id and leaves it
// empty for those it doesn't know.
void SignatureService::UpdateSignatures(const Items& signatures, Stored stored) {
  CreateSignatures(signatures, std::move(stored));
}
void SignatureService::DeleteSignatures(const std::vector<std::string>& ids) {
  Signatures().Delete(ids, SyncSignatures);
}

// The common ones come without a login, once for each start.
void MailTemplateService::Reload(int kind) {
  // Runs after a successful read only, so a store that can't be read starts no synchronisation.
  Templates(kind).Reload([kind] {
    if (kind == 0) return SyncTemplates();
    if (xqp::HasChannelServices()) Syncs::GetInstance()->common_templates.Run();
  });
}
// Writes to kind 0 alone, as does the deletion below; this service offers no way for the user to
// change the common ones.
void MailTemplateService::CreateMailTemplates(const Items& templates, Stored stored) {
  Templates(0).Save(templates, ThenSync(std::move(stored), SyncTemplates));
}
void MailTemplateService::UpdateMailTemplates(const Items& templates, Stored stored) {
  CreateMailTemplates(templates, std::move(stored));
}
void MailTemplateService::DeleteMailTemplates(const std::vector<std::string>& ids) {
  Templates(0).Delete(ids, SyncTemplates);
}

void SyncCloudData() {
  SyncSignatures();
  SyncTemplates();
}

// Call it first, then run what it returns on QX_DB: the synchronisations, the tags of the lists
// and the states in the cache are dealt with at once, the stored rows later. The common templates
// are left alone, since they don't belong to a login.
std::function<bool()> ForgetCloudCopies(bool keep_tags) {
  Syncs::GetInstance()->signatures.Stop();
  Syncs::GetInstance()->own_templates.Stop();
  for (const char* const tag_key : {"CloudSignatures", "CloudMailTemplates_Custom"}) config::StoreAppText(tag_key, "");
  return [signatures = Signatures().ForgetCopies(keep_tags), templates = Templates(0).ForgetCopies(keep_tags)] {
    // If the signatures fail, the templates are not tried, and the caller gets false.
    return signatures() && templates();
  };
}

}  // namespace qx
