#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "platform/base/exit_manager.h"

namespace qx {

// A portrait as the service knows it.
struct PhotoUpdate {
  std::string address;
  std::string large_url;
  std::string url;          // the one that is downloaded
  int64_t update_time = 0;  // seconds
};

// The questions to the services that know portraits. Each answers once. Where there is no such service they are empty:
// then nothing is asked, and only portraits that are known already are shown. UI thread.
struct PortraitService {
  using PortraitsCallback = std::function<void(bool ok, const std::vector<PhotoUpdate>& portraits)>;
  using MerchantCallback = std::function<void(bool ok, const std::string& url)>;
  static PortraitService* GetInstance() { return platform::Lazy<PortraitService>::Get(); }

  std::function<void(const std::vector<std::string>& addresses, PortraitsCallback callback)> query_addresses;
  std::function<void(const std::string& merchant_id, MerchantCallback callback)> query_merchant;
};

void ConnectPortraitService();  // to the maker's, where there are some

// Gives an address a portrait: that of an account of the user, or of one of his mail groups. `login`: the name of
// the login that stands for it; "": the address says so. `picture`: a JPEG. The answer is for
// cache::PhotoCache::UpdateContactPhotos. The function that it gives back gives the upload up.
std::function<void()> UploadPortrait(const std::string& address, const std::string& login, std::string picture,
                                     PortraitService::PortraitsCallback callback);

// Whether an answer of that time, in seconds, is too old: after 15 minutes, or the switch "query_email_duration". Never
// while the user wants no portraits: nobody learns then whose mails he has.
bool IsPortraitQueryDue(int64_t request_time);

}  // namespace qx
