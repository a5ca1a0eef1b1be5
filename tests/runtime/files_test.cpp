/*
 * Tests the file layer from opening, reading and closing up to paths, directories, temporary files
 * and line reading. The fixture gives the tests a directory of their own and collects the errors
 * posted meanwhile, so that a test can check both a result and what was reported. Several cases
 * rely on Linux devices: /dev/full accepts an open but fails when data reaches it, and /dev/null
 * stands for a target that is no regular file. The line cache reads ahead of its caller, so its
 * position and that of the stream differ until it is released.
 */
#include "runtime/files/files.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>
#include <filesystem>
#include <numeric>
#include <span>
#include <string>
#include <vector>

#include "runtime/errors/error_record.h"
#include "runtime/files/directories.h"
#include "runtime/files/line_cache.h"
#include "runtime/files/part_reader.h"
#include "runtime/files/piece_writer.h"
#include "runtime/files/replacing_file.h"
#include "runtime/lists/value_node.h"
#include "runtime/memory.h"
#include "runtime/record.h"
#include "tests/collected_posts.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

class Files : public InTestDirectory {
 protected:
  std::string path(const std::string& name) const { return directory_.path() / name; }
  // Returning the full path lets a test create a file and open it in one expression. The result of
  // closing is checked because a write error may show only there.
  std::string write(const std::string& name, const std::string& content) const {
    std::FILE* file = Qel_FileOpen(path(name).c_str(), "w");
    EXPECT_EQ(Qel_FileWrite(content.data(), 1, content.size(), file), content.size());
    EXPECT_TRUE(Qel_FileClose(file));
    return path(name);
  }
  const CollectedPosts collected_;
  const std::vector<std::string>& posts() const { return collected_.texts(); }
};

TEST_F(Files, StandardStreamsAreFileNames) {
  std::FILE* out = Qel_FileOpen("stdout", "w");
  EXPECT_EQ(out, stdout);
  // Closing a standard stream reports success but leaves it open, as the write below shows.
  EXPECT_TRUE(Qel_FileClose(out));
  EXPECT_GE(std::fputs("", stdout), 0);  // still open
  EXPECT_EQ(Qel_FileOpen("stdin", "r"), stdin);
}

TEST_F(Files, FailuresAreReported) {
  EXPECT_EQ(Qel_FileOpen(path("none").c_str(), "r"), nullptr);
  ASSERT_EQ(posts().size(), 1u);
  EXPECT_EQ(posts()[0], "FileOpen(\"" + path("none") + "\",\"r\") failed");

  char buffer[1];
  std::FILE* null_device = std::fopen("/dev/null", "r+");
  // Half of SIZE_MAX times three does not fit into size_t. The request is turned down before
  // anything is read into the one-byte buffer.
  EXPECT_EQ(Qel_FileRead(buffer, SIZE_MAX / 2, 3, null_device), 0u);
  EXPECT_EQ(posts().back(), "FileRead: size > SIZE_MAX");
  std::fclose(null_device);
}

TEST_F(Files, AFullDiskIsNoticedAtTheLatestWhenClosing) {
  std::FILE* full = Qel_FileOpen("/dev/full", "w");
  ASSERT_NE(full, nullptr);
  EXPECT_EQ(Qel_FileWrite("x", 1, 1, full), 1u);  // into the buffer
  // The single byte was accepted by the stream's buffer. It first reaches the device when closing
  // flushes it, so the failure surfaces here.
  EXPECT_FALSE(Qel_FileClose(full));
  EXPECT_EQ(posts(), std::vector<std::string>{"File write error"});

  full = Qel_FileOpen("/dev/full", "w");
  const std::string much(100000, 'x');
  // This is more than the buffer holds, so the write itself already falls short.
  EXPECT_LT(Qel_FileWrite(much.data(), 1, much.size(), full), much.size());
  EXPECT_FALSE(Qel_FileClose(full));
}

