/*
 * Holds what the client knows of its cloud account: identity and token, bindings, related
 * addresses, profile, hotkeys and address book settings. Load fills it from four stored texts, and
 * the setters write the text they touch back at once, so memory and store stay together. Hotkeys
 * and profile each have a sync state that tells whether they must be sent. Clear is the logout: it
 * empties the account's data but keeps a hash of its id and a profile that was not sent, both of
 * which the next login can find again.
 */
#include "model/cache/app_cloud_cache.h"

#include <algorithm>

#include "model/cache/cache_manager.h"
#include "model/cache/photo_cache.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "shared/security.h"

namespace cache {
namespace {

// The names are keys in the stored CloudInfo, so renaming one would lose the stored binding.
constexpr std::pair<int, const char*> kBindingKinds[] = {{CloudBinding::kMobile, "mobile"},
                                                         {CloudBinding::kWeixin, "weixin"},
                                                         {CloudBinding::kQQ, "qq"},
                                                         {CloudBinding::kWeibo, "weibo"}};

// Ties a field's number to its JSON key and its member. Reading, writing and setting by number
// loop over this table, so a new field needs one row here.
constexpr struct {
  int field;
  const char* key;
  std::string CloudProfile::*member;
} kProfileFields[] = {
    {AppCloudCache::kAvatarUrl, "avatarUrl", &CloudProfile::avatar_url},
    {AppCloudCache::kNickname, "nickname", &CloudProfile::nickname},
    {AppCloudCache::kCompany, "company", &CloudProfile::company},
    {AppCloudCache::kDepartment, "department", &CloudProfile::department},
    {AppCloudCache::kCareer, "career", &CloudProfile::career},
};

// The kinds must be numbered from 1 without a gap: with four rows, 1 to 4 pass, and 0 and 5 do
// not.
bool IsBindingKind(int kind) {
  return kind >= 1 && kind <= static_cast<int>(std::size(kBindingKinds));
}

void ReadProfile(const shared::Json& settings, CloudProfile* profile) {
  for (const auto& field : kProfileFields) settings.Get(field.key, &(profile->*field.member));
}

// Values in untold_emails, where an address is mapped to true, false or one of these two texts.
constexpr char kInDoubt[] = "in doubt", kAsked[] = "asked";

// Profiles that were changed before a logout and could not be sent, by the account to which they belong. Its id is a
// secret.
constexpr char kUnsent[] = "Unsent";

// Null when nothing is kept, for which SaveProfile checks.
shared::Json ReadUnsentProfiles() {
  const shared::Json stored = ReadStoredObject(config::GetAppString("CloudProfiles"), "ReadUnsentProfiles");
  const shared::Json* const unsent = stored.Find(kUnsent);
  return unsent ? *unsent : shared::Json();
}

void StoreUnsentProfiles(shared::Json unsent) {
  // The text also holds the present profile, so it is read first and only this one part is
  // replaced.
  shared::Json stored = ReadStoredObject(config::GetAppString("CloudProfiles"), "StoreUnsentProfiles");
  stored.Set(kUnsent, std::move(unsent));
  config::StoreAppText("CloudProfiles", shared::JsonWrite(stored));
}

// The same id gives the same hash, so an account can be recognised without its id being written
// down. That matters for CloudProfiles, which is not sealed as CloudInfo is.
std::string HashOwner(const std::string& cloud_id) {
  return platform::crypto::HashHex(platform::crypto::HashKind::kSha256, cloud_id);
}

}  // namespace

// An unknown group has an empty tag, just like one that was never synchronised.
std::string AppCloudCache::GetSyncTag(int group) const {
  if (group == kCloudInfo) return info_.sync_tag;
  if (group == kHotkeys) return hotkeys_sync_.sync_tag;
  return group == kProfile ? profile_sync_.sync_tag : "";
}

void AppCloudCache::SetCloudToken(const std::string& token) {
  // Spares a write when the same token comes again.
  if (token == info_.cloud_token) return;
  info_.cloud_token = token;
  SaveCloudInfo();
}

// Takes the id of a login and brings back the profile that this account could not send before its
// logout. The state comes back with it, so the change can still be sent. An empty id only clears
// the stored one.
void AppCloudCache::SetCloudId(const std::string& id) {
  info_.cloud_id = id;
  SaveCloudInfo();
  shared::Json unsent = ReadUnsentProfiles();
  const shared::Json* const profile = id.empty() ? nullptr : unsent.Find(HashOwner(id));
  if (!profile) return;
  profile_sync_.Read(*profile);
  if (const shared::Json* const settings = profile->Find("Settings")) ReadProfile(*settings, &profile_);
  // Comes after the reads above, since profile points into unsent and is gone with the removal.
  unsent.Remove(HashOwner(id));
  StoreUnsentProfiles(std::move(unsent));
  SaveProfile();
}

// Tells whether a login returns to the account that was left last; only hashes are compared.
bool AppCloudCache::IsFormerAccount(const std::string& id) const {
  return !id.empty() && info_.former_account == HashOwner(id);
}

// Not simply the opposite of IsFormerAccount: with an empty id, or when no former account is
// known, both are false.
bool AppCloudCache::IsOtherAccount(const std::string& id) const {
  return !id.empty() && !info_.former_account.empty() && !IsFormerAccount(id);
}

// The order matters: the id in info_ is needed for the unsent profile and for the former account,
// so info_ is replaced last.
void AppCloudCache::Clear() {
  hotkeys_sync_.ForgetCopy();
  SaveHotkeys();
  // Only a change that still waits to be sent is worth keeping, and without an id there is no
  // account to file it under.
  if (profile_sync_.MustUpload() && !info_.cloud_id.empty()) {
    profile_sync_.ForgetCopy();
    shared::Json unsent = ReadUnsentProfiles(), profile = profile_sync_.ToJson();
    profile.Set("Settings", WriteProfile());
    // Under the hash, so that SetCloudId finds it when this account returns. An older entry of the
    // same account is overwritten.
    unsent.Set(HashOwner(info_.cloud_id), std::move(profile));
    StoreUnsentProfiles(std::move(unsent));
  }
  profile_sync_ = {};
  profile_ = {};
  SaveProfile();
  // The present settings are const and may be held by others, so the tag is cleared in a copy.
  const auto address_book = std::make_shared<entity::ContactConfig>(*GetContactSettings());
  address_book->ctag.clear();
  SetContactSettings(address_book);  // in which the next login with this account finds what has been deleted meanwhile
  const bool was_logged_in = HasAnyBinding() || !info_.cloud_id.empty();
  // Built from the old info_ before it is assigned; bindings, related and untold addresses are
  // dropped. A logout with an id keeps its hash, and one with bindings but no id leaves an empty
  // text. A second Clear in a row finds no login and keeps the hash from the first.
  info_ = {.former_account = !was_logged_in           ? info_.former_account
                             : info_.cloud_id.empty() ? ""
                                                      : HashOwner(info_.cloud_id)};
  SaveCloudInfo();
}

// Takes over the server's view of the bindings and related addresses. A reply without a tag, or
// with the one already known, changes nothing.
void AppCloudCache::ApplyCloudInfo(const CloudInfo& info) {
  if (info.sync_tag.empty() || info.sync_tag == info_.sync_tag) return;
  // A copy, because the lookup below inserts an empty binding for a kind that is missing. Such a
  // kind thereby loses its openid and counts as unbound.
  std::map<int, CloudBinding> bindings = info.bindings;
  for (const auto& [kind, name] : kBindingKinds) {
    // Field by field, so that the avatar address already known for the binding is kept.
    info_.bindings[kind].openid = bindings[kind].openid;
    info_.bindings[kind].nickname = bindings[kind].nickname;
  }
  // Set before SetRelateEmails, whose save then stores the tag, the bindings and the addresses
  // together.
  info_.sync_tag = info.sync_tag;
  SetRelateEmails(info.relate_emails);
}

void AppCloudCache::SetHotkeysTag(const std::string& tag) {
  hotkeys_sync_.DidUpload(tag);
  SaveHotkeys();
}

void AppCloudCache::MarkHotkeysChanged() {
  hotkeys_sync_.sync_status = CloudSyncState::kChanged;
  SaveHotkeys();
}

// Takes a downloaded profile if its tag is new. DidDownload gets both the local and the downloaded
// settings and returns those to be used.
void AppCloudCache::ApplyProfile(const shared::Json& settings, const std::string& tag) {
  if (!profile_sync_.IsNew(tag)) return;
  // Remembered first, as ReadProfile overwrites it and the old photo files are found by it.
  const std::string old_avatar = profile_.avatar_url;
  ReadProfile(profile_sync_.DidDownload(tag, WriteProfile(), settings), &profile_);
  SaveProfile();
  // The photo is dropped and fetched anew only if its address has changed.
  if (profile_.avatar_url == old_avatar) return;
  GetPhotoCache()->RemovePhotoFiles(PhotoCache::kCloudFiles, old_avatar);
  GetPhotoCache()->EnsureCloudPhoto(profile_.avatar_url);
}

// Writes the fields of the table, empty ones too, in the form that ReadProfile takes.
shared::Json AppCloudCache::WriteProfile() const {
  shared::Json settings;
  for (const auto& field : kProfileFields) settings.Set(field.key, profile_.*field.member);
  return settings;
}

void AppCloudCache::SetProfileTag(const std::string& tag) {
  profile_sync_.DidUpload(tag);
  SaveProfile();
}

// For a change made on this side: the status marks it as one to be sent, and SetProfileTag settles
// it after the upload.
void AppCloudCache::SetProfile(const CloudProfile& profile) {
  profile_ = profile;
  profile_sync_.sync_status = CloudSyncState::kChanged;
  SaveProfile();
}

void AppCloudCache::SetProfileField(int field, const std::string& value) {
  // Works on a copy and leaves the storing and marking to SetProfile.
  CloudProfile profile = profile_;
  for (const auto& known : kProfileFields) {
    if (known.field == field) profile.*known.member = value;
  }
  SetProfile(profile);
}

// Before Load, or after null was set, the defaults are made on the first call, so the result is
// not null.
std::shared_ptr<const entity::ContactConfig> AppCloudCache::GetContactSettings() {
  if (!contact_settings_) contact_settings_ = entity::MakeBrellinContactConfig();
  return contact_settings_;
}

void AppCloudCache::SetContactSettings(std::shared_ptr<const entity::ContactConfig> settings) {
  contact_settings_ = std::move(settings);
  // Null is stored as an empty text, from which DeserializeContactSettings makes the defaults.
  config::StoreAppText("CloudContacts", contact_settings_ ? shared::JsonWrite(contact_settings_->ToJson()) : "");
}

int AppCloudCache::CountBindings() const {
  return std::ranges::count_if(kBindingKinds, [this](const auto& kind) { return IsBound(kind.first); });
}

// A binding counts by its openid alone; a nickname without one does not make it bound.
bool AppCloudCache::IsBound(int kind) const {
  return !GetBinding(kind).openid.empty();
}

CloudBinding AppCloudCache::GetBinding(int kind) const {
  // A lookup with find adds no entry to the map; a kind without one reads as an empty binding.
  const auto found = info_.bindings.find(kind);
  return found == info_.bindings.end() ? CloudBinding() : found->second;
}

void AppCloudCache::SetBinding(int kind, const CloudBinding& binding) {
  if (IsBindingKind(kind)) info_.bindings[kind] = binding;
  SaveCloudInfo();
}

void AppCloudCache::ClearBinding(int kind) {
  // An empty openid is what makes IsBound false.
  SetBinding(kind, {});
}

// Gives the spelling under which the list knows the address, or the address itself if it is not
// there.
std::string AppCloudCache::FindRelateEmail(const std::string& address) const {
  for (const std::string& email : info_.relate_emails) {
    if (platform::EqualsIgnoringCase(email, address)) return email;
  }
  return address;
}

bool AppCloudCache::IsRelated(const std::string& address) const {
  // The spelling is aligned first, so an exact count is enough. With "Box" in the list, "box"
  // becomes "Box" and counts once; "car" stays as it is and counts zero.
  return std::ranges::count(info_.relate_emails, FindRelateEmail(address)) > 0;
}

void AppCloudCache::AddRelateEmails(const std::vector<std::string>& emails) {
  std::vector<std::string> all = info_.relate_emails;
  for (const std::string& email : emails) {
    // Checked against the growing list, so a repetition within emails is skipped as well. The
    // comparison is exact.
    if (std::ranges::count(all, email) == 0) all.push_back(email);
  }
  if (!emails.empty()) SetRelateEmails(all);
}

void AppCloudCache::RemoveRelateEmails(const std::vector<std::string>& emails) {
  std::vector<std::string> all = info_.relate_emails;
  // Only the exact spelling is removed; FindRelateEmail gives the one in the list.
  for (const std::string& email : emails) std::erase(all, email);
  if (!emails.empty()) SetRelateEmails(all);
}

void AppCloudCache::SetRelateEmails(const std::vector<std::string>& emails) {
  info_.relate_emails = emails;
  SaveCloudInfo();
}

void AppCloudCache::SetUntoldEmails(const std::vector<std::string>& emails, const shared::Json& change) {
  if (emails.empty()) return;
  // An address has one state at a time, and the latest replaces the one before: from "in doubt" to
  // true, say.
  for (const std::string& email : emails) info_.untold_emails.insert_or_assign(email, change);
  SaveCloudInfo();
}

// Compares whole JSON values, so true, false and the two texts do not mix.
std::vector<std::string> AppCloudCache::FindUntoldEmails(const shared::Json& change) const {
  std::vector<std::string> emails;
  for (const auto& [email, known] : info_.untold_emails) {
    if (known == change) emails.push_back(email);
  }
  return emails;
}

void AppCloudCache::AddUntoldEmails(const std::vector<std::string>& emails, bool come) {
  SetUntoldEmails(emails, come);
}

void AppCloudCache::AddDoubtfulEmails(const std::vector<std::string>& emails) {
  SetUntoldEmails(emails, kInDoubt);
}

void AppCloudCache::AddAskedEmail(const std::string& email) {
  SetUntoldEmails({email}, kAsked);
}

std::vector<std::string> AppCloudCache::GetAskedEmails() const {
  return FindUntoldEmails(kAsked);
}

// Ends the doubt about addresses. With a new list they are simply forgotten; otherwise they are
// noted as false. With two in doubt, false as the argument notes both and returns true, while true
// removes both and returns false.
bool AppCloudCache::SettleDoubtfulEmails(bool list_is_new) {
  // Collected first: after the next line none is in doubt any more, and the result still depends
  // on whether there were some.
  const std::vector<std::string> emails = FindUntoldEmails(kInDoubt);
  list_is_new ? RemoveUntoldEmails(emails) : AddUntoldEmails(emails, false);
  return !emails.empty() && !list_is_new;
}

void AppCloudCache::RemoveUntoldEmails(const std::vector<std::string>& emails) {
  const auto is_told = [&](const auto& email) { return std::ranges::count(emails, email.first) > 0; };
  // Stores only if something was really removed.
  if (std::erase_if(info_.untold_emails, is_told) > 0) SaveCloudInfo();
}

// Reads into the members without writing anything back. The stored settings must be available by
// now.
void AppCloudCache::Load() {
  DeserializeCloudInfo(config::GetAppString("CloudInfo"));
  DeserializeProfile(config::GetAppString("CloudProfiles"));
  DeserializeHotkey(config::GetAppString("CloudHotkeys"));
  DeserializeContactSettings(config::GetAppString("CloudContacts"));
}

void AppCloudCache::DeserializeCloudInfo(std::string_view stored) {
  if (stored.empty()) return;
  // The counterpart of StoreSealedAppText in SaveCloudInfo. Anything but an object is logged, and
  // info_ stays as it was.
  const shared::Json value = shared::JsonRead(shared::DecryptWithMachineKey(stored));
  if (!value.IsObject()) {
    LOG(ERROR) << "DeserializeCloudInfo: Invalid json.";
    return;
  }
  value.Get("CloudId", &info_.cloud_id);
  value.Get("CloudToken", &info_.cloud_token);
  value.Get("FormerAccount", &info_.former_account);
  value.Get("SyncTag", &info_.sync_tag);
  value.Get("RelateEmails", &info_.relate_emails);
  // Replaces the whole map, with the values as they were stored.
  if (const shared::Json* const untold = value.Find("UntoldEmails")) info_.untold_emails = untold->members();
  for (const auto& [kind, name] : kBindingKinds) {
    // Reads by the names that SaveCloudInfo writes; a kind that is absent gets no entry.
    const shared::Json* binding = value.Find(name);
    if (!binding) continue;
    binding->Get("Openid", &info_.bindings[kind].openid);
    binding->Get("Nickname", &info_.bindings[kind].nickname);
    binding->Get("AvatarUrl", &info_.bindings[kind].avatar_url);
  }
}

void AppCloudCache::DeserializeHotkey(std::string_view json) {
  hotkeys_sync_.Read(ReadStoredObject(json, "DeserializeHotkey"));
}

void AppCloudCache::DeserializeProfile(std::string_view json) {
  const shared::Json value = ReadStoredObject(json, "DeserializeProfile");
  // The state and the settings share one object, in the same shape as an unsent profile in Clear.
  profile_sync_.Read(value);
  if (const shared::Json* settings = value.Find("Settings")) ReadProfile(*settings, &profile_);
}

void AppCloudCache::DeserializeContactSettings(std::string_view json) {
  // Begins with the defaults, which remain when nothing is stored. The member is set directly,
  // since SetContactSettings would store again what was just read.
  const std::shared_ptr<entity::ContactConfig> settings = entity::MakeBrellinContactConfig();
  if (!json.empty()) settings->FromJson(shared::JsonRead(json));
  contact_settings_ = settings;
}

// Writes all of info_ as one text, so each small change stores the whole. A new field must be
// added here and in DeserializeCloudInfo, or it is lost at the next start.
void AppCloudCache::SaveCloudInfo() const {
  shared::Json value = shared::Json::Object{
      {"CloudId", info_.cloud_id}, {"CloudToken", info_.cloud_token},     {"FormerAccount", info_.former_account},
      {"SyncTag", info_.sync_tag}, {"RelateEmails", info_.relate_emails}, {"UntoldEmails", info_.untold_emails}};
  for (const auto& [kind, name] : kBindingKinds) {
    // Unbound kinds are written too, with empty values.
    const CloudBinding binding = GetBinding(kind);
    value.Set(name, shared::Json::Object{
                        {"Openid", binding.openid}, {"Nickname", binding.nickname}, {"AvatarUrl", binding.avatar_url}});
  }
  // Sealed, as it contains the token and the plain id.
  config::StoreSealedAppText("CloudInfo", shared::JsonWrite(value));
}

void AppCloudCache::SaveHotkeys() const {
  config::StoreAppText("CloudHotkeys", shared::JsonWrite(hotkeys_sync_.ToJson()));
}

void AppCloudCache::SaveProfile() const {
  shared::Json value = profile_sync_.ToJson();
  value.Set("Settings", WriteProfile());
  // The text is written anew as a whole, so the unsent profiles of other logins must be carried
  // over from the stored one, or this save would erase them.
  if (shared::Json unsent = ReadUnsentProfiles(); !unsent.IsNull()) value.Set(kUnsent, std::move(unsent));
  config::StoreAppText("CloudProfiles", shared::JsonWrite(value));
}

}  // namespace cache
