/*
 * Makes the profiles that pages run on, with their settings, user agent, cookies and spell
 * checking. MakeOwnProfile builds the named ones, which refuse cookies; MakePrivateProfile builds
 * nameless ones, whose cookies are copied into a list so that GetCookies can answer at once. A
 * Profile stands in the shared Engine's list as long as it lives. Through that list DeleteProfiles
 * ends the engine's part while owners may still hold the rest; after that GetProfile gives null,
 * and SetSpellCheck and AddCookies do nothing.
 */
#include <QFileInfo>
#include <QFontDatabase>
#include <QNetworkCookie>
#include <QWebEngineCookieStore>
#include <QWebEngineProfile>
#include <QWebEngineSettings>

#include "platform/files/path.h"
#include "platform/web/browser/engine.h"

namespace platform::web {

class internal::Profile final : public WebProfile {
 public:
  explicit Profile(std::unique_ptr<QWebEngineProfile> made) : profile(std::move(made)) {
    GetEngine().profiles.push_back(this);
  }
  ~Profile() override { std::erase(GetEngine().profiles, this); }

  void SetSpellCheck(bool on, const std::vector<std::string>& languages) override;
  void AddCookies(const std::string& url, const std::string& cookie_header) override;
  std::vector<std::string> GetCookies(const std::string& url) const override;

