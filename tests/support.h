// What the tests share: a library that is up, and the reports it makes.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "quivex/quivex.h"

/// A fatal report leaves the library as this exception, so that tests survive it.
struct FatalReport {
  std::string label;
};

struct Reported {
  int severity;
  std::string label;
  std::string message;
};

/// Starts the library for each test, with a folder of its own to write to, and collects what it
/// reports.
class LibraryTest : public testing::Test {
 protected:
  LibraryTest();
  ~LibraryTest() override;

  const std::string &folder() const { return folder_; }
  std::string path(const std::string &name) const { return folder_ + "/" + name; }

  /// The labels reported since the last call, warnings and worse, separated by blanks.
  std::string reports();
  /// All reports since the last call of either.
  std::vector<Reported> take_reports();

  /// The bytes of the current scene's file.
  std::string saved_scene() const;

 private:
  std::string folder_;
};

/// Whether there is the program that a command runs, one that judges what the library writes; a
/// failure names the package that is missing.
testing::AssertionResult has_program(const std::string &command);

/// Sets the library up again after the test has reset it.
void install_test_handler();
