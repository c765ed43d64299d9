#include "platform/http/exchange.h"

#include <curl/curl.h>
#include <openssl/ssl.h>
#include <strings.h>

#include "platform/base/time.h"
#include "platform/sockets/trust.h"

namespace platform::http {
namespace {

constexpr long kConnectSeconds = 30;

constexpr const char* kMethodNames[] = {"GET",     "POST",     "HEAD",   "DELETE",     "PUT",      "PATCH",
                                        "OPTIONS", "PROPFIND", "REPORT", "MKCALENDAR", "PROPPATCH"};

bool HasBody(Method method) {
  return method != Method::kGet && method != Method::kHead && method != Method::kDelete && method != Method::kOptions;
}

bool IsSameName(std::string_view a, std::string_view b) {
  return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

// What is asked for. All else may be a login, which each service names in its own way.
bool IsForAnybody(std::string_view name) {
  constexpr std::string_view kNames[] = {"Accept", "Accept-Language", "Connection", "Content-Type",
                                         "Depth",  "If-Match",        "Range",      "If-None-Match"};
  return std::ranges::any_of(kNames, [name](std::string_view known) { return IsSameName(name, known); });
}

std::string_view NameOfLine(std::string_view line) {
  return line.substr(0, line.find(':'));
}

std::string_view Trim(std::string_view text) {
  while (!text.empty() && strchr(" \t\r\n", text.front())) text.remove_prefix(1);
  while (!text.empty() && strchr(" \t\r\n", text.back())) text.remove_suffix(1);
  return text;
}

int UseOurAuthorities(void*, void* context, void*) {
  SSL_CTX_set1_cert_store(static_cast<SSL_CTX*>(context), TrustedAuthorities());
  return CURLE_OK;
}

}  // namespace

Exchange::Exchange(std::shared_ptr<const Request> request, const Url& url, Method method, bool other_origin,
                   const std::vector<std::string>& routes)
    : request_(std::move(request)), method_(method), easy_(curl_easy_init()), error_(CURL_ERROR_SIZE, '\0') {
  curl_easy_setopt(easy_, CURLOPT_URL, url.text().c_str());
  // Rather share an HTTP/2 connection than open six. Without TLS only the first answer would show that there is none.
  curl_easy_setopt(easy_, CURLOPT_PIPEWAIT, url.scheme() == "https" ? 1L : 0L);
  SetUpConnection(routes);
  SetUpProxy();
  SetUpRequest(other_origin);
}

Exchange::~Exchange() {
  if (pool_) pool_->Stop(easy_);
  curl_easy_cleanup(easy_);
  curl_slist_free_all(lines_);
  curl_slist_free_all(connect_to_);
}

void Exchange::SetUpConnection(const std::vector<std::string>& routes) {
  curl_easy_setopt(easy_, CURLOPT_PROTOCOLS_STR, "http,https");
  curl_easy_setopt(easy_, CURLOPT_PATH_AS_IS, 1L);
  curl_easy_setopt(easy_, CURLOPT_HTTP_VERSION, CURL_HTTP_VERSION_2TLS);
  curl_easy_setopt(easy_, CURLOPT_CONNECTTIMEOUT, kConnectSeconds);
  curl_easy_setopt(easy_, CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(easy_, CURLOPT_QUICK_EXIT, 1L);  // a name that is still looked up holds up nobody
  curl_easy_setopt(easy_, CURLOPT_ERRORBUFFER, error_.data());
  // Name and chain of the certificate are checked by default; the authorities are ours.
  curl_easy_setopt(easy_, CURLOPT_CAINFO, nullptr);
  curl_easy_setopt(easy_, CURLOPT_CAPATH, nullptr);
  curl_easy_setopt(easy_, CURLOPT_SSL_CTX_FUNCTION, &UseOurAuthorities);
  for (const std::string& route : routes) connect_to_ = curl_slist_append(connect_to_, route.c_str());
  curl_easy_setopt(easy_, CURLOPT_CONNECT_TO, connect_to_);
}

void Exchange::SetUpProxy() {
  const Context& context = *request_->context;
  const Proxy& proxy = context.proxy;
  if (proxy.kind == Proxy::kNone) {
    // Without a word from us curl reads the environment.
    if (!context.system_proxy) curl_easy_setopt(easy_, CURLOPT_PROXY, "");
    return;
  }
  const long kind = proxy.kind == Proxy::kHttp     ? CURLPROXY_HTTP
                    : proxy.kind == Proxy::kSocks4 ? CURLPROXY_SOCKS4
                                                   : CURLPROXY_SOCKS5_HOSTNAME;
  curl_easy_setopt(easy_, CURLOPT_PROXYTYPE, kind);
  curl_easy_setopt(easy_, CURLOPT_PROXY, proxy.host.c_str());
  curl_easy_setopt(easy_, CURLOPT_PROXYPORT, static_cast<long>(proxy.port));
  curl_easy_setopt(easy_, CURLOPT_NOPROXY, "");  // the environment does not count
  curl_easy_setopt(easy_, CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
  if (proxy.user.empty()) return;
  curl_easy_setopt(easy_, CURLOPT_PROXYUSERNAME, proxy.user.c_str());
  curl_easy_setopt(easy_, CURLOPT_PROXYPASSWORD, proxy.password.c_str());
  curl_easy_setopt(easy_, CURLOPT_PROXYAUTH, CURLAUTH_BASIC | CURLAUTH_DIGEST | CURLAUTH_NTLM);
}

void Exchange::SetUpRequest(bool other_origin) {
  if (method_ == Method::kHead) {
    curl_easy_setopt(easy_, CURLOPT_NOBODY, 1L);
  } else if (HasBody(method_)) {
    curl_easy_setopt(easy_, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request_->body.size()));
    curl_easy_setopt(easy_, CURLOPT_POSTFIELDS, request_->body.data());
    const bool has_type = std::any_of(request_->headers.begin(), request_->headers.end(), [](const std::string& line) {
      return IsSameName(NameOfLine(line), "Content-Type");
    });
    // Without a value it keeps curl from adding a type of its own.
    AddLine(has_type || request_->content_type.empty() ? "Content-Type:" : "Content-Type: " + request_->content_type);
    AddLine("Expect:");
  }
  curl_easy_setopt(easy_, CURLOPT_CUSTOMREQUEST, kMethodNames[static_cast<int>(method_)]);
  curl_easy_setopt(easy_, CURLOPT_ACCEPT_ENCODING, "");  // all that curl unpacks
  if (!request_->context->user_agent.empty()) {
    curl_easy_setopt(easy_, CURLOPT_USERAGENT, request_->context->user_agent.c_str());
  }
  // Logins, and where the request came from, are for the host that they were given for.
  if (!request_->referrer.empty() && !other_origin) {
    curl_easy_setopt(easy_, CURLOPT_REFERER, request_->referrer.c_str());
  }
  for (const std::string& line : request_->headers) {
    const std::string_view name = NameOfLine(line);
    if (other_origin && !IsForAnybody(name)) continue;
    // The server is asked to close the connection after its answer, and need not say that it does.
    if (IsSameName(name, "Connection")) curl_easy_setopt(easy_, CURLOPT_FORBID_REUSE, 1L);
    // curl leaves a line without a value out unless it ends in a semicolon.
    AddLine(Trim(std::string_view(line).substr(name.size() + 1)).empty() ? std::string(name) + ";" : line);
  }
  curl_easy_setopt(easy_, CURLOPT_HTTPHEADER, lines_);

  curl_easy_setopt(easy_, CURLOPT_PREREQFUNCTION, &Exchange::OnRequest);
  curl_easy_setopt(easy_, CURLOPT_PREREQDATA, this);
  curl_easy_setopt(easy_, CURLOPT_HEADERFUNCTION, &Exchange::OnHeader);
  curl_easy_setopt(easy_, CURLOPT_HEADERDATA, this);
  curl_easy_setopt(easy_, CURLOPT_WRITEFUNCTION, &Exchange::OnBody);
  curl_easy_setopt(easy_, CURLOPT_WRITEDATA, this);
  curl_easy_setopt(easy_, CURLOPT_XFERINFOFUNCTION, &Exchange::OnProgress);
  curl_easy_setopt(easy_, CURLOPT_XFERINFODATA, this);
  curl_easy_setopt(easy_, CURLOPT_NOPROGRESS, 0L);
}

void Exchange::AddLine(std::string line) {
  lines_ = curl_slist_append(lines_, line.c_str());
}

void Exchange::Run(ConnectionPool& pool, Events events) {
  pool_ = &pool;
  events_ = std::move(events);
  pool.Run(easy_, [this](int code) {
    sent_ = false;
    has_bad_certificate_ = code == CURLE_PEER_FAILED_VERIFICATION;
    std::string error;
    if (code == CURLE_ABORTED_BY_CALLBACK) {
      error = "the connection ended before the answer";
    } else if (code != CURLE_OK) {
      error = error_[0] ? error_.c_str() : curl_easy_strerror(static_cast<CURLcode>(code));
    }
    const auto done = std::move(events_.done);
    done(std::move(error));
  });
}

int Exchange::code() const {
  long code = 0;
  curl_easy_getinfo(easy_, CURLINFO_RESPONSE_CODE, &code);
  return code > 0 ? static_cast<int>(code) : -1;
}

std::string Exchange::Header(std::string_view name) const {
  for (const auto& [other, value] : headers_) {
    if (IsSameName(other, name)) return value;
  }
  return {};
}

std::optional<int64_t> Exchange::silent_since() const {
  return sent_ ? std::optional(moved_ms_) : std::nullopt;
}

int Exchange::OnRequest(void* self, char*, char*, int, int) {
  auto* exchange = static_cast<Exchange*>(self);
  // curl sends a request again when a kept connection ends without an answer. The server may have done what it was told
  // all the same, so nothing is posted twice.
  const bool again = exchange->sent_ && !exchange->answered_;
  if (again && (exchange->method_ == Method::kPost || exchange->method_ == Method::kPatch)) {
    return CURL_PREREQFUNC_ABORT;
  }
  exchange->has_asked_ = exchange->sent_ = true;
  exchange->answered_ = false;
  exchange->moved_ms_ = TicksMs();
  return CURL_PREREQFUNC_OK;
}

size_t Exchange::OnHeader(char* data, size_t size, size_t count, void* self) {
  auto* exchange = static_cast<Exchange*>(self);
  const std::string_view line(data, size * count);
  exchange->answered_ = true;
  if (line.starts_with("HTTP/")) {  // also after "100 Continue" and after a login at a proxy
    exchange->headers_.clear();
  } else if (const size_t colon = line.find(':'); colon != std::string_view::npos) {
    exchange->headers_.emplace_back(Trim(line.substr(0, colon)), Trim(line.substr(colon + 1)));
  }
  return line.size();
}

size_t Exchange::OnBody(char* data, size_t size, size_t count, void* self) {
  return static_cast<Exchange*>(self)->events_.body({data, size * count}) ? size * count : 0;
}

int Exchange::OnProgress(void* self, int64_t total, int64_t received, int64_t, int64_t sent) {
  auto* exchange = static_cast<Exchange*>(self);
  if (received + sent == exchange->moved_) return 0;
  exchange->moved_ = received + sent;
  exchange->moved_ms_ = TicksMs();
  exchange->events_.progress(received, total, sent);
  return 0;
}

}  // namespace platform::http
