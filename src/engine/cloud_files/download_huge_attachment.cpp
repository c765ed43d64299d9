/*
 * Fetches a large attachment through its link and moves it to the chosen place. Run reads the link
 * from storage, Convert trades it at a web service for an address and a cookie, and FetchPiece and
 * DidWrite then take turns until the part file is whole. Between them offset_ is both the length
 * written so far and the start of the next range. Success, failure and cancelling all end in
 * Finish, which tells the listeners. The scheduler keeps one flow for a key and remembers where
 * finished files went.
 */
#include "engine/cloud_files/download_huge_attachment.h"

#include <algorithm>

#include "engine/frame/flow_manager.h"
#include "entity/account_traits.h"
#include "entity/mail_attachment.h"
#include "model/cache/accounts.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/crypto/crypto.h"
#include "platform/files/file.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/files/saved_files.h"
#include "platform/http/url.h"
#include "protocol/rorav/token_manager.h"
#include "shared/json.h"
#include "shared/service_settings.h"
#include "shared/thread_manager.h"
#include "shared/url_text.h"
#include "storage/mail/attachment_provider.h"

namespace qx {
namespace {

constexpr const char* kDomain = "DownloadAttach";
// 4194304 bytes. It is the length of a range and the limit of its body, and a response that
// announces more shows that the server ignored the range.
constexpr int64_t kPieceSize = 4 << 20;

// `found` is false if the attachment is missing or is of another kind. An entry with an empty link
// is still found, and Run reports that with a different code. Runs on QX_DB.
std::string FindLink(const HugeAttachKey& key, bool* found) {
  const entity::AttachmentPtr attachment = storage::GetMailAttachments(key.account_id, key.attachment_id);
  const auto* const huge = dynamic_cast<const entity::HugeMailAttachment*>(attachment.get());
  *found = huge;
  return huge ? huge->HudgeAttachUrl : "";
}

// Its name tells which link it belongs to.
std::string MakePartPath(const std::string& path, const std::string& link) {
  // If the hash begins with 0123abcd, a.zip gets the part file .a.zip-0123abcd.part in the same
  // folder. The same link finds its bytes again, while another link for the same place does not
  // continue a foreign part.
  const std::string mark = platform::crypto::ToHex(platform::crypto::Hash(platform::crypto::HashKind::kMd5, link));
  return platform::JoinPath(platform::FolderOf(path), "." + platform::NameOf(path) + "-" + mark.substr(0, 8) + ".part");
}

bool WritePiece(const std::string& path, int64_t offset, const std::string& data) {
  if (!platform::CreateFolder(platform::FolderOf(path))) return false;
  platform::File file;
  // Only the first piece opens with kCreate; later ones update the file that holds the pieces
  // before them. A failing Close counts as a failed write.
  return file.Open(path, offset == 0 ? platform::File::kCreate : platform::File::kUpdate) &&
         file.WriteAt(offset, data) && file.Close();
}

// The setting may be a bare host, which matches with any port, or host:port, which matches that
// port alone. With an empty setting or a link that does not parse the answer is false, and no
// cookie is sent.
bool NeedsSession(const std::string& link) {
  const std::string host = shared::GetServiceText("huge_attachment_host");
  const auto url = platform::http::Url::Parse(link);
  return url && !host.empty() && (url->host() == host || url->host() + ":" + std::to_string(url->port()) == host);
}

// Of "bytes 0-99/1000". 0: it does not say, or the piece begins elsewhere than it should.
int64_t ReadTotal(const std::string& range, int64_t begin) {
  const size_t slash = range.find('/');
  // The dash belongs to the comparison: without it, a begin of 41 would accept "bytes 419-". For
  // begin 4194304, "bytes 4194304-8388607/10000000" gives 10000000, and a total of "*" gives 0.
  const bool begins_there = range.starts_with("bytes " + std::to_string(begin) + "-");
  return begins_there && slash != range.npos ? std::strtoll(range.c_str() + slash + 1, nullptr, 10) : 0;
}

}  // namespace

DownloadHugeAttachmentFlow::DownloadHugeAttachmentFlow(const HugeAttachKey& key, std::string save_path)
    : key_(key), save_path_(std::move(save_path)) {}

// Empty callbacks are left out, so Report and Finish can call what is in the lists without a
// check.
void DownloadHugeAttachmentFlow::AddListeners(HugeAttachFinishCallback finish, HugeAttachProgressCallback progress) {
  if (finish) finish_.push_back(std::move(finish));
  if (progress) progress_.push_back(std::move(progress));
}

void DownloadHugeAttachmentFlow::Run() {
  LOG(INFO) << "DownloadHugeAttachment Run. Account " << key_.account_id << " Attach id: " << key_.attachment_id;
  const auto did_load = [this](const std::pair<bool, std::string>& result) {
    if (!result.first) return Fail(3, "Calculate md5 failed");
    if (result.second.empty()) return Fail(0, "Huge attach url is empty!");
    part_path_ = MakePartPath(save_path_, result.second);
    PrepareCookie(result.second);
  };
  // The key is copied because the task runs on another thread. If posting fails no result will
  // come, so the flow has to end here.
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [key = key_] {
        bool found = false;
        std::string link = FindLink(key, &found);
        return std::pair(found, std::move(link));
      },
      weak_.Bind(did_load));
  if (!posted) Fail(3, "Calculate md5 failed");
}

