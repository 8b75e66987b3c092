/*
 * Turns Markdown into a flat list of blocks: cmark-gfm parses the text into a tree, and
 * BlockReader walks it by enter and leave events. Entering a block starts block_, the inline nodes
 * within append text and styled runs, and finish moves it into the caller's Blocks. Nesting
 * survives as depths and labels, worked out from stacks that entering pushes and leaving pops. On
 * the way settle notes the last place from which a longer text can be read again, which read turns
 * into a byte offset.
 */
#include "content/reply/ReadBlocks.h"

#include "base/Arena.h"
#include "base/Text.h"

#include <cmark-gfm-core-extensions.h>
#include <cmark-gfm.h>

#include <algorithm>
#include <cstring>
#include <mutex>

extern "C" {
// These are variables, not constants, so they can't be case labels: the switches below leave them
// to what comes after the cases.
extern cmark_node_type CMARK_NODE_TABLE, CMARK_NODE_TABLE_ROW, CMARK_NODE_TABLE_CELL, CMARK_NODE_STRIKETHROUGH;
}

namespace korvo::content {
namespace {

// The tree of a long text has hundreds of thousands of small parts, which all go at once. The library names no owner when it
// asks for memory, so there is one a thread.
class TreeMemory {
public:
    // The newest one on a thread takes over current and puts the outer one back when it goes, so
    // they have to end in the reverse order of their making, as locals do.
    TreeMemory() : outer_(std::exchange(current, this)) {}
    ~TreeMemory() { current = outer_; }
    TreeMemory(const TreeMemory&) = delete;

    cmark_mem* functions()
    {
        // One table serves all threads, since its functions look up current, which each thread has
        // for itself. Freeing does nothing: the memory goes with arena_.
        static cmark_mem memory{allocate, reallocate, [](void*) {}};
        return &memory;
    }

private:
    static constexpr std::size_t header = alignof(std::max_align_t); // holds the size

    static void* allocate(std::size_t count, std::size_t size)
    {
        const std::size_t bytes = count * size;
        void* place = current->arena_.tryAllocate(header + bytes, header);
        if (!place)
            std::abort(); // as the library does itself
        std::memset(place, 0, header + bytes);
        std::memcpy(place, &bytes, sizeof bytes);
        return static_cast<char*>(place) + header;
    }
    static void* reallocate(void* before, std::size_t bytes)
    {
        // The old place stays in the arena until the end. Its header tells how much to copy:
        // growing 8 bytes to 32 copies 8, and the other 24 are zero from allocate.
        void* place = allocate(1, bytes);
        if (before) {
            std::size_t old = 0;
            std::memcpy(&old, static_cast<char*>(before) - header, sizeof old);
            std::memcpy(place, before, std::min(old, bytes));
        }
        return place;
    }

    static inline thread_local TreeMemory* current = nullptr;
    TreeMemory* const outer_;
    Arena arena_;
};

// The tree lies in memory and must not outlive it. That has to be the calling thread's newest
// TreeMemory, as the functions allocate from current. The parser lies there too, so it isn't freed
// by itself.
cmark_node* parse(std::string_view markdown, TreeMemory& memory)
{
    static std::once_flag registered;
    std::call_once(registered, cmark_gfm_core_extensions_ensure_registered);

    // The library keeps the characters that its extensions look for in one table of the whole program, and changes it at the
    // start and the end of each parse.
    static std::mutex one;
    const std::scoped_lock lock(one);
    cmark_parser* parser = cmark_parser_new_with_mem(CMARK_OPT_SOURCEPOS | CMARK_OPT_VALIDATE_UTF8, memory.functions());
    for (const char* name : {"table", "strikethrough", "tasklist", "autolink"})
        cmark_parser_attach_syntax_extension(parser, cmark_find_syntax_extension(name));
    cmark_parser_feed(parser, markdown.data(), markdown.size());
    return cmark_parser_finish(parser);
}

std::string_view view(const char* text) { return text ? text : ""; }

bool isPage(std::string_view address)
{
    const std::string_view scheme = address.substr(0, address.find(':'));
    return scheme.size() < address.size()
        && (equalsIgnoringCase(scheme, "http") || equalsIgnoringCase(scheme, "https") || equalsIgnoringCase(scheme, "mailto"));
}

bool isFile(std::string_view address)
{
    // A path without a colon counts as a file, so "b.png" does and an https address doesn't.
    return address.starts_with("file://") || address.find(':') == address.npos;
}

std::string_view fileName(std::string_view path) { return path.substr(path.rfind('/') + 1); }

Block::Side sideOf(std::uint8_t alignment)
{
    return alignment == 'r' ? Block::Side::Right : alignment == 'c' ? Block::Side::Center : Block::Side::Left;
}

// Where the lines of the Markdown begin.
class Lines {
public:
    explicit Lines(std::string_view text) : text_(text) {}

