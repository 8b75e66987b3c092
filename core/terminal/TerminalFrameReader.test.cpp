#include "core/terminal/TerminalFrameReader.h"

#include <gtest/gtest.h>
#include <lz4.h>

namespace korvo::core {
namespace {

using namespace std::string_literals;

struct Cell {
    std::string text = " ";
    std::uint8_t width = 1;
    std::uint32_t foreground = 0;
    std::uint32_t background = 0;
    std::uint16_t attributes = 0;
    friend bool operator==(const Cell&, const Cell&) = default;
};

struct Row {
    std::uint32_t index = 0;
    std::uint32_t wrapped = 0;
    std::vector<Cell> cells;
    friend bool operator==(const Row&, const Row&) = default;
};

std::string number(std::uint64_t value, int bytes)
{
    std::string text;
    for (int place = bytes - 1; place >= 0; --place)
        text += static_cast<char>(place < 8 ? value >> (8 * place) : 0);
    return text;
}

std::string style(const Cell& cell)
{
    return number(cell.foreground, 4) + number(cell.background, 4) + number(cell.attributes, 2);
}

std::string rowStart(std::uint8_t version, const Row& row, int encoding)
{
    return number(row.index, 2) + number(row.wrapped, 1) + number(row.cells.size(), 2) +
           (version == 4 ? "" : number(encoding, 1));
}

std::string plainRow(std::uint8_t version, const Row& row)
{
    std::string text = rowStart(version, row, 0);
    for (const Cell& cell : row.cells)
        text += number(cell.width, 1) + number(cell.text.size(), 1) + cell.text + style(cell);
    return text;
}

// Every kind of item in turn.
std::string compactRow(std::uint8_t version, const Row& row)
{
    std::string text = rowStart(version, row, 1);
    const Cell* last = nullptr;
    Cell current{.text = ""};
    for (std::size_t place = 0; place < row.cells.size(); last = &row.cells[place - 1]) {
        const Cell& cell = row.cells[place];
        std::size_t run = 1;
        while (place + run < row.cells.size() && row.cells[place + run] == cell)
            ++run;
        if (last != nullptr && *last == cell) {
            text += "\xC1" + number(run, 2);
            place += run;
            continue;
        }
        if (style(cell) != style(current))
            text += "\xC0" + style(current = cell);
        if (cell.text.size() == 1 && cell.width == 1)
            text += "\xC2" + number(1, 2) + cell.text;
        else
            text += number(cell.width << 6 | cell.text.size(), 1) + cell.text;
        ++place;
    }
    return text;
}

struct Frame {
    std::uint8_t version = 6;
    std::uint16_t columns = 10;
    std::uint16_t rows = 5;
    std::uint16_t rowCount = 0;
    std::uint8_t flags = 0;
    std::string body;