// The maker's own file service wants to know who asks; others are told nothing.
void DownloadHugeAttachmentFlow::PrepareCookie(const std::string& link) {
  if (!NeedsSession(link)) return Convert(link, "");
  const auto use = [this, link](const rorav::TokenInfo& token) {
    Convert(link, "BRLN_SESS=" + token.brln_sess_cookie);
  };
  // Any valid token will do, whichever account it belongs to. Only without one is a token
  // requested, for the first account whose type recalls mails; if there is no such account, the
  // link is converted without a cookie.
  for (const auto& [account, token] : rorav::TokenManager::GetInstance()->GetTokens()) {
    if (token && token->IsValid()) return use(*token);
  }
  const std::vector<cache::AccountInfoPtr> accounts = cache::GetAccounts();
  const auto webmail = std::ranges::find_if(
      accounts, [](const auto& account) { return entity::TraitsOf(account->meta.type).recalls_mails; });
  if (webmail == accounts.end()) return Convert(link, "");
  rorav::TokenManager::GetInstance()->GetTokenInfo(
      (*webmail)->meta.id, weak_.Bind([this, link, use](const rorav::TokenInfoPtr& token, const shared::ErrorPtr&) {
        token ? use(*token) : Fail(1, "Convert download url fail.", link);
      }));
}

// Every failure from here until the address is known has code 1 and carries the link as user info.
void DownloadHugeAttachmentFlow::Convert(const std::string& link, const std::string& cookie) {
  const std::string service = shared::GetServiceText("web_services.huge_attachment_links");
  if (service.empty()) return Fail(1, "Convert download url fail.", link);
  request_ = std::make_unique<http::URLRequest>(service + "/urlextract/bigattachment/convert.do", http::Method::kPost);
  request_->SetFetcherSetupCallback([link, cookie](http::Fetcher* fetcher) {
    if (!cookie.empty()) fetcher->AddHeader("Cookie: " + cookie);
    fetcher->SetStayEncrypted(true);
    // The link is encoded because its own & and = would otherwise be read as parts of the form.
    fetcher->SetBody("application/x-www-form-urlencoded", "url=" + shared::PercentEncode(link));
  });
  request_->SetCompletionCallback([this, link](http::Fetcher* fetcher) { DidConvert(link, fetcher); });
  request_->Start();
}

void DownloadHugeAttachmentFlow::DidConvert(const std::string& link, http::Fetcher* fetcher) {
  const shared::Json answer = shared::JsonRead(fetcher->code() == 200 ? fetcher->body() : "");
  // Two codes must be 200: that of the HTTP response and the one inside the JSON, where a missing
  // code counts as 0 and fails.
  if (!answer.IsObject() || answer.Get("code", 0) != 200 || !answer.Get("url", &address_) || address_.empty()) {
    LOG(WARNING) << "A link was not converted, code " << fetcher->code();
    return Fail(1, "Convert download url fail.", link);
  }
  answer.Get("cookie", &cookie_);
  // The patience of DidFetchPiece is counted from here until a first piece is written.
  moved_at_ = platform::TicksMs();
  // The length of the part file decides where to go on: 8388608 bytes from an earlier attempt make
  // the third piece the next one, and no file means 0.
  shared::PostTaskForResult(
      shared::QX_FILE,
      [path = part_path_] {
        const auto part = platform::GetFileInfo(path);
        return part ? part->size : 0;
      },
      weak_.Bind([this](int64_t size) {
        offset_ = size;
        FetchPiece();
      }));
}

