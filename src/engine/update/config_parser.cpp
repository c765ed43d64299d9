/*
 * Checks the signature of an update document and picks at most one incremental and one full
 * package from it. The constructor does all the work: only a document that IsGenuine accepts
 * reaches Choose, which walks a list in order and takes the first package that fits the Audience.
 * Kind, system version, app version and accounts must all pass, and an absent version or account
 * condition does.
 */
#include "engine/update/config_parser.h"

#include <algorithm>

#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "platform/crypto/public_key.h"
#include "shared/text.h"

namespace updater {
namespace {

using shared::DottedVersion;
using shared::Json;

bool IsGenuine(std::string_view document, const std::string& sign, std::string_view public_key) {
  constexpr size_t kSignatureBytes = 64;
  const auto signature = platform::crypto::Base64Decode(sign);
  // The signature is searched in the raw text, quotes included, so it must stand there just as the
  // parser returns it, without escapes.
  const size_t place = document.find("\"" + sign + "\"");
  if (!signature || signature->size() != kSignatureBytes || place == document.npos) return false;
  std::string signed_text(document);
  // Only the text between the quotes goes, 88 characters for 64 bytes with padding. The quotes
  // stay, and every other byte, white space too, is part of what was signed.
  signed_text.erase(place + 1, sign.size());
  return platform::crypto::VerifyEd25519(public_key, *signature, signed_text);
}

// By the parts that both have: "1.2" stands for every 1.2.x.
std::strong_ordering CompareCommonParts(const DottedVersion& a, const DottedVersion& b) {
  // 1.2.7 equals 1.2 here, since its third part has no counterpart.
  for (size_t i = 0; i < std::min(a.parts().size(), b.parts().size()); ++i) {
    if (a.parts()[i] != b.parts()[i]) return a.parts()[i] <=> b.parts()[i];
  }
  return std::strong_ordering::equal;
}

// "1.2", or "1.2:1.4" with both ends, in either order. None: neither.
std::optional<bool> IsInRange(const DottedVersion& version, std::string_view range) {
  const std::vector<std::string_view> ends = shared::SplitAndTrim(range, ':');
  auto low = DottedVersion::Parse(ends.front()), high = DottedVersion::Parse(ends.back());
  if (ends.size() > 2 || !low || !high) return std::nullopt;
  if (*low > *high) std::swap(low, high);
  // "1.4:1.2" has become 1.2 to 1.4 by now. 1.4.7 lies within, as the upper end has only two
  // parts; 1.5 does not.
  return CompareCommonParts(version, *low) >= 0 && CompareCommonParts(version, *high) <= 0;
}

std::vector<std::string> GetTexts(const Json* object, std::string_view key) {
  std::vector<std::string> texts;
  if (object) object->Get(key, &texts);
  return texts;
}

bool PassesRanges(const DottedVersion& version, const Json* condition) {
  // dismiss goes first and beats contain: with dismiss 1.2 and contain 1.0:1.4, version 1.2.3 is
  // refused, 1.3 passes and 1.5 does not.
  for (const std::string& range : GetTexts(condition, "dismiss")) {
    if (IsInRange(version, range) == true) return false;
  }
  bool any = false;
  for (const std::string& range : GetTexts(condition, "contain")) {
    const auto hit = IsInRange(version, range);
    if (hit == true) return true;
    // hit is an optional and counts as soon as the range could be read, even if it holds false.
    // Without a readable contain range, whatever is not dismissed passes.
    any = any || hit;
  }
  return !any;
}

bool PassesAccounts(const std::vector<std::string>& domains, const Json* condition) {
  const std::vector<std::string> contain = GetTexts(condition, "contain"), dismiss = GetTexts(condition, "dismiss");
  if (domains.empty() || (contain.empty() && dismiss.empty())) return true;
  // One fitting account is enough: a dismissed domain rules out only itself, and a second account
  // may still pass. Domains are compared with their letter case.
  return std::ranges::any_of(domains, [&](const std::string& domain) {
    return std::ranges::count(dismiss, domain) == 0 && (contain.empty() || std::ranges::count(contain, domain) > 0);
  });
}

bool PassesKind(const Json& conditions, const Audience& audience) {
  std::string type;
  if (conditions.Get("update_type", &type)) {
    LOG(INFO) << "Update require type: " << type;
    if ((type == "manual" && !audience.manual) || (type == "auto" && audience.manual)) {
      LOG(INFO) << "require update type not match. Update type: " << (audience.manual ? "manual" : "auto");
      return false;
    }
  }
  // After a crash a package with conditions has to set use_on_crash.
  return !audience.crashed || conditions.Get("use_on_crash", false);
}

bool IsMeantFor(const Audience& audience, const Json& package) {
  const Json* const conditions = package.Find("conditions");
  if (!conditions || !conditions->IsObject()) {
    LOG(WARNING) << "No condition found. Is this on purpose?";
    // Returns before PassesKind, so a package without conditions is offered after a crash, too.
    return true;
  }
  if (!PassesKind(*conditions, audience)) return false;
  if (!PassesRanges(audience.os_version, conditions->Find("os_ver"))) {
    LOG(INFO) << "UPDATE: OS version not hit.";
    return false;
  }
  if (!PassesRanges(audience.app_version, conditions->Find("app_ver"))) {
    LOG(INFO) << "UPDATE: APP version not hit.";
    return false;
  }
  return PassesAccounts(audience.account_domains, conditions->Find("accounts"));
}

Package ReadPackage(const Json& object) {
  Package package;
  object.Get("ver", &package.version);
  object.Get("url", &package.url);
  object.Get("md5", &package.md5);
  object.Get("sha256", &package.sha256);
  object.Get("introduction", &package.introduction);
  object.Get("cmd_line", &package.command_line);
  // Only the JSON literal true counts; a missing path, a number or a text leaves the check off.
  const Json* const asks = object.FindPath("conditions.ip_check");
  package.needs_ip_check = asks && asks->type() == Json::kTrue;
  return package;
}

std::optional<Package> Choose(const Json& document, std::string_view key, const Audience& audience) {
  const Json* const packages = document.Find(key);
  if (!packages) return std::nullopt;
  for (const Json& package : packages->items()) {
    if (package.IsObject() && IsMeantFor(audience, package)) return ReadPackage(package);
  }
  return std::nullopt;
}

}  // namespace

ConfigParser::ConfigParser(std::string_view document, std::string_view public_key, const Audience& audience) {
  const Json root = shared::JsonRead(document);
  valid_ = root.IsObject() && IsGenuine(document, root.Get("sign", std::string()), public_key);
  if (!valid_) {
    LOG(ERROR) << "Invalid update config json file";
    return;
  }
  incremental_ = Choose(root, "incremental", audience);
  full_ = Choose(root, "full", audience);
}

}  // namespace updater
