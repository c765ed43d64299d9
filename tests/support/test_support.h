#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <string>

namespace test {

// A folder of its own for one test, deleted with it.
class TemporaryFolder {
 public:
  TemporaryFolder();
  ~TemporaryFolder();
  TemporaryFolder(const TemporaryFolder&) = delete;
  const std::string& path() const { return path_; }
  std::string operator/(const std::string& name) const { return path_ + "/" + name; }

 private:
  std::string path_;
};

// Environment variables for as long as it lives; nullopt: not set. Other tests may follow in the same process.
class Environment {
 public:
  using Values = std::map<std::string, std::optional<std::string>>;
  explicit Environment(const Values& values) : before_(Put(values)) {}
  ~Environment() { Put(before_); }
  Environment(const Environment&) = delete;

 private:
  static Values Put(const Values& values);  // the earlier ones

  const Values before_;
};

// A file of the test's own data: tests/<folder of the test program>/data/<name>.
std::string DataFile(const std::string& name);

// Whole files, for what a test compares. ReadText answers "" for a file that is not there.
std::string ReadText(const std::string& path);
void WriteText(const std::string& path, const std::string& text);

// Runs the tasks of this thread, which has a loop, until `done` answers true. False: not within the time.
bool RunUntil(const std::function<bool()>& done, int ms = 10000);

}  // namespace test
