/*
 * Looks for the server of a service step by step, from what is known to what must be probed:
 * AskTable, AskMaker, then TryHost for one host after another. Each step either ends in Answer or
 * starts the next one from its callback, so that only one question is open at a time. A host that
 * merely wants a login is kept in named_server_ and answered with only when the queue has run out.
 */
#include "protocol/dav/server_search.h"

#include <algorithm>

#include "entity/account_traits.h"
#include "entity/login_method.h"
#include "platform/http/url.h"
#include "platform/sockets/dns.h"
#include "protocol/config/local_config.h"
#include "shared/address_text.h"
#include "shared/net_util.h"
#include "shared/text.h"

namespace webdav {
namespace {

// IMAP comes before POP, and POP before ActiveSync; "" is sorted out by the constructor.
std::string GetMailHost(const entity::AccountConfig& account) {
  if (const auto* const imap = entity::GetImapServer(account)) return imap->host;
  if (const auto* const pop = entity::GetPopServer(account)) return pop->host;
  const auto* const exchange = entity::GetActiveSyncServer(account);
  return exchange ? exchange->server_domain : "";
}

}  // namespace

// Lets each HTTP code through as a result, since a 401 is just what the search looks for and would
// otherwise arrive as an error.
struct ServerSearch::ProbeReader final : ResultSerializer<Probe> {
  bool IsSuccess(const http::Fetcher& fetcher) const override { return fetcher.status() == http::Fetcher::kSuccess; }
  std::optional<Probe> Parse(const http::Fetcher& fetcher) const override {
    const bool speaks_dav = fetcher.code() == 207 || !fetcher.GetHeader("DAV").empty();
    return Probe{.code = fetcher.code(), .url = fetcher.url(), .speaks_dav = speaks_dav};
  }
};

// The port belongs to the host.
ServerPlace ParseServerPlace(const std::string& server) {
  const auto url = platform::http::Url::Parse(server);
  if (!url) return {.host = server};
  // An IPv6 address gets its brackets back, or its colons would run into the one before the port.
  ServerPlace place = {url->host().contains(':') ? "[" + url->host() + "]" : url->host(), url->path()};
  if (url->has_port()) place.host += ":" + std::to_string(url->port());
  return place;
}

std::optional<ServerPlace> ReadTypedPlace(std::string_view text) {
  const std::string typed(shared::TrimAscii(text));
  // "dav.example.org/cal" is read as https; a typed "http" scheme is kept and so refused below.
  const auto url = platform::http::Url::Parse(typed.contains("://") ? typed : "https://" + typed);
  if (!url || url->scheme() != "https") return std::nullopt;
  return ParseServerPlace(url->text());
}

// Leaves domains_ empty, so AskMaker goes straight on to the host. It counts as one for the
// service, because the user has named it.
ServerSearch::ServerSearch(std::string service, const ServerPlace& typed)
    : service_(std::move(service)), hosts_{{typed.host, true}} {}

ServerSearch::ServerSearch(std::string service, const entity::AccountConfig& account) : service_(std::move(service)) {
  const std::string domain = shared::GetMailDomain(account.Email.empty() ? account.GetUserName() : account.Email);
  const std::string services = account.GetServerDomain();
  const auto* const imap = entity::GetImapServer(account);
  const bool has_token = imap && imap->verifyMethod == entity::kByToken;  // which is for those who have given it
  if (!has_token && !domain.empty()) domains_.push_back(domain);
  if (!services.empty() && services != domain) domains_.push_back(services);
  if (has_token) return;
  // For "caldav" and example.org: example.org, caldav.example.org, dav.example.org, then the mail
  // host. The order decides which server is found first.
  for (const Host& host :
       {Host{domain}, Host{service_ + "." + domain, true}, Host{"dav." + domain, true}, Host{GetMailHost(account)}}) {
    // Without a domain the names made from it end in a dot, like "caldav.", and drop out here.
    const bool is_name = !host.name.empty() && !host.name.ends_with('.') && !platform::IsIpAddress(host.name);
    if (is_name && !std::ranges::count(hosts_, host.name, &Host::name)) hosts_.push_back(host);
  }
}

void ServerSearch::Start(Callback callback) {
  callback_ = std::move(callback);
  AskTable();
}

void ServerSearch::Answer(const std::string& server, bool may_be_a_website) {
  const Callback callback = callback_;  // it may drop this object
  if (server.empty()) return callback(std::nullopt);
  ServerPlace place = ParseServerPlace(server);
  place.may_be_a_website = may_be_a_website;
  callback(place);
}

void ServerSearch::AskTable() {
  // Bound weakly, as the table does not belong to this object and may answer after its end.
  LocalConfig::GetInstance()->GetConfig(domains_, weak_.Bind([this](const ServerConfig* known) {
    if (!known) return AskMaker();
    // A known domain without this service ends the search with none; its hosts are not probed
    // then.
    Answer(service_ == "caldav" ? known->caldav_server : known->carddav_server);
  }));
}

void ServerSearch::AskMaker() {
  if (domains_.empty()) return TryHost();
  // Only one domain is asked about. With a single entry, front and back are the same.
  const bool is_above = shared::IsHostOf(domains_.front(), domains_.back());
  settings_.Start(is_above ? domains_.front() : domains_.back(), [this](const ServerConfig* known) {
    if (!known) return TryHost();
    Answer(service_ == "caldav" ? known->caldav_server : known->carddav_server);
  });
}

void ServerSearch::TryHost() {
  // named_server_ may still be empty, which Answer turns into none.
  if (hosts_.empty()) return Answer(named_server_, true);
  // Ask and DidTryHost read host_, so it is set before the question goes out.
  host_ = std::move(hosts_.front());
  hosts_.pop_front();
  Ask("/.well-known/" + service_, [this](const Probe& probe) { DidTryHost(probe); });
}

void ServerSearch::Ask(const std::string& path, std::function<void(const Probe& probe)> callback) {
  auto request = std::make_shared<RequestSerializer>();
  request->method = Method::kPropfind;
  request->host = host_.name;
  request->path = path;
  request->headers = {"Depth: 0"};
  const auto did_ask = [callback = std::move(callback)](const std::optional<Probe>& probe, const shared::ErrorPtr&) {
    // A failed request becomes a Probe with code 0, so the steps need no separate path for errors.
    callback(probe.value_or(Probe()));
  };
  // This destroys the previous request, often while its answer is still running; WebDavRequest
  // touches none of its members after that call.
  request_ = std::make_unique<WebDavRequest>(request, std::make_shared<ProbeReader>(), did_ask);
  request_->Start();
}

void ServerSearch::DidTryHost(const Probe& probe) {
  // Other codes, even a 200, lead on to the next host.
  if (probe.code != 401 && probe.code != 207) return TryHost();
  if (probe.speaks_dav) return Answer(probe.url);
  // The last one counts, whose name is the same for calendars and contacts: one question does for both.
  if (host_.is_for_service && ParseServerPlace(probe.url).host == host_.name) named_server_ = probe.url;
  // A website that has moved leads every address to the same one elsewhere.
  const bool was_led_on = !shared::KeepsPath(probe.url, "/.well-known/" + service_);
  // A 401 at the well-known path itself proves little, so the search moves on; one reached by a
  // redirect is worth a second question.
  was_led_on ? CheckWebsite(probe.url) : TryHost();
}

// Some lead everybody to their front page, whatever they ask for, and want a login there.
void ServerSearch::CheckWebsite(const std::string& url) {
  Ask("/.well-known/nothing-is-here", [this, url](const Probe& probe) {
    const ServerPlace place = ParseServerPlace(url), other = ParseServerPlace(probe.url);
    // If the real path and the invented one both end at "/login", the redirect says nothing about
    // the service. If only the real one leads to "/dav/", it does. Without a second answer there
    // is nothing to compare, and the host is passed over.
    const bool leads_anybody = (place.host == other.host && place.path == other.path) || probe.code == 0;
    leads_anybody ? TryHost() : Answer(url, true);
  });
}

}  // namespace webdav