    std::string bytes() const
    {
        std::string frame = "KRVS" + number(version, 1) + number(9, 8) + number(columns, 2) + number(rows, 2) +
                            number(3, 2) + number(4, 2) + number(1, 1) + number(5, 4) + number(1, 1) +
                            number(rowCount, 2) + number(11, 4) + number(12, 8) + number(13, 4) + number(2, 1) +
                            number(1, 1) + number(0x02010203, 4) + number(0, 4) + number(0x02040506, 4) +
                            number(flags, 1);
        if ((flags & 4) == 0)
            return frame + body;
        std::string packed(LZ4_compressBound(static_cast<int>(body.size())), '\0');
        packed.resize(LZ4_compress_default(body.data(), packed.data(), static_cast<int>(body.size()),
                                           static_cast<int>(packed.size())));
        return frame + number(body.size(), 2) + number(packed.size(), 2) + packed;
    }
};

struct Received {
    korvo_status status = 0;
    korvo_terminal_frame_header header{};
    std::vector<Row> rows;
};

Received receive(const std::string& frame)
{
    Received received;
    const auto takeRow = [](void* context, std::uint32_t index, std::uint32_t wrapped, const korvo_terminal_cell* cells,
                            std::size_t count) {
        Row row{index, wrapped, {}};
        for (const korvo_terminal_cell& cell : std::span(cells, count))
            row.cells.push_back({std::string(cell.text, cell.text + cell.text_length), cell.width, cell.foreground,
                                 cell.background, cell.attributes});
        static_cast<Received*>(context)->rows.push_back(row);
    };
    received.status = korvo_terminal_frame_read(reinterpret_cast<const std::uint8_t*>(frame.data()), frame.size(),
                                                &received.header, &received, takeRow);
    return received;
}

const std::vector<Row> sample = {
    {0, 1, {{"a"}, {"a"}, {"a"}, {"漢", 2}, {"", 0}, {"é", 1, 0x01000007, 0x02102030, 0x5FF}, {"b", 1, 0x01000007, 1, 1}}},
    {4, 0, {}},
    {2, 0, std::vector<Cell>(10, Cell{std::string(32, 'x')})},
};

TEST(TerminalFrameReader, BringsEveryVersionCellForCell)
{
    for (const auto& [version, isCompact, flags] :
         {std::tuple(4, false, 0), std::tuple(5, false, 0), std::tuple(5, true, 0), std::tuple(6, false, 0),
          std::tuple(6, true, 0), std::tuple(6, true, 4)}) {
        Frame frame{
            .version = static_cast<std::uint8_t>(version), .rowCount = 3, .flags = static_cast<std::uint8_t>(flags)};
        for (const Row& row : sample)
            frame.body += isCompact ? compactRow(frame.version, row) : plainRow(frame.version, row);
        const Received received = receive(frame.bytes());
        EXPECT_EQ(received.status, KORVO_SUCCESS);
        EXPECT_EQ(received.rows, sample) << version << isCompact << flags;
    }
    const korvo_terminal_frame_header header = receive(Frame{.version = 4}.bytes()).header;
    EXPECT_EQ(std::tuple(header.sequence, header.first_line, header.columns, header.rows, header.cursor_row,
                         header.cursor_column, header.cursor_visible, header.modes, header.full, header.row_count),
              std::tuple(9u, 12u, 10, 5, 3, 4, 1u, 5u, 1u, 0u));
    EXPECT_EQ(std::tuple(header.history, header.epoch, header.cursor_shape, header.cursor_blinks, header.foreground,
                         header.background, header.cursor_color, header.palette_present, header.link_count),
              std::tuple(11u, 13u, 2u, 1u, 0x02010203u, 0u, 0x02040506u, 0u, UINT32_MAX));
}

const std::string palette = number(2, 2) + "\x07" + number(0x102030, 4) + "\xFF" + number(0, 4);
const std::string links = number(2, 2) + number(8, 2) + "http://a" + number(9, 2) + "https://b" + number(1, 2) +
                          number(4, 2) + number(2, 2) + number(10, 2) + number(1, 2);

TEST(TerminalFrameReader, ListsPaletteAndLinks)
{
    const std::string frame =
        Frame{.rowCount = 1, .flags = 7, .body = plainRow(6, sample[0]) + palette + links}.bytes();
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(frame.data());
    const Received received = receive(frame);
    EXPECT_EQ(std::tuple(received.status, received.header.palette_count, received.header.link_count),
              std::tuple(0u, 2u, 1u));

    std::array<korvo_terminal_palette_entry, 2> entries{};
    std::size_t count = 7;
    EXPECT_EQ(korvo_terminal_frame_palette(bytes, frame.size(), nullptr, 0, &count), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(count, 7u);
    EXPECT_EQ(korvo_terminal_frame_palette(bytes, frame.size(), entries.data(), 1, &count), KORVO_TOO_SHORT);
    EXPECT_EQ(count, 2u);
    EXPECT_EQ(entries[0].rgb, 0u);
    EXPECT_EQ(korvo_terminal_frame_palette(bytes, frame.size(), entries.data(), 2, &count), KORVO_SUCCESS);
    EXPECT_EQ(std::tuple(entries[0].index, entries[0].rgb, entries[1].index), std::tuple(7u, 0x102030u, 255u));

    korvo_terminal_link link;
    EXPECT_EQ(korvo_terminal_frame_links(bytes, frame.size(), &link, 1, &count), KORVO_SUCCESS);
    EXPECT_EQ(std::tuple(count, link.row, link.start_column, link.end_column), std::tuple(1u, 4, 2, 10));
    EXPECT_EQ(std::string(link.uri, link.uri + link.uri_length), "https://b");

    const std::string bare = Frame().bytes();
    EXPECT_EQ(
        korvo_terminal_frame_links(reinterpret_cast<const std::uint8_t*>(bare.data()), bare.size(), nullptr, 0, &count),
        KORVO_SUCCESS);
    EXPECT_EQ(count, 0u);
}

TEST(TerminalFrameReader, RefusesTheWholeFrameForOneBrokenRule)
{
    const std::string good = plainRow(6, sample[0]);
    const auto header = [](std::size_t place, std::string bytes) {
        std::string frame = Frame().bytes();
        return frame.replace(place, bytes.size(), bytes);
    };
    const auto rows = [&](std::string second) { return Frame{.rowCount = 2, .body = good + second}.bytes(); };
    const auto compact = [&](int cells, std::string items) {
        return rows(rowStart(6, {1, 0, std::vector<Cell>(cells)}, 1) + items);
    };
    const auto cells = [&](std::vector<Cell> list) { return rows(plainRow(6, {1, 0, std::move(list)})); };
    const auto section = [&](std::uint8_t flags, std::string body) {
        return Frame{.rowCount = 1, .flags = flags, .body = good + body}.bytes();
    };
    const auto linkTo = [&](std::string address) {
        return section(2,
                       number(1, 2) + number(address.size(), 2) + address + number(1, 2) + number(1, 6) + number(0, 2));
    };
    const auto span = [&](int row, int start, int end, int address) {
        return section(2, number(1, 2) + number(8, 2) + "http://a" + number(1, 2) + number(row, 2) + number(start, 2) +
                              number(end, 2) + number(address, 2));
    };
    std::string packed = Frame{.rowCount = 1, .flags = 4, .body = good}.bytes();
    const auto repacked = [&](std::size_t place, std::string bytes) {
        return std::string(packed).replace(place, bytes.size(), bytes);
    };

    const std::pair<const char*, std::string> cases[] = {
        {"short header", Frame().bytes().substr(0, 59)},
        {"magic", header(0, "KRVX")},
        {"old version", header(4, "\3")},
        {"new version", header(4, "\7")},
        {"no column", header(13, "\0\0"s)},
        {"501 columns", header(13, number(501, 2))},
        {"no row", header(15, "\0\0"s)},
        {"301 rows", header(15, number(301, 2))},
        {"cursor visible", header(21, "\2")},
        {"modes", header(22, number(16, 4))},
        {"full", header(26, "\2")},
        {"row count", header(27, number(6, 2))},
        {"cursor shape", header(45, "\3")},
        {"cursor blinks", header(46, "\2")},
        {"indexed foreground", header(47, "\1")},
        {"indexed background", header(51, "\1")},
        {"indexed cursor colour", header(55, "\1")},
        {"flags", header(59, "\x08")},
        {"flags of version 5", Frame{.version = 5, .flags = 2, .body = number(0, 4)}.bytes()},
        {"missing row", rows("")},
        {"row index", rows(plainRow(6, {5, 0, {}}))},
        {"wrapped", rows(plainRow(6, {1, 2, {}}))},
        {"cell count", cells(std::vector<Cell>(11))},
        {"row encoding", rows(rowStart(6, {1, 0, {}}, 2))},
        {"cut cell", cells({{"a"}}).substr(0, 170)},
        {"width", cells({{"a", 3}})},
        {"text length", cells({{std::string(33, 'a')}})},
        {"text", cells({{"\xff"}})},
        {"cell foreground", cells({{"a", 1, 0x03000000}})},
        {"cell background", cells({{"a", 1, 0, 0x03000000}})},
        {"attributes", cells({{"a", 1, 0, 0, 0x600}})},
        {"wide without its half", cells({{"漢", 2}, {"a"}})},
        {"wide at the end", cells({{"漢", 2}})},
        {"half without its wide", cells({{"", 0}})},
        {"unknown item", compact(1, "\xC3")},
        {"two styles", compact(1, "\xC0" + number(0, 10) + "\xC0" + number(0, 10) + "\x41" "a")},
        {"compact style", compact(1, "\xC0\3" + number(0, 9) + "\x41" "a")},
        {"compact text length", compact(1, "\x61" + std::string(33, 'a'))},
        {"repeat of nothing", compact(1, "\xC1" + number(1, 2))},
        {"repeat after a style", compact(2, "\x41" "a\xC0" + number(0, 10) + "\xC1" + number(1, 2))},
        {"no repeat", compact(2, "\x41" "a\xC1" + number(0, 2) + "\x41" "a")},
        {"long repeat", compact(2, "\x41" "a\xC1" + number(2, 2))},
        {"repeated wide", compact(3, "\x81" "a\xC1" + number(1, 2) + "\0"s)},
        {"empty run", compact(1, "\xC2" + number(0, 2) + "\x41" "a")},
        {"long run", compact(1, "\xC2" + number(2, 2) + "ab")},
        {"control character in a run", compact(1, "\xC2" + number(1, 2) + "\x7f")},
        {"palette index twice", section(1, number(2, 2) + "\7" + number(0, 4) + "\7" + number(0, 4))},
        {"palette colour", section(1, number(1, 2) + "\7\1" + number(0, 3))},
        {"palette count", section(1, number(257, 2) + std::string(257 * 5, '\0'))},
        {"link without an address", linkTo("http://")},
        {"link scheme", linkTo("ftp://a")},
        {"link with a blank", linkTo("http://a b")},
        {"link with a backslash", linkTo("http://a\\b")},
        {"long link", linkTo("http://" + std::string(506, 'a'))},
        {"65 links", section(2, number(65, 2))},
        {"link without a span", section(2, number(1, 2) + number(8, 2) + "http://a" + number(0, 2))},
        {"span without a link", section(2, number(0, 2) + number(1, 2) + number(0, 4) + number(1, 2) + number(0, 2))},
        {"span row", span(5, 0, 1, 0)},
        {"empty span", span(0, 1, 1, 0)},
        {"span end", span(0, 0, 11, 0)},
        {"span link", span(0, 0, 1, 1)},
        {"something left", section(0, "x")},
        {"no unpacked length", repacked(60, "\0\0"s)},
        {"long unpacked length", repacked(60, number(24'577, 2))},
        {"other unpacked length", repacked(60, number(good.size() + 1, 2))},
        {"packed length", packed.substr(0, packed.size() - 1)},
        {"packed bytes", repacked(64, "\xff\xff\xff")},
    };
    for (const auto& [rule, frame] : cases) {
        const Received received = receive(frame);
        EXPECT_EQ(received.status, KORVO_MALFORMED) << rule;
        EXPECT_TRUE(received.rows.empty()) << rule;
        EXPECT_EQ(received.header.columns, 0) << rule;
    }
    EXPECT_EQ(receive(linkTo("http://a")).status, KORVO_SUCCESS);
    EXPECT_EQ(receive(packed).status, KORVO_SUCCESS);
    EXPECT_EQ(receive(compact(2, "\x41" "a\xC1" + number(1, 2))).status, KORVO_SUCCESS);
}

} // namespace
} // namespace korvo::core
