/*
 * Writes archives into a temporary folder and reads them back. An entry's text comes from
 * functions that write_zip calls for its parts, so producing a text can fail or be interrupted
 * halfway through an export. Writing reports trouble by throwing and leaves an existing file as it
 * was, whereas reading returns nothing and prints a message to standard error.
 */
#include "engine/core/zip.hpp"

#include <doctest/doctest.h>

#include <algorithm>
#include <fstream>

#include "engine/core/interrupt.hpp"
#include "tests/console.hpp"
#include "tests/folder.hpp"

using namespace zelk;
using test::Folder;

namespace {

// The single part owns its text through the capture, so the entry does not depend on the caller's
// string.
ZipEntry entry(std::string name, std::string text) {
  return {std::move(name), {[text = std::move(text)] { return text; }}};
}

}  // namespace

TEST_CASE("what is written into an archive is read from it") {
  const Folder folder;
  // The test does not create the folders new and folder; write_zip has to.
  const std::string path = folder.file("new/folder/grid.zip");
  std::string long_text;
  for (int i = 0; i < 500'000; ++i) long_text += std::to_string(i);
  // The explicit length 3 keeps the zero byte and the y; built from the literal alone, the string
  // would end after x.
  write_zip(path, {entry("a.model", "[1]"), entry("B.model", std::string("x\0y", 3)), entry("long", long_text),
                   entry("empty", ""), entry("latin.model", "\"\xe9\"")});

  const ZipArchive archive = open_zip(path);
  REQUIRE(archive);
  const auto names = list_zip_entries(archive);
  CHECK(names == std::vector<std::string>{"a.model", "B.model", "long", "empty", "latin.model"});
  CHECK(std::ranges::contains(names, "B.model"));
  CHECK_FALSE(std::ranges::contains(names, "b.model"));
  // Names keep their case in the list, but an entry is found whatever the case asked for.
  CHECK(read_zip_entry(archive, "b.model") == std::string("x\0y", 3));
  CHECK(read_zip_entry(archive, "long") == long_text);
  CHECK(read_zip_entry(archive, "empty") == "");
  // The byte E9 is no valid UTF-8 by itself, and reading it as JSON turns it into the two bytes of
  // the same character.
  CHECK(read_zip_json(archive, "latin.model")->GetString() == std::string("\xc3\xa9"));
}

TEST_CASE("the parts of a text follow each other") {
  const Folder folder;
  ZipEntry numbers = {"numbers", {}};
  std::string text;
  for (int i = 0; i < 2000; ++i) {
    std::string part;
    // Part 16 has 16 % 7 = 2 pieces, "0" and "16". Every seventh part is empty, which must not end
    // the entry early.
    for (int k = 0; k < i % 7; ++k) part += std::to_string(i * k);
    text += part;
    numbers.parts.push_back([part] { return part; });
  }
  write_zip(folder.file("grid.zip"), {numbers, {"no parts", {}}});
  const ZipArchive archive = open_zip(folder.file("grid.zip"));
  CHECK(read_zip_entry(archive, "numbers") == text);
  CHECK(read_zip_entry(archive, "no parts") == "");
}

TEST_CASE("an entry that cannot be read is told on standard error") {
  const Folder folder;
  // About a million open brackets have to end in a parse error and not in unbounded nesting.
  write_zip(folder.file("grid.zip"),
            {entry("blank", " \n"), entry("two", "{} {}"), entry("deep", std::string(1 << 20, '['))});
  const ZipArchive archive = open_zip(folder.file("grid.zip"));
  const std::pair<const char*, const char*> cases[] = {
      {"absent", "Failed to extract file from ZIP: absent\n\n"},
      {"blank", "Error 1 @blank\n"},
      {"two", "Error 2 @two\n"},
      {"deep", "Error 16 @deep\n"},
  };
  for (const auto& [name, message] : cases) {
    const Captured console(std::cerr);
    CHECK_FALSE(read_zip_json(archive, name));
    CHECK(console.text() == message);
  }
}

TEST_CASE("a damaged archive gives no text") {
  const Folder folder;
  const std::string path = folder.file("grid.zip");
  std::string text;
  for (int i = 0; i < 1000; ++i) text += std::to_string(i * i);
  write_zip(path, {entry("x", text)});
  // Opening for reading and writing keeps the file; writing alone would empty it first. The
  // temporary stream is closed at the end of the statement, so the six bytes are on disk before
  // the archive is opened.
  std::fstream(path, std::ios::in | std::ios::out | std::ios::binary).seekp(500) << "damage";
  const Captured console(std::cerr);
  CHECK_FALSE(read_zip_entry(open_zip(path), "x"));

  std::ofstream(path) << "no archive";
  CHECK_FALSE(open_zip(path));
  CHECK_FALSE(open_zip(folder.file("absent.zip")));
}

TEST_CASE("a failed export leaves the file that stood there") {
  const Folder folder;
  const std::string path = folder.file("results.zip");
  write_zip(path, {entry("x", "1")});
  // The entry before this one is fine, so the export has already begun when the exception comes.
  // It must reach the caller unchanged.
  const ZipEntry failing = {"bad", {[]() -> std::string { throw std::length_error("no text"); }}};
  CHECK_THROWS_WITH_AS(write_zip(path, {entry("x", "2"), failing}), "no text", std::length_error);
  // A second entry of the same name is refused.
  CHECK_THROWS_WITH(write_zip(path, {entry("x", "2"), entry("x", "3")}), "Failed to add x to zip archive");
  CHECK_THROWS_WITH(write_zip(folder.path.string(), {entry("x", "2")}),
                    ("Failed to create zip archive: " + folder.path.string()).c_str());
  CHECK(read_zip_entry(open_zip(path), "x") == "1");
}

TEST_CASE("an export that its user stops leaves the file that stood there") {
  const Folder folder;
  const std::string path = folder.file("results.zip");
  write_zip(path, {entry("x", "1")});
  // The text never ends by itself: check_interrupt has to throw to leave the loop.
  const ZipEntry endless = {"x", {[]() -> std::string {
                              while (true) check_interrupt();
                            }}};
  set_interrupt_source([] { return true; });
  CHECK_THROWS_AS(write_zip(path, {endless}), Interrupted);
  // The source is shared by the whole program, so without this reset later tests would be
  // interrupted as well.
  set_interrupt_source(nullptr);
  CHECK(read_zip_entry(open_zip(path), "x") == "1");
}
