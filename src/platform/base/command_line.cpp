/*
 * Splits a command line into switches and loose arguments, and writes it back as quoted text.
 * Start, StartFromSystem and Parse all feed their words through AddWord, which sorts them and also
 * keeps them in order in words_, from which Append and ToString work. The line of the process is
 * one shared object that Start replaces.
 */
#include "platform/base/command_line.h"

#include <locale.h>
#include <signal.h>
#include <stdio.h>

namespace platform {
namespace {

CommandLine& Process() {
  // Never deleted, so it can still be read while static objects are destroyed.
  static CommandLine* const line = new CommandLine("");
  return *line;
}

std::string Quote(const std::string& word) {
  if (!word.empty() && word.find_first_of(" \t\n\"") == std::string::npos) return word;
  std::string result = "\"";
  size_t backslashes = 0;
  for (char c : word) {
    if (c == '"') result.append(backslashes + 1, '\\');
    backslashes = c == '\\' ? backslashes + 1 : 0;
    result += c;
  }
  return result.append(backslashes, '\\') + '"';
}

// A backslash counts only before a double quote: an even number of them there halves and leaves the quote its meaning.
std::vector<std::string> Split(std::string_view text) {
  std::vector<std::string> words;
  std::string word;
  bool in_word = false, quoted = false;
  for (size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    if (c == '\\') {
      size_t end = i;
      while (end < text.size() && text[end] == '\\') ++end;
      const size_t count = end - i;
      in_word = true;
      // The loop's own increment then lands on the character after the backslashes, so a quote
      // behind an even number is still handled as a quote.
      i = end - 1;
      if (end == text.size() || text[end] != '"') {
        word.append(count, '\\');
        continue;
      }
      word.append(count / 2, '\\');
      // Three backslashes and a quote give one backslash and a literal quote, which is skipped
      // here so that it does not toggle the quoting.
      if (count % 2 == 1) {
        word += '"';
        i = end;
      }
    } else if (c == '"') {
      quoted = !quoted;
      // Makes "" count as a word, though it adds no characters.
      in_word = true;
    } else if (!quoted && (c == ' ' || c == '\t' || c == '\n' || c == '\r')) {
      if (in_word) words.push_back(std::exchange(word, {}));
      in_word = false;
    } else {
      word += c;
      in_word = true;
    }
  }
  if (in_word) words.push_back(std::move(word));
  return words;
}

}  // namespace

void CommandLine::Start(int argc, const char* const* argv) {
  // Without a UTF-8 locale names in archives end at their first Chinese character.
  setlocale(LC_CTYPE, "C.UTF-8");
  // Writing to a closed pipe or socket then fails with an error instead of ending the process.
  signal(SIGPIPE, SIG_IGN);
  CommandLine line(argc > 0 ? argv[0] : "");
  for (int i = 1; i < argc; ++i) line.AddWord(argv[i]);
  Process() = std::move(line);
}

void CommandLine::StartFromSystem() {
  // Starts with one empty word to append to. Each zero opens the next, so after the last zero an
  // empty one is left over.
  std::vector<std::string> words(1);
  if (FILE* file = fopen("/proc/self/cmdline", "r")) {
    for (int c; (c = fgetc(file)) != EOF;) {
      if (c != 0) {
        words.back() += static_cast<char>(c);
      } else {
        words.emplace_back();
      }
    }
    fclose(file);
    words.pop_back();  // every word ends with a zero
  }
  // These point into words, which must stay unchanged until Start has copied them.
  std::vector<const char*> pointers;
  for (const std::string& word : words) pointers.push_back(word.c_str());
  Start(static_cast<int>(pointers.size()), pointers.data());
}

const CommandLine& CommandLine::ForProcess() {
  return Process();
}

CommandLine CommandLine::Parse(std::string_view text) {
  std::vector<std::string> words = Split(text);
  CommandLine line(words.empty() ? "" : words[0]);
  for (size_t i = 1; i < words.size(); ++i) line.AddWord(std::move(words[i]));
  return line;
}

CommandLine::CommandLine(std::string program) : program_(std::move(program)) {}

// For --name=value the first equals sign is at 6, so the name is the 4 characters from position 2.
// Later equals signs belong to the value: --a=b=c gives "b=c". The "--" itself is kept in words_,
// since Append looks for it and ToString must repeat it.
void CommandLine::AddWord(std::string word) {
  if (only_arguments_ || !word.starts_with("--")) {
    arguments_.push_back(word);
  } else if (word == "--") {
    only_arguments_ = true;
  } else {
    const size_t equals = word.find('=');
    switches_.emplace_back(word.substr(2, equals == std::string::npos ? equals : equals - 2),
                           equals == std::string::npos ? "" : word.substr(equals + 1));
  }
  words_.push_back(std::move(word));
}

bool CommandLine::Has(std::string_view name) const {
  for (const auto& [key, value] : switches_) {
    if (key == name) return true;
  }
  return false;
}

std::string CommandLine::Value(std::string_view name) const {
  for (auto it = switches_.rbegin(); it != switches_.rend(); ++it) {
    if (it->first == name) return it->second;
  }
  return {};
}

void CommandLine::Append(std::string_view name, std::string_view value) {
  std::string word = "--" + std::string(name);
  if (!value.empty()) word += "=" + std::string(value);
  // Before a "--", behind which it would be an argument.
  if (only_arguments_) {
    // Builds the line anew: with "a -- b", appending x gives "a --x -- b". The search needs no
    // bound, as only_arguments_ is set only by a "--" that is also in words_.
    CommandLine line(program_);
    size_t i = 0;
    for (; words_[i] != "--"; ++i) line.AddWord(words_[i]);
    line.AddWord(std::move(word));
    for (; i < words_.size(); ++i) line.AddWord(words_[i]);
    *this = std::move(line);
  } else {
    AddWord(std::move(word));
  }
}

void CommandLine::AppendArgument(std::string_view argument) {
  // The added "--" keeps the argument from being read as a switch, and makes every word added by
  // AddWord after it an argument, too.
  if (argument.starts_with("--") && !only_arguments_) AddWord("--");
  AddWord(std::string(argument));
}

std::string CommandLine::ToString() const {
  std::string result = Quote(program_);
  for (const std::string& word : words_) result += " " + Quote(word);
  return result;
}

}  // namespace platform