void DownloadHugeAttachmentFlow::FetchPiece() {
  request_ = std::make_unique<http::URLRequest>(address_, http::Method::kGet);
  request_->SetFetcherSetupCallback([this](http::Fetcher* fetcher) {
    fetcher->AddHeader("Cookie: " + cookie_);
    // Both ends of a range are included, hence the -1: offset 4194304 asks for 4194304-8388607.
    fetcher->AddHeader("Range: bytes=" + std::to_string(offset_) + "-" + std::to_string(offset_ + kPieceSize - 1));
    fetcher->SetStayEncrypted(true);
    fetcher->SetBodyLimit(kPieceSize);
  });
  request_->SetDownloadProgressCallback([this](http::Fetcher*, int64_t current, int64_t total) {
    // A server that ignores the range announces the whole file, say 10485760 bytes, which is more
    // than a piece. A file that fits into one piece passes here and is handled as a 200 in
    // DidFetchPiece.
    if (std::max(current, total) > kPieceSize) return FetchWhole();  // this server gives no pieces
    // `total` is only that of this response, so the known size of the file is passed on instead.
    Report(offset_ + current, total_);
  });
  request_->SetCompletionCallback([this](http::Fetcher* fetcher) { DidFetchPiece(fetcher); });
  request_->Start();
}

void DownloadHugeAttachmentFlow::DidFetchPiece(http::Fetcher* fetcher) {
  constexpr int64_t kPauseMs = 3000, kPatienceMs = 600'000;
  const int code = fetcher->code();
  if (code == -1) {  // the line
    // Tries again every 3 seconds, until 10 minutes have passed since the last piece was written.
    // The part file stays for a later attempt.
    if (platform::TicksMs() - moved_at_ > kPatienceMs) return Fail(4, "Download attachment failed");
    return retry_.Start(kPauseMs, [this] { FetchPiece(); });
  }
  // Starting again at 0 makes WritePiece create the file anew. The check of offset_ prevents a
  // loop: a 416 for the very first range is a failure.
  if (code == 416 && offset_ > 0) {  // what is here belongs to no such file
    offset_ = 0;
    return FetchPiece();
  }
  if (code != 200 && code != 206) return FailToFetch(code);
  std::string data = fetcher->TakeBody();
  const auto length = static_cast<int64_t>(data.size());
  // A 200 carries the file from its beginning, whatever range was asked for, so it must be written
  // at 0 and its length is the total. A 206 at 8388608 with 1611392 bytes of 10000000 is the last
  // piece.
  if (code == 200) offset_ = 0;
  total_ = code == 200 ? length : ReadTotal(fetcher->GetHeader("Content-Range"), offset_);
  // Without a total or with another beginning, nobody knows where these bytes belong.
  if (code == 206 && total_ <= 0) return FetchWhole();
  // An empty piece would leave offset_ where it is, and the same range would be requested forever.
  // An empty file that came with a 200 has total 0 and goes on.
  if (length == 0 && offset_ < total_) return Fail(4, "Download attachment failed");
  // The next piece is requested only after this write, so offset_ still has the value that
  // DidWrite adds the length to.
  shared::PostTaskForResult(
      shared::QX_FILE,
      [path = part_path_, offset = offset_, data = std::move(data)] { return WritePiece(path, offset, data); },
      weak_.Bind([this, length](bool ok) { DidWrite(ok, length); }));
}

void DownloadHugeAttachmentFlow::DidWrite(bool ok, int64_t length) {
  if (!ok) {
    DeletePart();  // the disk is full, and others need it
    return Fail(4, "Download attachment failed");
  }
  moved_at_ = platform::TicksMs();
  offset_ += length;
  Report(offset_, total_);
  offset_ < total_ ? FetchPiece() : PutIntoPlace();
}

// The way for servers without usable ranges: one request that goes straight into the part file,
// with no body limit. A broken line is not waited for here; anything but 200 goes to FailToFetch.
void DownloadHugeAttachmentFlow::FetchWhole() {
  request_ = std::make_unique<http::URLRequest>(address_, http::Method::kGet);
  request_->SetFetcherSetupCallback([this](http::Fetcher* fetcher) {
    fetcher->AddHeader("Cookie: " + cookie_);
    fetcher->SetStayEncrypted(true);
    fetcher->SaveTo(part_path_);
  });
  request_->SetDownloadProgressCallback(
      [this](http::Fetcher*, int64_t current, int64_t total) { Report(current, total); });
  request_->SetCompletionCallback(
      [this](http::Fetcher* fetcher) { fetcher->code() == 200 ? PutIntoPlace() : FailToFetch(fetcher->code()); });
  request_->Start();
}

void DownloadHugeAttachmentFlow::PutIntoPlace() {
  const auto move = [from = part_path_, to = save_path_] {
    return platform::SaveForUser(to, [&] { return platform::MovePath(from, to); });
  };
  shared::PostTaskForResult(shared::QX_FILE, move, weak_.Bind([this](bool moved) {
    moved ? Finish(nullptr) : Fail(4, "Download attachment failed");
  }));
}

