/*
 * Packs and unpacks strings in memory and writes a file in gzip format. Both directions in memory
 * share one loop, which feeds the input in pieces, lets the output grow and cuts it to what was
 * written. Packing reuses one stream for each thread, while unpacking and the file sets up one for
 * each call.
 */
#include "shared/zlib.h"

#include <zlib.h>

#include <algorithm>

#include "platform/files/file.h"

namespace shared::zlib {
namespace {

// Runs `turn` (deflate or inflate) until the stream ends. The room at least doubles, so long outputs are not copied
// once for each step.
template <class Turn>
bool RunStream(z_stream* stream, std::string_view input, size_t initial, size_t step, size_t limit, std::string* output,
               Turn turn) {
  output->resize(std::min(initial == 0 ? step : initial, limit));
  size_t done = 0;
  int code = Z_OK;
  while (code == Z_OK || code == Z_BUF_ERROR) {
    // With a step of 4095 the room goes from 4095 to 8190 and then 16380, but not beyond `limit`.
    // A full buffer at the limit with the stream still running is a failure.
    if (done == output->size()) {
      if (done >= limit) break;
      output->resize(std::min(done + std::max(step, done), limit));
    }
    // Counters of the library have 32 bits.
    const uInt room = static_cast<uInt>(std::min<size_t>(output->size() - done, 1u << 30));
    const uInt given = static_cast<uInt>(std::min<size_t>(input.size(), 1u << 30));
    stream->next_out = reinterpret_cast<Bytef*>(output->data() + done);
    stream->avail_out = room;
    stream->next_in = reinterpret_cast<Bytef*>(const_cast<char*>(input.data()));
    stream->avail_in = given;
    // Z_FINISH tells the library that no input follows, so it has to wait until the rest fits into
    // one piece.
    code = turn(stream, given == input.size() ? Z_FINISH : Z_NO_FLUSH);
    input.remove_prefix(given - stream->avail_in);
    done += room - stream->avail_out;
    if (code == Z_BUF_ERROR && stream->avail_out > 0) break;  // the input ends too early
  }
  output->resize(code == Z_STREAM_END ? done : 0);
  output->shrink_to_fit();
  return code == Z_STREAM_END;
}

// Setting up a stream takes longer than compressing the text of a usual mail, so each thread keeps one.
class KeptDeflate {
 public:
  KeptDeflate() : ready_(deflateInit(&stream_, 1) == Z_OK) {}
  ~KeptDeflate() {
    if (ready_) deflateEnd(&stream_);
  }
  // The reset drops what the last text left behind, also after a run that broke off. Null: the
  // stream could not be set up.
  z_stream* Use() { return ready_ && deflateReset(&stream_) == Z_OK ? &stream_ : nullptr; }

 private:
  z_stream stream_ = {};
  const bool ready_;
};

}  // namespace

// An empty input is refused. `input` must not point into `output`, which is emptied first.
bool CompressString(std::string_view input, std::string* output) {
  thread_local KeptDeflate kept;
  z_stream* stream = kept.Use();
  output->clear();
  return stream && !input.empty() && RunStream(stream, input, input.size() * 3 / 10, 4095, SIZE_MAX, output, deflate);
}

bool Uncompress(std::string_view input, size_t initial, size_t step, std::string* output, size_t limit) {
  output->clear();
  // With `initial` and `step` both 0 the room would never grow, and the loop would not end.
  if (step == 0 || input.empty()) return false;
  z_stream stream = {};
  if (inflateInit(&stream) != Z_OK) return false;
  const bool ok = RunStream(&stream, input, initial, step, limit, output, inflate);
  inflateEnd(&stream);
  return ok;
}

bool UncompressString(std::string_view input, std::string* output, size_t limit) {
  return Uncompress(input, input.size() * 5, 4095, output, limit);
}

bool GzipFile(const std::string& source, const std::string& target) {
  platform::File from, to;
  if (!from.Open(source, platform::File::kRead) || !to.Open(target, platform::File::kCreate)) return false;
  z_stream stream = {};
  // The 16 on top of the window bits asks for a gzip header and trailer in place of the zlib ones.
  if (deflateInit2(&stream, 9, Z_DEFLATED, MAX_WBITS + 16, 8, Z_DEFAULT_STRATEGY) != Z_OK) return false;
  char input[8192], output[8192];
  bool ok = true;
  // The round that reads 0 bytes is needed, since it finishes the stream; an empty source thus
  // still gives a complete gzip file. A failed read gives a negative count and ends the loop.
  for (int64_t offset = 0, count = 1; ok && count > 0; offset += count) {
    count = from.ReadAt(offset, input, sizeof input);
    ok = count >= 0;
    stream.next_in = reinterpret_cast<Bytef*>(input);
    stream.avail_in = static_cast<uInt>(std::max<int64_t>(count, 0));
    // A full buffer may mean that more output is waiting, so the same input goes on until some
    // room is left over.
    do {
      stream.next_out = reinterpret_cast<Bytef*>(output);
      stream.avail_out = sizeof output;
      deflate(&stream, count > 0 ? Z_NO_FLUSH : Z_FINISH);
      ok = ok && to.Write({output, sizeof output - stream.avail_out});
    } while (ok && stream.avail_out == 0);
  }
  deflateEnd(&stream);
  return to.Close() && ok;
}

}  // namespace shared::zlib