    // Asked for with growing numbers, from 1.
    std::size_t startOf(int line)
    {
        for (; line_ < line; ++line_) {
            const std::size_t end = text_.find_first_of("\r\n", start_);
            if (end == text_.npos)
                return start_;
            start_ = end + (text_.substr(end, 2) == "\r\n" ? 2 : 1);
        }
        return start_;
    }

private:
    std::string_view text_;
    std::size_t start_ = 0;
    int line_ = 1;
};

constexpr std::string_view bullet = "•";

class BlockReader {
public:
    BlockReader(std::string_view markdown, std::uint32_t firstNumber, Blocks& blocks)
        : markdown_(markdown), firstNumber_(firstNumber), blocks_(blocks) {}

    Settled read()
    {
        // Has to be there before parse and until the walk is over: the tree and the iterator both
        // lie in it, so neither is freed on its own.
        TreeMemory memory;
        cmark_iter* iterator = cmark_iter_new(parse(markdown_, memory));
        // No recursion, as a text can nest deeper than the stack is.
        for (cmark_event_type event; (event = cmark_iter_next(iterator)) != CMARK_EVENT_DONE;) {
            cmark_node* node = cmark_iter_get_node(iterator);
            const cmark_node_type type = cmark_node_get_type(node);
            if (event == CMARK_EVENT_ENTER)
                isBlock(type) ? enterBlock(node, type) : enterInline(node, type);
            else
                isBlock(type) ? leaveBlock(node, type) : leaveInline(type);
        }
        // Needs a new Lines, because lines_ may already have gone past settledLine_.
        settled_.text = Lines(markdown_).startOf(settledLine_);
        return settled_;
    }

private:
    static bool isBlock(cmark_node_type type) { return (type & CMARK_NODE_TYPE_MASK) == CMARK_NODE_TYPE_BLOCK; }

    void enterBlock(cmark_node* node, cmark_node_type type)
    {
        cmark_node* parent = cmark_node_parent(node);
        if (parent && cmark_node_get_type(parent) == CMARK_NODE_DOCUMENT) {
            // Only the first block at the top can be the list that is being continued; a later
            // list keeps the number written there.
            if (cmark_node_previous(node))
                firstNumber_ = 0;
            // The last call wins, so in the end Settled points at the last top-level block or at
            // an item of it.
            settle(node, firstNumber_);
        }

        switch (type) {
        case CMARK_NODE_BLOCK_QUOTE: quotes_.push_back(depth_++); return;
        case CMARK_NODE_LIST: return enterList(node);
        case CMARK_NODE_ITEM: return enterItem(node);
        case CMARK_NODE_PARAGRAPH: return startParagraph(node, parent);
        case CMARK_NODE_HEADING:
            start(Block::Kind::Heading);
            block_.level = static_cast<std::uint8_t>(cmark_node_get_heading_level(node));
            return;
        case CMARK_NODE_CODE_BLOCK: {
            start(Block::Kind::Code);
            const std::string_view info = view(cmark_node_get_fence_info(node));
            block_.label = info.substr(0, info.find_first_of(" \t"));
            block_.text = withoutLastBreaks(view(cmark_node_get_literal(node)));
            // Code, HTML blocks and dividers are leaves, for which cmark sends no leave event, so
            // they are finished on entering.
            return finish();
        }
        case CMARK_NODE_HTML_BLOCK:
            start(Block::Kind::Code);
            block_.label = "html";
            block_.text = withoutLastBreaks(view(cmark_node_get_literal(node)));
            return finish();
        case CMARK_NODE_THEMATIC_BREAK: start(Block::Kind::Divider); return finish();
        default: break;
        }
        if (type == CMARK_NODE_TABLE)
            startTable(node);
        else if (type == CMARK_NODE_TABLE_CELL)
            startCell();
    }