void DownloadHugeAttachmentFlow::Report(int64_t received, int64_t total) {
  received_ = received;
  total_ = total;
  // Walks over a copy, because a callback may add a listener and so change progress_.
  for (const HugeAttachProgressCallback& progress : std::vector(progress_)) {
    progress(key_.attachment_id, received, total);
  }
}

void DownloadHugeAttachmentFlow::DeletePart() {
  // The path is empty until the link is known; before that there is nothing to delete.
  if (part_path_.empty()) return;
  shared::PostTaskToFile([path = part_path_] { platform::DeletePath(path, false); });
}

// The request goes first, so that it does not write to the part file any longer. Unlike most
// failures, this leaves nothing to continue from.
void DownloadHugeAttachmentFlow::Abort(const shared::ErrorPtr& error) {
  request_.reset();
  DeletePart();
  Finish(error);
}

// With 404 or 410 the part can never be completed, so it is deleted and the listeners get the code
// that tells them not to retry. After other codes it stays for the next attempt.
void DownloadHugeAttachmentFlow::FailToFetch(int http_code) {
  if (http_code != 404 && http_code != 410) return Fail(4, "Download attachment failed");
  DeletePart();
  Fail(kHugeFileDeleted, "The server no longer has the file");
}

void DownloadHugeAttachmentFlow::Fail(uint32_t code, const char* description, std::string user_info) {
  Finish(std::make_shared<shared::Error>(shared::Error::kLogic, code, kDomain, description, std::move(user_info)));
}

void DownloadHugeAttachmentFlow::Finish(const shared::ErrorPtr& error) {
  LOG(INFO) << "Huge attachment : download finish.";
  if (error) LOG(WARNING) << "With error occurred: code " << error->code << ", " << error->description;
  retry_.Stop();
  request_.reset();
  // The list is moved out before anyone is told, so a listener cannot change what the loop walks
  // over, and none is called twice.
  const auto finish = std::exchange(finish_, {});
  Complete();
  for (const HugeAttachFinishCallback& tell : finish) tell(key_.attachment_id, save_path_, error);
}

void DownloadHugeAttachFlowScheduler::Download(const HugeAttachKey& key, const std::string& save_path,
                                               HugeAttachFinishCallback finish, HugeAttachProgressCallback progress) {
  DownloadHugeAttachmentFlow* const running = flows_.Find(key);
  if (running) return running->AddListeners(std::move(finish), std::move(progress));
  auto* const flow = flows_.Add(key, std::make_shared<DownloadHugeAttachmentFlow>(key, save_path));
  // Added before the caller's own listener, so GetSavedPath already knows the path when that one
  // is called.
  const auto remember = [this, key](int64_t, const std::string& path, const shared::ErrorPtr& error) {
    if (!error) saved_[key] = path;
  };
  flow->AddListeners(remember, {});
  flow->AddListeners(std::move(finish), std::move(progress));
  // Comes after the listeners, since Run can fail at once and Finish tells only those it has.
  flow->Run();
}

bool DownloadHugeAttachFlowScheduler::AddListener(const HugeAttachKey& key, HugeAttachFinishCallback finish) {
  DownloadHugeAttachmentFlow* const running = flows_.Find(key);
  if (running) running->AddListeners(std::move(finish), {});
  return running;
}

void DownloadHugeAttachFlowScheduler::Cancel(const HugeAttachKey& key) {
  if (auto* const flow = flows_.Find(key)) {
    // The error has code 0 but is not null, so listeners do not take a cancelled download for a
    // saved one.
    flow->Abort(std::make_shared<shared::Error>(shared::Error::kNone, 0, kDomain, "cancelled"));
  }
}

std::pair<int64_t, int64_t> DownloadHugeAttachFlowScheduler::GetProgress(const HugeAttachKey& key) const {
  const DownloadHugeAttachmentFlow* const flow = flows_.Find(key);
  // The total comes first. A flow that has reported nothing yet gives -1 for both as well.
  return flow ? flow->progress() : std::pair<int64_t, int64_t>(-1, -1);
}

std::string DownloadHugeAttachFlowScheduler::GetSavedPath(const HugeAttachKey& key) const {
  const auto saved = saved_.find(key);
  return saved == saved_.end() ? "" : saved->second;
}

void DownloadHugeAttachFlowScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  // The aborted flows end with an error, so their listeners do not put a path back into saved_.
  std::erase_if(saved_, [&](const auto& saved) { return saved.first.account_id == account.id; });
  flows_.AbortAccount(account.id, MakeNoAccountError("qx::DownloadHugeAttachFlowScheduler"));
}

DownloadHugeAttachFlowScheduler* GetHugeDownloads() {
  return FlowManager::GetInstance()->Get<DownloadHugeAttachFlowScheduler>();
}

}  // namespace qx
