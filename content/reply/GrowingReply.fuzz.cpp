/*
 * Grows a reply piece by piece, checks the offsets in its blocks after each step, and at the end
 * compares it with the same text read at once.
 */
#include "content/reply/Reply.h"
#include "content/reply/Selection.h"

#include <cstdlib>

namespace korvo::content {
namespace {

// Aborts so that the fuzzer sees a crash, also in builds where assert does nothing.
void check(bool isRight)
{
    if (!isRight)
        std::abort();
}

void checkBlocks(const Reply& reply)
{
    for (const auto& block : reply.blocks()) {
        std::uint32_t end = 0;
        for (const Run& run : block->runs) {
            // Runs may touch but not overlap or be empty; cells, further down, may be empty.
            check(run.from >= end && run.to > run.from && run.to <= block->text.size());
            check(!(run.looks & (link | image)) || run.address < block->addresses.size());
            end = run.to;
        }
        end = 0;
        for (const Cell& cell : block->cells) {
            check(cell.from >= end && cell.to >= cell.from && cell.to <= block->text.size());
            end = cell.to;
        }
        check(block->kind != Block::Kind::Table || (!block->columns.empty() && block->cells.size() % block->columns.size() == 0));
    }
    // The text is thrown away: the call is there to walk all offsets once more.
    textOf(wholeOf(reply), reply);
}

} // namespace
} // namespace korvo::content

// A reply that comes in pieces of the size that the first byte says is, in the end, the same as one that comes whole.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    if (size == 0)
        return 0;
    using namespace korvo::content;
    const std::size_t step = data[0] % 32 + 1u;
    const std::string text(reinterpret_cast<const char*>(data + 1), size - 1);
    Reply reply;
    // The last round always has the whole text: 5 bytes in steps of 2 end at 2, 4 and 6, and
    // substr cuts the 6 down. A piece may end in the middle of a character.
    for (std::size_t end = step; end < text.size() + step; end += step) {
        reply = reply.grown(text.substr(0, end));
        checkBlocks(reply);
    }
    const Reply whole = Reply::read(text), finished = reply.finished();
    checkBlocks(whole);
    // An empty text never enters the loop, so its reply was never grown and may differ in the
    // number of blocks.
    check(whole.blocks().size() == finished.blocks().size() || text.empty());
    for (std::size_t block = 0; block < finished.blocks().size(); ++block)
        check(*whole.blocks()[block] == *finished.blocks()[block]);
    return 0;
}
