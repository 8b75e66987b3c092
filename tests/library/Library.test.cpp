#include "base/testing/Program.h"

#include <gtest/gtest.h>

namespace korvo {
namespace {

using testing::builtProgram;
using testing::Program;

TEST(Library, ServesAnotherLanguage)
{
    // The library has the sanitizers in it, and Python hasn't.
    const std::string sanitizer = Program({"clang++-19", "-print-file-name=libclang_rt.asan-x86_64.so"}).readLine().value();
    Program python({"python3", "tests/library/envelope.py", builtProgram("../lib/libkorvo-core.so")},
                   {.environment = {"LD_PRELOAD=" + sanitizer, "ASAN_OPTIONS=detect_leaks=0"}});
    EXPECT_EQ(python.wait(), 0) << python.errors();
}

} // namespace
} // namespace korvo
