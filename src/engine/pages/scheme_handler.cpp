/*
 * Routes each request of a page to the text, file or mail behind its address. Answer turns away
 * foreign initiators, parses the address and picks one function by its kind. Mail data is loaded
 * in database tasks, while workers unpack texts and build HTML; the shared request travels along
 * through the tasks until a branch answers it. Types of files from mails pass through
 * GetHarmlessType before they are sent.
 */
#include "engine/pages/scheme_handler.h"

#include <algorithm>

#include "engine/pages/foreign_html.h"
#include "engine/pages/harmful_mails.h"
#include "engine/pages/long_text.h"
#include "engine/pages/mail_virtual_part_mapper.h"
#include "engine/pages/meeting_card.h"
#include "engine/pages/page_text.h"
#include "engine/pages/small_pictures.h"
#include "engine/pages/web_ui_data_loader.h"
#include "engine/translation/mail_translator.h"
#include "entity/login_address.h"
#include "entity/visible_text.h"
#include "model/cache/accounts.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/base/worker_pool.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/system/shell.h"
#include "platform/web/scheme_request.h"
#include "shared/json.h"
#include "shared/paths.h"
#include "shared/scheme_url.h"
#include "shared/thread_manager.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/load_mail.h"

namespace qx::internal {
namespace {

using platform::web::SchemeRequestPtr;

constexpr char kHtml[] = "text/html; charset=utf-8";

// Of our own pages. What is not here is no page's business.
std::string GetPageType(const std::string& path) {
  constexpr std::pair<std::string_view, const char*> kTypes[] = {
      {".html", kHtml},
      {".js", "text/javascript; charset=utf-8"},
      {".css", "text/css; charset=utf-8"},
      {".json", "application/json; charset=utf-8"},
      {".svg", "image/svg+xml"},
  };
  const std::string extension = platform::ToLowerAscii(platform::ExtensionOf(path));
  const auto* type = std::ranges::find(kTypes, extension, &std::pair<std::string_view, const char*>::first);
  // Text types of the table name their charset; an extension that is not in it takes the type the
  // platform knows.
  return type == std::end(kTypes) ? platform::GetMimeType(extension) : type->second;
}

// Whatever else a stranger's file says that it is: it never becomes a page of ours.
std::string GetHarmlessType(std::string type, const std::string& name) {
  // Parameters are cut off and case is levelled: "Image/PNG; name=x" becomes "image/png".
  type = platform::ToLowerAscii(type.substr(0, type.find(';')));
  // A type that says nothing gives way to the one the file name suggests, which then has to pass
  // the same checks.
  if (type.empty() || type == "application/octet-stream") type = platform::GetMimeType(platform::ExtensionOf(name));
  const bool harmless =
      type == "text/plain" || type.starts_with("image/") || type.starts_with("audio/") || type.starts_with("video/");
  // Quotes, blanks or line breaks have no place in a type that goes into a response, so one such
  // character makes it plain data.
  const bool plain = type.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789/+-.") == std::string::npos;
  return harmless && plain ? type : "application/octet-stream";
}

void AnswerPage(const SchemeRequestPtr& request, const SchemeUrl& url) {
  // A kept text comes before the archive. It is looked up by the whole address, since its number
  // stands in the query.
  if (const auto text = FindPageText(request->url())) return request->Answer(kHtml, *text);
  auto file = WebUIDataLoader::GetInstance()->LoadFile(url.name);
  if (!file) return request->NotFound();
  request->Answer(GetPageType(url.name), std::move(*file));
}

void AnswerCachedImage(const SchemeRequestPtr& request, const SchemeUrl& url) {
  const std::string folder = shared::GetPath(shared::paths::DIR_IMAGES);
  const std::string path = platform::JoinPath(folder, url.name);
  // The name comes from the address, so the joined path must still lie inside the folder. Without
  // a folder there is nothing to compare with.
  if (folder.empty() || !platform::IsInside(path, folder) || !platform::PathExists(path)) return request->NotFound();
  request->AnswerFile(GetHarmlessType({}, path), path);
}

// Callers come from a database task as well as straight from Answer, so looking at the file is
// left to a worker. A wish for a small size counts only for pictures.
void AnswerForeignFile(const SchemeRequestPtr& request, const std::string& type, const std::string& path, int edge) {
  if (path.empty()) return request->NotFound();
  if (edge > 0 && type.starts_with("image/")) return AnswerSmallPicture(request, path, edge);
  platform::WorkerPool::Post([request, type, path] {
    // The page may have gone while the task waited; then nobody needs the file.
    if (request->cancelled()) return;
    platform::PathExists(path) ? request->AnswerFile(type, path) : request->NotFound();
  });
}

void AnswerAttachment(const SchemeRequestPtr& request, const SchemeUrl& url) {
  // url is copied into the task, because the one in Answer is gone by the time this runs.
  shared::PostTaskToDb([request, url] {
    const entity::MailAttachmentPtr part = storage::GetMailAttachments(url.account_id, url.id);
    if (!part) return request->NotFound();
    AnswerForeignFile(request, GetHarmlessType(part->ContentType, part->Name), part->LocalPath, url.image_size);
  });
}

void AnswerVirtualPart(const SchemeRequestPtr& request, const SchemeUrl& url) {
  std::string path;
  if (!MailVirtualPartMapper::GetInstance()->GetPath(url.id, &path)) return request->NotFound();
  // A local file brings no type of its own, so its name alone decides.
  AnswerForeignFile(request, GetHarmlessType({}, path), path, url.image_size);
}

void AnswerMailBody(const SchemeRequestPtr& request, const SchemeUrl& url) {
  const bool ahead = request->url().ends_with("?ahead=1");
  shared::PostTaskToDb([request, url, ahead] {
    const std::shared_ptr<entity::Mail> mail = storage::LoadCompressedMail(url.account_id, url.id);
    if (!mail) return request->NotFound();
    // The database task only loads the compressed mail; unpacking and building HTML happen on a
    // worker, so that a long mail does not hold up other database tasks.
    platform::WorkerPool::Post([request, ahead, mail] {
      if (request->cancelled()) return;
      storage::UnpackTexts(mail.get());
      std::string document = MakeBodyDocument(*mail, ahead);
      // The page would have no time for who reads another mail meanwhile.
      constexpr size_t kLongText = 512 * 1024;
      // A body asked for ahead is refused above 524288 bytes; asked for without "?ahead=1", the
      // same body is answered.
      const bool waits = ahead && document.size() > kLongText;
      document.empty() || waits ? request->NotFound() : request->Answer(kHtml, std::move(document));
    });
  });
}

// A text that has still to come is asked for again then.
bool HasText(const entity::Mail& mail) {
  const auto is_missing = [](const entity::MailContentPtr& text) { return !text->OrigBody; };
  // One visible text is enough even if other parts are missing. A mail without any contents passes
  // too, since none is missing.
  return std::ranges::none_of(mail.contents, is_missing) || !entity::GetVisibleTexts(mail.contents).empty();
}

// Written from the last step to the first: the mail is loaded, shorten cuts its texts on a worker,
// translate hands them on, and answer builds the document. Each step may end the request as not
// found.
void AnswerTranslatedBody(const SchemeRequestPtr& request, const SchemeUrl& url) {
  const auto translate = [request](const std::shared_ptr<entity::Mail>& mail, bool is_cut) {
    const auto answer = [=](const shared::ErrorPtr& error, const MailTranslator::Results& results) {
      // The error is looked at first, since results.back() needs at least one result.
      if (error || !results.back()) return request->NotFound();
      platform::WorkerPool::Post(
          [=, text = results.back()] { request->Answer(kHtml, MakeTranslatedDocument(*mail, *text, is_cut)); });
    };
    if (!MailTranslatorRegistry::GetInstance()->Translate(*mail, answer)) request->NotFound();
  };
  const auto shorten = [=](const std::shared_ptr<entity::Mail>& mail) {
    if (!mail || !HasText(*mail)) return request->NotFound();
    // The texts are cut in the mail itself, so the translator and the document both see the short
    // form; is_cut lets the document know.
    platform::WorkerPool::PostForResult([mail] { return ShortenTexts(mail.get()); },
                                        [=](bool is_cut) { translate(mail, is_cut); });
  };
  storage::LoadFullMail({url.account_id, url.id}, shorten);
}

void AnswerMeeting(const SchemeRequestPtr& request, const SchemeUrl& url) {
  const cache::AccountConfigPtr account = cache::GetAccountConfig(url.account_id);
  if (!account) return request->NotFound();
  // Without a setting the clock has 24 hours. The card wants the opposite flag, hence the negation
  // when it is passed on.
  const bool whole_days = shared::JsonRead(config::GetAppString("CalendarSetting")).Get("Is24HoursFormat", true);
  // The addresses are taken from the account before the task is posted, so the database task does
  // not touch the account cache.
  shared::PostTaskToDb([request, url, addresses = entity::GetOwnAddresses(*account), whole_days] {
    std::string card = LoadMeetingCard(url.account_id, url.id, addresses, !whole_days);
    card.empty() ? request->NotFound() : request->Answer("application/json; charset=utf-8", std::move(card));
  });
}

void Answer(const SchemeRequestPtr& request) {
  // A request without an initiator is let through; any other has to come from our own pages. This
  // is checked before the address is even parsed.
  if (!request->initiator().empty() && request->initiator() != "quorvane://webui") return request->Denied();
  const std::optional<SchemeUrl> url = ParseSchemeUrl(request->url());
  if (!url) return request->NotFound();
  // A kind without a case here would leave its request unanswered.
  switch (url->kind) {
    case SchemeUrlKind::kPage:
      return AnswerPage(request, *url);
    case SchemeUrlKind::kImageCache:
      return AnswerCachedImage(request, *url);
    case SchemeUrlKind::kMailContent:
      return AnswerMailBody(request, *url);
    case SchemeUrlKind::kMailPart:
      return AnswerAttachment(request, *url);
    case SchemeUrlKind::kVirtualPart:
      return AnswerVirtualPart(request, *url);
    case SchemeUrlKind::kMailCalendar:
      return AnswerMeeting(request, *url);
    case SchemeUrlKind::kTranslatedContent:
      return AnswerTranslatedBody(request, *url);
    case SchemeUrlKind::kNone:
    case SchemeUrlKind::kMailInfo:
      return request->NotFound();
  }
}

}  // namespace

void SchemeHandlerFactory::Install() {
  // Loaded before the handler is set, so that no request is answered ahead of it.
  HarmfulMails::GetInstance()->Load();
  platform::web::SetSchemeHandler(Answer);
}

}  // namespace qx::internal