    void leaveBlock(cmark_node*, cmark_node_type type)
    {
        switch (type) {
        case CMARK_NODE_BLOCK_QUOTE: quotes_.pop_back(); --depth_; return;
        case CMARK_NODE_LIST: numbers_.pop_back(); return;
        case CMARK_NODE_ITEM: --depth_; return;
        case CMARK_NODE_PARAGRAPH:
        case CMARK_NODE_HEADING: return finish();
        default: break;
        }
        if (type == CMARK_NODE_TABLE)
            finish();
        else if (type == CMARK_NODE_TABLE_CELL)
            block_.cells.back().to = static_cast<std::uint32_t>(block_.text.size());
    }

    // From here on a longer text is read again. An item of a list settles those before it, or each word of a long list would
    // cost as much as all of it.
    void settle(cmark_node* node, std::uint32_t number)
    {
        settledLine_ = cmark_node_get_start_line(node);
        settled_.blocks = blocks_.size();
        settled_.number = number;
    }

    void enterList(cmark_node* node)
    {
        const bool isNumbered = cmark_node_get_list_type(node) == CMARK_ORDERED_LIST;
        std::int64_t number = isNumbered ? cmark_node_get_list_start(node) : -1;
        // Text that is read again may start at an item whose written number isn't the one shown:
        // in "3. a\n3. b" the second is 4, which comes in as firstNumber_.
        if (isNumbered && firstNumber_ && depth_ == 0)
            number = firstNumber_;
        numbers_.push_back(number);
    }

    void enterItem(cmark_node* node)
    {
        std::int64_t& number = numbers_.back();
        // Reading can begin here only if the line is still an item when it stands alone: with four
        // blanks before it, from column 5 on, it would be indented code. The first item needs no
        // call, as its list has just settled the same place.
        if (depth_ == 0 && cmark_node_previous(node) && cmark_node_get_start_column(node) <= 4)
            settle(node, static_cast<std::uint32_t>(std::max<std::int64_t>(number, 0)));
        if (view(cmark_node_get_type_string(node)) == "tasklist")
            marker_ = cmark_gfm_extensions_get_tasklist_item_checked(node) ? "☑" : "☐";
        else
            marker_ = number < 0 ? std::string(bullet) : fmt::format("{}.", number);
        if (number >= 0)
            ++number;
        ++depth_;
    }

    void startParagraph(cmark_node* node, cmark_node* parent)
    {
        const cmark_node_type around = cmark_node_get_type(parent);
        // The first paragraph of an item is drawn as the item itself, so it takes the marker and
        // the depth outside. Later ones stand at the depth inside. An item that begins with
        // something else, such as code, draws no marker, and the next item overwrites it.
        if (around == CMARK_NODE_ITEM && !cmark_node_previous(node)) {
            start(Block::Kind::Item, depth_ - 1);
            block_.label = std::exchange(marker_, {});
        } else {
            start(Block::Kind::Prose, around == CMARK_NODE_BLOCK_QUOTE ? depth_ - 1 : depth_);
        }
        sourceLine_ = cmark_node_get_start_line(node);
        bulletColumns_.clear();
    }

    void startTable(cmark_node* node)
    {
        start(Block::Kind::Table);
        const std::uint8_t* sides = cmark_gfm_extensions_get_table_alignments(node);
        std::transform(sides, sides + cmark_gfm_extensions_get_table_columns(node), std::back_inserter(block_.columns), sideOf);
    }

    void startCell()
    {
        // The count of cells tells where a row begins: with 2 columns the third cell finds 2
        // before it, 2 % 2 is 0, and a line break goes in. These separators lie outside the cells'
        // ranges, whose ends leaveBlock sets.
        if (!block_.cells.empty())
            block_.text += block_.cells.size() % block_.columns.size() == 0 ? '\n' : '\t';
        const auto place = static_cast<std::uint32_t>(block_.text.size());
        block_.cells.push_back({place, place});
    }