TEST_F(Files, PiecesAddUpToTheWholeFile) {
  std::vector<int32_t> numbers(700001);  // more than two pieces
  std::iota(numbers.begin(), numbers.end(), 0);
  const std::span<const int32_t> all = numbers;
  const auto write_all = [&](const std::string& name) {
    std::FILE* file = Qel_FileOpen(name.c_str(), "wb");
    PieceWriter pieces(file);
    pieces.write(all.first(3));
    pieces.write(all.subspan(3, 600000));
    pieces.write(all.subspan(600003));
    // The rest must be written out before the stream is closed. The result is kept in a variable
    // so that the stream is closed even after a failure.
    const bool written = pieces.finish();
    return Qel_FileClose(file) && written;
  };
  EXPECT_TRUE(write_all(path("numbers")));
  std::vector<int32_t> read(numbers.size());
  const PartReader file(path("numbers"));
  // 700001 numbers of four bytes make 2800004 bytes, though they were written in runs of 3, 600000
  // and 99998.
  EXPECT_EQ(file.size(), static_cast<int64_t>(all.size_bytes()));
  EXPECT_TRUE(file.read(0, all.size_bytes(), read.data()));
  EXPECT_EQ(read, numbers);
  EXPECT_FALSE(write_all("/dev/full"));
}

TEST_F(Files, ReadingADirectoryIsNoWriteError) {
  // Linux lets a directory be opened for reading and fails only at the read. That leaves the
  // stream's error mark set, which closing must not mistake for a failed write.
  std::FILE* directory = Qel_FileOpen(path("").c_str(), "r");
  ASSERT_NE(directory, nullptr);
  char buffer[8];
  EXPECT_EQ(Qel_FileGets(buffer, sizeof buffer, directory), nullptr);
  EXPECT_TRUE(Qel_FileClose(directory));
  EXPECT_TRUE(posts().empty());
}

TEST_F(Files, BuildsAndSplitsPaths) {
  // Exactly one slash joins two parts, whether or not one was given. An empty root adds none, and
  // without a name the path ends in its slash.
  const struct {
    const char* root;
    const char* directory;
    const char* name;
    const char* path;
  } cases[] = {
      {"a", "/b", "c", "a/b/c"}, {"", "/b", "c", "/b/c"},      {"a/", nullptr, "c", "a/c"},
      {"", nullptr, "c", "c"},   {"a", "b/", nullptr, "a/b/"}, {"/", "b", "c", "/b/c"},
  };
  for (const auto& c : cases) {
    char buffer[32];
    std::snprintf(buffer, sizeof buffer, "%s", c.root);
    EXPECT_STREQ(Qel_FileBuildPath(buffer, c.directory, c.name), c.path);
  }
  // The directory comes without its last slash, so "/file" and "file" both give an empty one. That
  // result is allocated and has to be freed.
  for (const auto& [whole, directory] :
       {std::pair{"dir/sub/file", "dir/sub"}, {"file", ""}, {"/file", ""}}) {
    char* found = Qel_FilePathFind(whole);
    EXPECT_STREQ(found, directory);
    Qel_MemFree(found);
    EXPECT_STREQ(Qel_FileNameFind(whole), "file");
  }
}

TEST_F(Files, LengthsRemovalAndLongNames) {
  const std::string file = write("f", "12345");
  EXPECT_EQ(Qel_FileLength(file.c_str()), 5);
  EXPECT_EQ(Qel_FileLength(path("none").c_str()), 0);
  // The plain length cannot tell a missing file from an empty one. The extended call returns -1
  // for it.
  EXPECT_EQ(Qel_FileLengthEx(path("none").c_str()), -1);

  // A path that were cut would name another file.
  const std::string deep = path(std::string(200, 'd'));
  ASSERT_TRUE(Qel_CreateDir(deep.c_str()));
  const std::string short_name = deep + "/" + std::string(20, 'x');
  const std::string long_name = short_name + std::string(100, 'x');
  Qel_FileCreate(short_name.c_str());
  Qel_FileCreate(long_name.c_str());
  EXPECT_TRUE(Qel_FileRename(long_name.c_str(), (long_name + "y").c_str()));
  EXPECT_TRUE(Qel_FileRemove((long_name + "y").c_str()));
  // The shorter file must still be there and empty. Had renaming or removing worked on a cut path,
  // it could have been hit in place of the long one.
  EXPECT_EQ(Qel_FileLengthEx(short_name.c_str()), 0);
  EXPECT_FALSE(Qel_FileRemove(long_name.c_str()));
}

