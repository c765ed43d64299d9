#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace platform {

// program --name=value --flag argument -- argument
class CommandLine {
 public:
  static void Start(int argc, const char* const* argv);
  static void StartFromSystem();  // in a library, which has no main
  static const CommandLine& ForProcess();
  static CommandLine Parse(std::string_view text);

  explicit CommandLine(std::string program);
  const std::string& program() const { return program_; }
  bool Has(std::string_view name) const;
  std::string Value(std::string_view name) const;                           // "" without a value; the last one counts
  const std::vector<std::string>& arguments() const { return arguments_; }  // loose ones
  const std::vector<std::string>& words() const { return words_; }          // everything after the program, as given
  void Append(std::string_view name, std::string_view value = {});
  void AppendArgument(std::string_view argument);
  std::string ToString() const;  // Parse gives the same again

 private:
  void AddWord(std::string word);

  std::string program_;
  std::vector<std::string> words_, arguments_;
  std::vector<std::pair<std::string, std::string>> switches_;
  bool only_arguments_ = false;  // after "--"
};

}  // namespace platform