    void start(Block::Kind kind) { start(kind, depth_); }
    void start(Block::Kind kind, std::size_t depth)
    {
        block_ = {};
        block_.kind = kind;
        // Text can nest deeper than 16 bits count, so the depth stops at 65535 and doesn't wrap
        // round.
        block_.depth = static_cast<std::uint16_t>(std::min<std::size_t>(depth, 0xffff));
        block_.quote = quotes_.empty() ? -1 : static_cast<std::int32_t>(quotes_.back());
    }

    void finish()
    {
        // A paragraph that is nothing but one image of a file becomes a picture. add joins
        // touching runs, so an alt text in several pieces is still one run; a word beside it or a
        // further style on it leaves the paragraph prose.
        if (block_.kind == Block::Kind::Prose && block_.runs.size() == 1 && block_.runs[0].looks == image
            && block_.runs[0].to - block_.runs[0].from == block_.text.size() && isFile(block_.addresses[block_.runs[0].address]))
            block_.kind = Block::Kind::Picture;
        block_.text.shrink_to_fit(); // a long conversation has many thousands of them
        block_.runs.shrink_to_fit();
        blocks_.push_back(std::make_shared<const Block>(std::move(block_)));
    }

    void enterInline(cmark_node* node, cmark_node_type type)
    {
        switch (type) {
        case CMARK_NODE_TEXT: return addText(view(cmark_node_get_literal(node)));
        case CMARK_NODE_SOFTBREAK:
            ++sourceLine_;
            atLineStart_ = true;
            return add(" ");
        case CMARK_NODE_LINEBREAK:
            ++sourceLine_;
            atLineStart_ = true;
            // In the text of a table a line break separates rows, so a cell can't hold one.
            return add(block_.kind == Block::Kind::Table ? " " : "\n");
        case CMARK_NODE_HTML_INLINE: return addFlat(view(cmark_node_get_literal(node)));
        case CMARK_NODE_CODE: {
            styles_.push_back({static_cast<std::uint8_t>(looks() | monospace), address()});
            addFlat(view(cmark_node_get_literal(node)));
            return styles_.pop_back();
        }
        case CMARK_NODE_EMPH: return style(emphasis);
        case CMARK_NODE_STRONG: return style(strong);
        case CMARK_NODE_LINK: {
            const std::string_view target = view(cmark_node_get_url(node));
            // A style is pushed even if it changes nothing, since leaveInline pops one for each
            // node it leaves. A link that isPage turns down keeps its words but not its address.
            return isPage(target) ? style(link, target) : style(0);
        }
        case CMARK_NODE_IMAGE: {
            const std::string_view target = view(cmark_node_get_url(node));
            style(image, target);
            if (!cmark_node_first_child(node))
                add(fileName(target));
            return;
        }
        default: return style(type == CMARK_NODE_STRIKETHROUGH ? struck : 0);
        }
    }

    void leaveInline(cmark_node_type) { styles_.pop_back(); }

    struct Style {
        std::uint8_t looks;
        std::uint32_t address;
    };
    std::uint8_t looks() const { return styles_.empty() ? 0 : styles_.back().looks; }
    std::uint32_t address() const { return styles_.empty() ? 0 : styles_.back().address; }
    void style(std::uint8_t look) { styles_.push_back({static_cast<std::uint8_t>(looks() | look), address()}); }
    void style(std::uint8_t look, std::string_view target)
    {
        styles_.push_back({static_cast<std::uint8_t>(looks() | look), static_cast<std::uint32_t>(block_.addresses.size())});
        block_.addresses.emplace_back(target);
    }

    // Lines that begin with "•" are items too: models write them, and Markdown doesn't know them.
    void addText(std::string_view text)
    {
        const bool beginsLine = block_.text.empty() || std::exchange(atLineStart_, false);
        if (beginsLine && text.size() > bullet.size() && text.starts_with(bullet) && block_.kind != Block::Kind::Heading
            && block_.kind != Block::Kind::Table && (text[bullet.size()] == ' ' || text[bullet.size()] == '\t')) {
            startBulletItem();
            text.remove_prefix(std::min(text.size(), text.find_first_not_of(" \t", bullet.size())));
        }
        add(text);
    }