  // Has to stay declared before the profile, so that it is destroyed after it: the store's signals
  // write here through a bare pointer.
  QList<QNetworkCookie> cookies;               // the engine's store answers later; this follows it
  std::unique_ptr<QWebEngineProfile> profile;  // null after StopEngine
};

namespace {

void Configure(QWebEngineProfile* profile) {
  profile->setHttpAcceptLanguage(QString::fromStdString(internal::GetEngine().options.accept_language));
  QWebEngineSettings* settings = profile->settings();
  // Nothing is handed to the desktop behind our back.
  settings->setUnknownUrlSchemePolicy(QWebEngineSettings::DisallowUnknownUrlSchemes);
  // With FocusOnNavigationEnabled a page that loads would take the focus from whatever has it, and
  // with NavigateOnDropEnabled something dropped could replace the page.
  for (auto off : {QWebEngineSettings::ErrorPageEnabled, QWebEngineSettings::PluginsEnabled,
                   QWebEngineSettings::PdfViewerEnabled, QWebEngineSettings::FocusOnNavigationEnabled,
                   QWebEngineSettings::JavascriptCanOpenWindows, QWebEngineSettings::HyperlinkAuditingEnabled,
                   QWebEngineSettings::DnsPrefetchEnabled, QWebEngineSettings::AutoLoadIconsForPage,
                   QWebEngineSettings::NavigateOnDropEnabled, QWebEngineSettings::LocalContentCanAccessFileUrls}) {
    settings->setAttribute(off, false);
  }
  settings->setAttribute(QWebEngineSettings::PlaybackRequiresUserGesture, true);
  // Otherwise WebRTC could tell a page the machine's addresses in the local network.
  settings->setAttribute(QWebEngineSettings::WebRTCPublicInterfacesOnly, true);
  // A mail that asks for any font without serifs gets that of our pages, or its Latin words stand out of the Chinese.
  const QString face = QStringLiteral("Noto Sans CJK SC");
  // Leaves the whole function, so settings that have nothing to do with fonts belong above this
  // line.
  if (!QFontDatabase::hasFamily(face)) return;
  // Most Chinese mails name a single font, which is not here: then the standard one is taken.
  for (const auto kind : {QWebEngineSettings::SansSerifFont, QWebEngineSettings::StandardFont}) {
    settings->setFontFamily(kind, face);
  }
}

// A token "Foo/1" ends up between the Chrome and the Safari part. The plain agent must contain
// "Safari", or insert() throws.
std::string MakeOwnUserAgent(const std::string& token) {
  std::string agent = PlainUserAgent();
  if (!token.empty()) agent.insert(agent.find("Safari"), token + " ");
  return agent;
}

// A domain ".a.test" fits the hosts "a.test" and "x.a.test" but not "ba.test"; without the dot
// only the very same host fits. Both paths get a closing slash, so a cookie for "/app" goes to
// "/app" and "/app/x" but not to "/apple".
bool IsSentTo(const QNetworkCookie& cookie, const QUrl& url) {
  const QString domain = cookie.domain(), host = url.host();
  const bool host_fits = domain.startsWith(u'.') ? host == domain.mid(1) || host.endsWith(domain) : host == domain;
  QString folder = cookie.path();
  if (!folder.endsWith(u'/')) folder += u'/';
  return host_fits && (url.path() + u'/').startsWith(folder) &&
         (!cookie.isSecure() || url.scheme() == QStringLiteral("https"));
}

}  // namespace

// Reads the options from the Engine, so they have to be stored there first, as Start does. An
// empty folder leaves the engine's default place.
std::shared_ptr<WebProfile> internal::MakeOwnProfile(const std::string& name) {
  const EngineOptions& options = GetEngine().options;
  auto profile = std::make_unique<QWebEngineProfile>(QString::fromStdString(name));
  Configure(profile.get());
  // Two profiles never share a folder.
  if (!options.cache_folder.empty()) {
    profile->setCachePath(QString::fromStdString(JoinPath(options.cache_folder, name)));
  }
  if (!options.data_folder.empty()) {
    profile->setPersistentStoragePath(QString::fromStdString(JoinPath(options.data_folder, name)));
  }
  profile->setPersistentCookiesPolicy(QWebEngineProfile::NoPersistentCookies);
  // Pictures in mails would follow the reader from mail to mail.
  profile->cookieStore()->setCookieFilter([](const QWebEngineCookieStore::FilterRequest&) { return false; });
  profile->setHttpUserAgent(QString::fromStdString(MakeOwnUserAgent(options.product_token)));
  AddSchemeHandler(profile.get());
  return std::make_shared<Profile>(std::move(profile));
}

// The cast holds because both makers here return nothing but a Profile.
QWebEngineProfile* internal::GetProfile(const WebProfile& profile) {
  return static_cast<const Profile&>(profile).profile.get();
}

void internal::DeleteProfiles() {
  // Only empties the entries. They leave the list when their owners let go of them, so the loop
  // does not change what it walks through.
  for (Profile* each : GetEngine().profiles) each->profile.reset();
}

// Without a name the engine's profile is off the record: cookies and cache stay in memory. An
// empty user agent means the plain one, without the product token.
std::shared_ptr<WebProfile> internal::MakePrivateProfile(const std::string& user_agent) {
  auto made = std::make_shared<Profile>(std::make_unique<QWebEngineProfile>());
  QWebEngineProfile* profile = made->profile.get();
  Configure(profile);
  profile->setHttpUserAgent(QString::fromStdString(user_agent.empty() ? PlainUserAgent() : user_agent));
  QWebEngineCookieStore* store = profile->cookieStore();
  // A cookie that is set anew is reported as added, so the old one with the same name, domain and
  // path goes first, or GetCookies would give both. The pointer is bare because a shared one would
  // make the profile keep itself alive; the connection ends with the store.
  QObject::connect(store, &QWebEngineCookieStore::cookieAdded, store, [own = made.get()](const QNetworkCookie& added) {
    own->cookies.removeIf([&](const QNetworkCookie& old) { return old.hasSameIdentifier(added); });
    own->cookies.append(added);
  });
  QObject::connect(store, &QWebEngineCookieStore::cookieRemoved, store,
                   [own = made.get()](const QNetworkCookie& removed) {
                     own->cookies.removeIf([&](const QNetworkCookie& old) { return old.hasSameIdentifier(removed); });
                   });
  return made;
}

// Languages without a dictionary file in the folder are dropped: of "de" and "fr" with only
// "de.bdic" there, "de" remains. If none remains, checking is off whatever the caller wants.
void internal::Profile::SetSpellCheck(bool on, const std::vector<std::string>& languages) {
  if (!profile) return;
  QStringList known;
  const QString folder = QString::fromStdString(internal::GetEngine().options.dictionary_folder);
  for (const std::string& language : languages) {
    const QString name = QString::fromStdString(language);
    if (!folder.isEmpty() && QFileInfo::exists(folder + u'/' + name + QStringLiteral(".bdic"))) known.append(name);
  }
  profile->setSpellCheckLanguages(known);
  profile->setSpellCheckEnabled(on && !known.isEmpty());
}

// Takes the form of a Cookie header: "a=1; b=x=y" gives a with "1" and b with "x=y", as only the
// first sign divides. Parts without a sign are skipped. GetCookies knows the new ones only once
// the store has reported them.
void internal::Profile::AddCookies(const std::string& url, const std::string& cookie_header) {
  if (!profile) return;
  const QUrl origin(QString::fromStdString(url));
  for (const QByteArray& part : QByteArray::fromStdString(cookie_header).split(';')) {
    const qsizetype sign = part.indexOf('=');
    if (sign < 0) continue;
    QNetworkCookie cookie(part.left(sign).trimmed(), part.mid(sign + 1).trimmed());
    cookie.setPath(QStringLiteral("/"));
    profile->cookieStore()->setCookie(cookie, origin);
  }
}

// Looks only at the copied list, so it gives nothing for own profiles, which do not fill it.
// Expiry is not checked here: a cookie counts until the store reports it removed.
std::vector<std::string> internal::Profile::GetCookies(const std::string& url) const {
  const QUrl address(QString::fromStdString(url));
  std::vector<std::string> found;
  for (const QNetworkCookie& cookie : cookies) {
    if (IsSentTo(cookie, address)) found.push_back((cookie.name() + '=' + cookie.value()).toStdString());
  }
  return found;
}

}  // namespace platform::web
