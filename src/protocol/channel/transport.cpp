/*
 * Takes one connection from the address lookup through connecting, the proxy if there is one, and
 * the key exchange to the open state, then moves units both ways. Received bytes go from DidRead
 * to Negotiate or TakeUnits, depending on the state; what is sent is gathered by Write and leaves
 * in WriteGathered. Fail and Break close the connection before they tell the user. The user may
 * destroy the object in that call, so nothing touches a member after it unless a weak token has
 * been checked.
 */
#include "protocol/channel/transport.h"

#include "platform/base/log.h"
#include "platform/base/task_runner.h"
#include "platform/base/time.h"
#include "protocol/channel/channel_key.h"
#include "protocol/channel/key_store.h"
#include "protocol/channel/pu_io_dispatcher.h"
#include "shared/service_settings.h"

namespace xqp {
namespace {

// Each step gets its own, so a slow lookup followed by a slow connect can take 120 seconds. What
// comes after falls under the read timeout.
constexpr int64_t kStepMs = 60'000;  // to find an address, to connect
constexpr size_t kKeySize = 16;
constexpr uint16_t kKeyAccepted = 100, kKeyUnknown = 496;
// With the first try, that makes up to four key exchanges on one connection.
constexpr int kMostKeyUpdates = 3;

}  // namespace

void IdleTimer::Start(int64_t ms, platform::Task expired) {
  ms_ = ms;
  expired_ = std::move(expired);
  last_ = platform::TicksMs();
  Wait();
}

// Only notes the time, which is cheap enough for each read. With 60 s from 0 and a restart at 45
// s, the timer still fires at 60, finds 45 s left and waits until 105.
void IdleTimer::Restart() {
  last_ = platform::TicksMs();
}

void IdleTimer::Wait() {
  const int64_t left = last_ + ms_ - platform::TicksMs();
  // The task is moved out first, so it does not lie in the object it may destroy.
  if (left <= 0) return std::exchange(expired_, {})();  // it may destroy this object
  timer_.Start(left, [this] { Wait(); });
}

Transport::Transport(KeyStore* keys, ChannelConfig config, User* user)
    : keys_(keys), config_(std::move(config)), user_(user) {}

void Transport::Open() {
  FindAddress(config_.proxy ? config_.proxy->server : config_.host);
}

void Transport::FindAddress(const std::string& host) {
  if (platform::IsIpAddress(host)) return Connect(host);
  connecting_.Start(kStepMs, [this] {
    LOG(WARNING) << "DNS timeout in channel to " << config_.host;
    Fail(kDnsFailed);
  });
  platform::ResolveHost(host, weak_.Bind([this](const auto& addresses) { DidFindAddress(addresses); }));
}

void Transport::DidFindAddress(const std::vector<platform::HostAddress>& addresses) {
  // The lookup may answer after its timeout or after Close, while the object still exists.
  if (IsClosed()) return;
  const platform::HostAddress* chosen = nullptr;
  for (const platform::HostAddress& address : addresses) {
    // The first IPv4 address wins, and without one the first of all: from v6 A, v4 B, v4 C it
    // takes B.
    if (!chosen || (chosen->is_ipv6 && !address.is_ipv6)) chosen = &address;
  }
  if (chosen) return Connect(chosen->text);
  LOG(ERROR) << "No address for the channel to " << config_.host;
  Fail(kDnsFailed);
}

void Transport::Connect(const std::string& address) {
  // With a proxy this tells of the way to the proxy, not to the server.
  is_ipv6_ = address.find(':') != address.npos;
  connecting_.Start(kStepMs, [this] {
    LOG(WARNING) << "Connect timeout in channel to " << config_.host;
    Fail(kConnectTimedOut);
  });
  stream_.Connect(address, config_.proxy ? config_.proxy->port : config_.port,
                  [this](const std::string& error) { DidConnect(error); });
}

void Transport::DidConnect(const std::string& error) {
  connecting_.Stop();
  if (!error.empty()) {
    LOG(ERROR) << "Connect" << (config_.proxy ? " PROXY" : "") << " `" << error << "`, server: [" << config_.host
               << "]:" << config_.port;
    return Fail(config_.proxy ? kProxyRefused : kTcpFailed);
  }
  // Runs from here on, so it also limits the proxy's answers and the key exchange. Break reports a
  // timeout there as kKeyExchangeFailed.
  reading_.Start(config_.read_timeout_ms, [this] {
    VLOG(2) << "Read timeout in channel to " << config_.host;
    Break(kTimedOut);
  });
  stream_.StartReading([this](std::string_view data, const std::string& error) { DidRead(data, error); });
  if (!config_.proxy) return ExchangeKeys();
  state_ = State::kNegotiating;
  negotiation_.emplace(*config_.proxy, config_.host, config_.port);
  std::string request = negotiation_->Begin();
  if (request.empty()) return Fail(kProxyRefused);
  Write(request, std::nullopt);
}

void Transport::Negotiate(std::string_view data) {
  using Result = ProxyNegotiation::Result;
  // An answer may come in pieces, so the bytes are kept until Take can use them.
  proxy_answer_ += data;
  while (true) {
    std::string request;
    switch (negotiation_->Take(&proxy_answer_, &request)) {
      case Result::kRefused:
        return Fail(kProxyRefused);
      case Result::kDone:
        return ExchangeKeys();  // nothing can have come from the server, which waits for us
      case Result::kWait:
        // No request means that more bytes are needed. After sending one the loop goes on, since
        // the buffer may already hold the next answer.
        if (request.empty()) return;
        Write(request, std::nullopt);
    }
  }
}

// Makes a new AES key for each try and sends it encrypted with the session key, in a unit that is
// itself in the clear. Both directions use that key afterwards.
void Transport::ExchangeKeys() {
  state_ = State::kExchangingKeys;
  const auto key = keys_->session_key();
  const platform::crypto::Aes aes = {.key = platform::crypto::RandomBytes(kKeySize),
                                     .iv = shared::GetServiceText("channel.vector")};
  const auto sealed = key ? key->Encrypt(aes.key) : std::nullopt;
  if (!sealed) {
    LOG(ERROR) << "Pubkey encode fail";
    return Fail(kKeyExchangeFailed);
  }
  cipher_.emplace(aes, platform::crypto::Cipher::kEncrypt);
  // Set before the unit leaves, so the decoder is ready for whatever follows.
  decoder_.SetCipher(aes);
  PU unit;
  unit.command = 1;
  unit.AddHeader(ExtHeader::kKeyExchange, HeaderUint32(1));
  unit.AddHeader(ExtHeader::kKeyName, GetKeyName(*key) + std::string(16, '\0'));
  unit.body = *sealed;
  Write(*EncodePU(std::move(unit), nullptr), std::nullopt);
}

void Transport::DidExchangeKeys(const PU& unit) {
  if (unit.status == kKeyAccepted) {
    state_ = State::kOpen;
    return user_->OnConnect(kAcquired);
  }
  // A server that does not know the key sends material for a new one in the body. If the store
  // takes it, the exchange starts over on the same connection.
  if (unit.status == kKeyUnknown && !unit.body.empty() && ++key_updates_ <= kMostKeyUpdates) {
    if (keys_->Update(unit.body)) return ExchangeKeys();
  }
  LOG(ERROR) << "The channel to " << config_.host << " agrees on no key, status " << unit.status.value_or(0);
  Fail(kKeyExchangeFailed);
}

void Transport::DidRead(std::string_view data, const std::string& error) {
  if (data.empty()) {
    if (!error.empty()) LOG(ERROR) << "The channel to " << config_.host << " cannot be read: " << error;
    return Break(error.empty() ? kChannelClosed : kOtherChannelError);
  }
  // Noted before the data is passed on, as the object may be gone afterwards.
  reading_.Restart();
  last_traffic_ = platform::NowMs();
  if (state_ == State::kNegotiating) return Negotiate(data);
  TakeUnits(data);
}

void Transport::TakeUnits(std::string_view data) {
  if (IsClosed()) return;
  std::vector<PU> units;
  // When the data turns bad midway, the units before that point are still delivered, and the
  // connection breaks after them.
  const bool good = decoder_.Add(data, &units);
  const auto alive = weak_.token();
  for (const PU& unit : units) {
    // Looked at anew for each unit: the one that accepts the key and the first sealed one can
    // arrive in the same read.
    if (state_ == State::kExchangingKeys) {
      DidExchangeKeys(unit);
    } else if (unit.sealed) {
      user_->OnUnit(unit);
    } else {  // from somebody in between, who has no key
      LOG(ERROR) << "The channel to " << config_.host << " brings a unit in the clear";
      return Break(kUndecodable);
    }
    if (alive.expired() || IsClosed()) return;
  }
  if (!good) Break(kUndecodable);
}

bool Transport::SendPU(PU unit) {
  if (state_ != State::kOpen) return false;
  // Read now, because the unit is moved away in the next line.
  const uint16_t serial_id = unit.serial_id;
  auto bytes = EncodePU(std::move(unit), &*cipher_);
  if (!bytes) return false;
  // Sending counts as activity, so the answer gets the full read timeout.
  reading_.Restart();
  last_traffic_ = platform::NowMs();
  Write(*bytes, serial_id);
  return true;
}

void Transport::Write(const std::string& bytes, std::optional<uint16_t> serial_id) {
  // Posted only for the first piece of a batch: three units sent in one turn make one write that
  // carries three serial ids. After an early flush the posted task may find nothing, which does no
  // harm.
  if (gathered_.empty()) platform::TaskRunner::Current()->Post(weak_.Bind([this] { WriteGathered(); }));
  gathered_ += bytes;
  if (serial_id) gathered_units_.push_back(*serial_id);
  constexpr size_t kMuch = 64 * 1024;  // a slow line has to take each piece before the timeout
  if (gathered_.size() >= kMuch) WriteGathered();
}

void Transport::WriteGathered() {
  if (gathered_.empty()) return;
  // The timer starts with the first write under way. Later ones leave it running, and DidWrite
  // restarts it as each is done.
  if (writes_++ == 0) {
    writing_.Start(config_.write_timeout_ms, [this] {
      LOG(WARNING) << "Write timeout in channel to " << config_.host;
      Break(kTimedOut);
    });
  }
  stream_.Write(std::exchange(gathered_, {}), [this, units = std::exchange(gathered_units_, {})](
                                                  const std::string& error) { DidWrite(units, error); });
}

void Transport::DidWrite(const std::vector<uint16_t>& serial_ids, const std::string& error) {
  if (!error.empty()) {
    LOG(ERROR) << "The channel to " << config_.host << " cannot be written: " << error;
    return Break(kOtherChannelError);
  }
  writing_.Restart();
  if (--writes_ == 0) writing_.Stop();
  const auto alive = weak_.token();
  for (const uint16_t serial_id : serial_ids) {
    user_->OnWriteDone(serial_id);
    if (alive.expired() || IsClosed()) return;
  }
}

void Transport::Fail(int32_t acquire_code) {
  Close();
  user_->OnConnect(acquire_code);
}

void Transport::Break(int32_t channel_error) {
  // Before the channel is open the user waits for OnConnect, not OnError, so the given code is
  // replaced.
  if (state_ != State::kOpen) return Fail(kKeyExchangeFailed);
  Close();
  user_->OnError(channel_error);
}

bool Transport::IsStale() const {
  return state_ == State::kOpen && platform::NowMs() - last_traffic_ > config_.read_timeout_ms;
}

void Transport::Close() {
  // Has to precede closing the stream. It may also start the write timer, so the timers are
  // stopped last.
  WriteGathered();  // a last word, such as a logout
  state_ = State::kClosed;
  stream_.Close();
  connecting_.Stop();
  reading_.Stop();
  writing_.Stop();
}

}  // namespace xqp