    void startBulletItem()
    {
        // The depth comes from the bullet's column in the source, as cmark drops the blanks before
        // a paragraph's lines. Columns 0, 4 and 2 give the depths 0, 1 and 1: 4 is popped, then 2
        // pushed above 0.
        if (!lines_)
            lines_.emplace(markdown_);
        const std::size_t line = lines_->startOf(sourceLine_);
        const std::size_t column = markdown_.find(bullet, line) - line;
        // Bullets within a list item stand one deeper than it. This is fixed at the first bullet,
        // before block_ becomes an item because of a bullet itself.
        if (bulletColumns_.empty())
            bulletDepth_ = block_.depth + (block_.kind == Block::Kind::Item);
        while (!bulletColumns_.empty() && bulletColumns_.back() > column)
            bulletColumns_.pop_back();
        if (bulletColumns_.empty() || bulletColumns_.back() < column)
            bulletColumns_.push_back(column);

        // What stood before the bullet becomes a block of its own, without the blank or break that
        // the end of the line added. The runs are cut to match, and one that held only this blank
        // goes.
        if (!block_.text.empty()) {
            if (block_.text.ends_with(' ') || block_.text.ends_with('\n'))
                block_.text.pop_back();
            for (Run& run : block_.runs)
                run.to = std::min(run.to, sizeOf(block_));
            std::erase_if(block_.runs, [](const Run& run) { return run.from >= run.to; });
            finish();
        }
        start(Block::Kind::Item, bulletDepth_ + bulletColumns_.size() - 1);
        block_.label = bullet;
    }

    void addFlat(std::string_view text) // inside a paragraph a line break of the source is a blank
    {
        for (std::size_t end; (end = text.find('\n')) != text.npos; text.remove_prefix(end + 1)) {
            // A tag can run over several lines, and startBulletItem finds a later bullet by this
            // count.
            ++sourceLine_;
            add(text.substr(0, end));
            add(" ");
        }
        add(text);
    }

    void add(std::string_view text)
    {
        const auto from = static_cast<std::uint32_t>(block_.text.size());
        block_.text += text;
        const auto to = static_cast<std::uint32_t>(block_.text.size());
        // Text without a look gets no run: "a **b**" becomes "a b" with one run from byte 2 to 3.
        if (!looks() || from == to)
            return;
        // Pieces that look the same are joined: "**a\nb**" comes as "a", " " and "b" and ends as
        // one run from 0 to 3. Without comparing addresses, two links side by side would become
        // one.
        if (!block_.runs.empty()) {
            Run& last = block_.runs.back();
            if (last.to == from && last.looks == looks() && last.address == address()) {
                last.to = to;
                return;
            }
        }
        block_.runs.push_back({from, to, address(), looks()});
    }

    std::string_view markdown_;
    std::uint32_t firstNumber_;
    Blocks& blocks_;
    // Has to be declared after blocks_, whose size it reads. If the text has no blocks it stays
    // like this: byte 0, and the blocks that were there before.
    Settled settled_{.blocks = blocks_.size()};
    int settledLine_ = 1;

    Block block_; // being read
    std::vector<Style> styles_;
    std::size_t depth_ = 0;
    std::vector<std::size_t> quotes_;   // the depths of those around
    std::vector<std::int64_t> numbers_; // of the next item in each list around; -1: none
    std::string marker_;                // of the item around, until it is drawn

    std::optional<Lines> lines_;
    int sourceLine_ = 1;
    bool atLineStart_ = false;
    std::vector<std::size_t> bulletColumns_; // of the "•" around, in this paragraph
    std::size_t bulletDepth_ = 0;              // of the outermost
};

} // namespace

std::string_view withoutLastBreaks(std::string_view code)
{
    while (true) {
        const std::size_t before = code.size();
        for (const std::string_view end : {"\n", "\v", "\f", "\r", "\u0085", "\u2028", "\u2029"})
            if (code.ends_with(end))
                code.remove_suffix(end.size());
        if (code.size() == before)
            return code;
    }
}

Settled readBlocks(std::string_view markdown, std::uint32_t number, Blocks& blocks)
{
    return BlockReader(markdown, number, blocks).read();
}

} // namespace korvo::content
