/*
 * Checks whether the network is down, and shows and compares hosts and paths. The check sets
 * look-ups on the worker pool against a delayed task, and whichever reports first gives the
 * answer. A host is shown label by label: an "xn--" label is decoded, then tested for look-alikes,
 * and stays as it was if either step fails.
 */
#include "shared/net_util.h"

#include <unicode/uidna.h>
#include <unicode/uspoof.h>

#include <algorithm>
#include <memory>
#include <ranges>
#include <utility>

#include "platform/base/ascii.h"
#include "platform/base/exit_manager.h"
#include "platform/base/task_runner.h"
#include "platform/base/worker_pool.h"
#include "platform/http/url.h"
#include "platform/sockets/dns.h"

namespace shared {
namespace {

// There as long as the Internet is.
const std::string kKnownHosts[] = {"www.example.com", "www.debian.org"};

// One shared instance: SetNetProbeForTests replaces what IsNetDisconnection reads from it.
struct Probe {
  NetProbe value{.look_up = [](const std::string& host) { return !platform::LookUpHost(host).empty(); }};
};

bool IsAscii(std::string_view text) {
  return std::ranges::all_of(text, [](unsigned char c) { return c < 0x80; });
}

// Not when it mixes scripts, hides characters, or looks like a name in plain Latin letters.
bool IsSafeToShow(const std::string& label) {
  UErrorCode status = U_ZERO_ERROR;
  const icu::LocalUSpoofCheckerPointer checker(uspoof_open(&status));
  if (U_FAILURE(status)) return false;
  uspoof_setRestrictionLevel(checker.getAlias(), USPOOF_HIGHLY_RESTRICTIVE);
  // ICU calls do nothing once `status` holds an error, so the test at the end covers this call as
  // well.
  if (uspoof_checkUTF8(checker.getAlias(), label.data(), label.size(), nullptr, &status) != 0) return false;
  char look[1024];
  const int size =
      uspoof_getSkeletonUTF8(checker.getAlias(), 0, label.data(), label.size(), look, sizeof look, &status);
  // A skeleton replaces characters by those they look like, so a Cyrillic label with an all-ASCII
  // skeleton could pass for a Latin name. One too long for the buffer sets an error, and its size
  // is then not used.
  return U_SUCCESS(status) && !IsAscii({look, static_cast<size_t>(size)});
}

std::string LabelToUnicode(std::string_view label) {
  if (!platform::EqualsIgnoringCase(label.substr(0, 4), "xn--")) return std::string(label);
  UErrorCode status = U_ZERO_ERROR;
  const icu::LocalUIDNAPointer idna(uidna_openUTS46(UIDNA_CHECK_BIDI | UIDNA_CHECK_CONTEXTJ, &status));
  UIDNAInfo info = UIDNA_INFO_INITIALIZER;
  char text[256];
  const int size =
      uidna_labelToUnicodeUTF8(idna.getAlias(), label.data(), label.size(), text, sizeof text, &info, &status);
  // Faults in the label are reported in `info.errors`, not in `status`, so both are tested.
  if (U_FAILURE(status) || info.errors != 0) return std::string(label);
  const std::string unicode(text, size);
  return IsSafeToShow(unicode) ? unicode : std::string(label);
}

}  // namespace

void IsNetDisconnection(std::function<void(bool down)> done) {
  const auto runner = platform::TaskRunner::Current();
  // Without a loop on this thread `done` is never called.
  if (!runner) return;
  // Both copies of `answer` share one function. The first call takes it out, and the second finds
  // it empty.
  const auto answer = [waiting = std::make_shared<std::function<void(bool)>>(std::move(done))](bool down) {
    if (*waiting) std::exchange(*waiting, nullptr)(down);
  };
  const NetProbe& probe = platform::Lazy<Probe>::Get()->value;
  // The look-up function is copied, so the worker does not touch the shared probe. The first host
  // that is found settles it as "not down".
  platform::WorkerPool::PostForResult([look_up = probe.look_up] { return std::ranges::none_of(kKnownHosts, look_up); },
                                      answer);
  runner->PostDelayed(probe.patience_ms, [answer] { answer(false); });
}

void SetNetProbeForTests(NetProbe probe) {
  platform::Lazy<Probe>::Get()->value = std::move(probe);
}

std::string IdnToUnicode(std::string_view host) {
  std::string shown;
  for (const auto label : std::views::split(host, '.')) shown += LabelToUnicode({label.begin(), label.end()}) + '.';
  // Each label brought a dot, an empty host none. "a.b." keeps its last dot, because the empty
  // label behind it brings another.
  if (!shown.empty()) shown.pop_back();
  return shown;
}

bool IsHostOf(std::string_view host, std::string_view domain) {
  if (domain.empty() || host.size() < domain.size()) return false;
  const size_t above = host.size() - domain.size();
  // For "qq.com", "mail.qq.com" has a dot before the match and passes; "myqq.com" has a "y" there
  // and fails.
  return platform::EqualsIgnoringCase(host.substr(above), domain) && (above == 0 || host[above - 1] == '.');
}

bool KeepsPath(const std::string& url, std::string_view path) {
  const auto parsed = platform::http::Url::Parse(url);
  std::string there = parsed ? parsed->path() : "";
  // For the path "/news", "/en/news/" loses its slash here and then ends in that path.
  if (there.ends_with('/') && !path.ends_with('/')) there.pop_back();
  return there.size() >= path.size() &&
         platform::EqualsIgnoringCase(std::string_view(there).substr(there.size() - path.size()), path);
}

}  // namespace shared