TEST_F(Files, PartsAreReadAsFarAsTheFileGoes) {
  char part[3];
  const PartReader reader(write("letters", "abcdef"));
  EXPECT_EQ(reader.size(), 6);
  EXPECT_TRUE(reader.read(3, 3, part));
  EXPECT_EQ(std::string(part, 3), "def");
  // Bytes 4 to 6 would need a seventh byte in a file of six, so the whole read counts as failed.
  EXPECT_FALSE(reader.read(4, 3, part));
  const PartReader none(path("none"));
  EXPECT_EQ(none.size(), -1);
  EXPECT_FALSE(none.read(0, 1, part));
}

TEST_F(Files, TemporaryFilesBelongToTheUserAlone) {
  setenv("TMPDIR", path("").c_str(), 1);
  char name[4096];
  Qel_TmpNam(name);
  EXPECT_EQ(std::string(name).find(path("")), 0u);
  struct stat status;
  // The file exists as soon as its name is returned, so no other program can take the name in
  // between.
  ASSERT_EQ(stat(name, &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
  char small[8];
  // The path does not fit into eight bytes. The result is then an empty name and not a shortened
  // one.
  EXPECT_STREQ(Qel_TmpNam(small), "");
  unsetenv("TMPDIR");
}

TEST_F(Files, AreReplacedWhereALinkLeads) {
  std::filesystem::create_directory("disk");
  std::filesystem::create_symlink("disk/next", "first");
  // A link is resolved from its own directory, so "first" leads to disk/next and from there to
  // disk/file.
  std::filesystem::create_symlink("file", "disk/next");
  for (const char* text : {"old", "new"}) {
    ReplacingFile file("first");
    // The new content is prepared beside the final target, not beside the link. This keeps both on
    // one file system, where a rename can replace the old file in one step.
    EXPECT_EQ(file.path().find("disk/file."), 0);
    write(file.path(), text);
    // Until the file takes its place, readers do not see the new text.
    EXPECT_NE(read("disk/file"), text);
    EXPECT_TRUE(file.take_place());
    EXPECT_EQ(read("first"), text);
    ASSERT_EQ(::chmod("first", 0660), 0);
  }
  struct stat status;
  ASSERT_EQ(::stat("first", &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0660);
  // A device cannot be replaced by a rename, so it is written to directly.
  EXPECT_EQ(ReplacingFile("/dev/null").path(), "/dev/null");
}

TEST_F(Files, DirectoriesAreMadeAndListed) {
  // A mask of 077 would turn 0755 into 0700, so the mode checked below shows that it did not
  // apply.
  const mode_t mask = umask(077);
  EXPECT_TRUE(Qel_CreateDir(path("sub/").c_str()));
  // Restoring the mask also returns the one in force, which proves that creating the directory
  // left it unchanged.
  EXPECT_EQ(umask(mask), 077u);
  struct stat status;
  ASSERT_EQ(stat(path("sub").c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0755u);
  EXPECT_TRUE(Qel_CreateDir(path("sub").c_str()));
  write("b", "");
  write("a", "");
  write(".hidden", "");
  EXPECT_FALSE(Qel_CreateDir(path("a").c_str()));  // a file has the name
  const Owned<ValNode, ValNodeFreeData> catalogue(Qel_DirCatalog(path("").c_str()));
  std::string names;
  for (const ValNode& entry : each(catalogue.get())) {
    names += static_cast<char*>(entry.data.pointer_value);
    names += entry.choice == 1 ? "/ " : " ";
  }
  // The entries come sorted although "b" was written first. The hidden file is missing, and a
  // choice of 1 marks the directory.
  EXPECT_EQ(names, "a b sub/ ");
}

TEST_F(Files, ExploresByFilterAndSuffix) {
  Qel_CreateDir(path("sub").c_str());
  for (const char* name : {"x.fa", "x.fa.fa", "x.fasta", "sub/y.fa"}) write(name, "");
  const auto found = [this](const char* filter, const char* suffix, bool recursive) {
    std::string names;
    const int32_t count = Qel_DirExplore(
        path("").c_str(), filter, suffix, recursive,
        [](const char* file, void* data) {
          *static_cast<std::string*>(data) += std::string(Qel_FileNameFind(file)) + " ";
        },
        &names);
    return std::to_string(count) + ": " + names;
  };
  // Neither "x.fa.fa", which also ends in the suffix, nor "x.fasta", which merely contains it, is
  // reported.
  EXPECT_EQ(found(nullptr, ".fa", false), "1: x.fa ");
  // Files of a subdirectory are reported before those of the directory above it.
  EXPECT_EQ(found(nullptr, ".fa", true), "2: y.fa x.fa ");
  EXPECT_EQ(found("sub", nullptr, true), "1: y.fa ");
  EXPECT_EQ(found(" ", nullptr, false), "3: x.fa x.fa.fa x.fasta ");
}

TEST_F(Files, LinesEndInAnyWay) {
  // The pair at the end of the first line lies across two blocks.
  const std::string first(511, 'x');
  // A pair of different characters ends one line in either order, so "\n\r" after 'd' counts once.
  // Two equal ones end two lines, which gives the empty line after 'e'.
  const std::string file = write("lines", first + "\r\nb\nc\rd\n\re\n\nlast");
  std::FILE* stream = Qel_FileOpen(file.c_str(), "r");
  FileCache cache;
  ASSERT_TRUE(Qel_FileCacheSetup(&cache, stream));
  char line[600];
  bool unfinished;
  for (const std::string& expected : {first, std::string("b"), std::string("c"), std::string("d"),
                                      std::string("e"), std::string("")}) {
    ASSERT_NE(Qel_FileCacheReadLine(&cache, line, sizeof line, &unfinished), nullptr);
    EXPECT_EQ(line, expected);
    EXPECT_FALSE(unfinished);
  }
  EXPECT_STREQ(Qel_FileCacheReadLine(&cache, line, sizeof line, &unfinished), "last");
  // The last line has no line end, and the flag is how a caller learns of it. The next read
  // returns null.
  EXPECT_TRUE(unfinished);
  EXPECT_EQ(Qel_FileCacheReadLine(&cache, line, sizeof line, &unfinished), nullptr);
  Qel_FileClose(stream);
}

TEST_F(Files, LongLinesComeInPiecesAndReadingGoesOnBehindThem) {
  std::FILE* stream = Qel_FileOpen(write("lines", "abcdefg\ncd\nrest").c_str(), "r");
  FileCache cache;
  Qel_FileCacheSetup(&cache, stream);
  char line[5];
  bool unfinished;
  // Five bytes hold four characters and the closing zero. The flag tells that the line goes on,
  // and the next call returns its rest.
  EXPECT_STREQ(Qel_FileCacheReadLine(&cache, line, sizeof line, &unfinished), "abcd");
  EXPECT_TRUE(unfinished);
  EXPECT_STREQ(Qel_FileCacheReadLine(&cache, line, sizeof line, &unfinished), "efg");
  EXPECT_FALSE(unfinished);
  // Seven letters and the line end have been used up, even though the cache has read further.
  EXPECT_EQ(Qel_FileCacheTell(&cache), 8);
  Qel_FileCacheSeek(&cache, 1);
  EXPECT_EQ(Qel_FileCacheGetChar(&cache), 'b');
  Qel_FileCacheSeek(&cache, 8);
  EXPECT_STREQ(Qel_FileCacheReadLine(&cache, line, sizeof line, nullptr), "cd");
  // The cache has already taken more from the stream than was handed out. Passing true moves the
  // stream back to the cache's position, 11, so that direct reading goes on with "rest".
  EXPECT_TRUE(Qel_FileCacheFree(&cache, true));
  EXPECT_STREQ(Qel_FileGets(line, sizeof line, stream), "rest");
  Qel_FileClose(stream);
}

}  // namespace
}  // namespace quorl
