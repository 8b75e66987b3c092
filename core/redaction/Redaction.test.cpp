#include "core/redaction/Redaction.h"

#include "core/korvo_core.h"
#include "core/redaction/SecretFinder.h"

#include <gtest/gtest.h>
#include <random>

namespace korvo::core {
namespace {

std::string redacted(std::string_view text)
{
    std::string output(text.size() * 4 + 64, '\0');
    const Redaction redaction = redactSecrets(text, output);
    EXPECT_FALSE(redaction.isTruncated);
    EXPECT_EQ(redaction.secrets, countSecrets(text));
    output.resize(redaction.length);
    return output;
}

void expectAll(std::initializer_list<std::pair<std::string, std::string>> cases)
{
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(redacted(text), expected) << text;
}

void expectUnchanged(std::initializer_list<std::string> texts)
{
    for (const std::string& text : texts)
        EXPECT_EQ(redacted(text), text);
}

const std::string hex = "0123456789abcdef";

TEST(Redaction, KnowsTheTokensOfServices)
{
    for (const std::string_view beginning : {
             "sk-",   "sk_live_", "sk_test_",    "rk_live_", "pk_live_", "ghp_",  "gho_",    "ghu_",
             "ghs_",  "ghr_",     "github_pat_", "glpat-",   "xoxb-",    "xoxp-", "xoxa-",   "xoxs-",
             "xoxe.", "xoxe-",    "xapp-",       "AKIA",     "ASIA",     "AIza",  "ya29.",   "eyJ",
             "npm_",  "pypi-",    "hf_",         "shpat_",   "sq0atp-",  "SG.",   "dop_v1_", "whsec_",
         }) {
        const std::string token(beginning);
        EXPECT_EQ(redacted("use " + token + "abcdefabcdef, please"), "use [redacted], please") << token;
        EXPECT_EQ(redacted("use " + token + "abcdefabcde, please"), "use " + token + "abcdefabcde, please");
        EXPECT_EQ(redacted("x_" + token + "abcdefabcdef"), "x_" + token + "abcdefabcdef");
    }
}

TEST(Redaction, KnowsHeadersLinksAndKeyBlocks)
{
    expectAll({
        {"Authorization: Bearer aB3dE5gH7jK9mN1pQ3", "Authorization: Bearer [redacted]"},
        {"say bearer abcdefgh1 twice", "say bearer [redacted] twice"},
        {"BASIC abcdefghijklmnopqrst", "BASIC [redacted]"},
        {"Cookie: a=b; c=d", "Cookie: [redacted]; c=d"},
        {"Set-Cookie: id=x", "Set-Cookie: [redacted]"},
        {"https://me:word@host/x", "https://[redacted]@host/x"},
        {"ssh://a:b@c@host", "ssh://[redacted]@host"},
        {"a -----BEGIN RSA KEY-----\nx\n-----END RSA KEY----- b", "a [redacted] b"},
        {"-----begin KEY-----\nx\n-----end KEY-----", "[redacted]"},
        {"-----BEGIN KEY-----\nx\n-----END KEY", "[redacted]"},
    });
    expectUnchanged({"https://me@host/x", "https://host/a:b@c", "say bearer abcdefgh twice", "a basic Principle",
                     "X-Authorization: x", "-----BEGIN", "https://" + std::string(256, 'x') + ":b@c"});
}

TEST(Redaction, KnowsValuesByTheirNames)
{
    expectAll({
        {"password=x", "password=[redacted]"},
        {"db_password = x&y", "db_password = [redacted]&y"},
        {"dbpassword='a\\'b' c", "dbpassword='[redacted]' c"},
        {R"({"apiKey": "a b", "password": "null"})", R"({"apiKey": "[redacted]", "password": "[redacted]"})"},
        {R"("{\"client_secret\":\"a\",\"x\":1}")", R"("{\"client_secret\":\"[redacted]\",\"x\":1}")"},
        {"GITHUB_TOKEN=a", "GITHUB_TOKEN=[redacted]"},
        {"HTTPToken=a", "HTTPToken=[redacted]"},
        {"access-key:\n  a", "access-key:\n  [redacted]"},
        {"token: Bearer x", "token: Bearer [redacted]"},
        {"password=null", "password=[redacted]"},
        {"password: x", "password: [redacted]"},
        {"run --password x --token y", "run --password [redacted] --token [redacted]"},
        {"run --password \"x y\" z", "run --password \"[redacted]\" z"},
        {"passphrase \t: x}", "passphrase \t: [redacted]}"},
    });
    expectUnchanged({"your password: x", R"({"token": null, "secret": true})", "mytoken=a", "MYTOKEN=a", "token_=a",
                     "password=", "password: \"\"", "--password  x", "--token --other", "--password\nx", "--token",
                     "the secret is out", "tokens=3"});
}

TEST(Redaction, KnowsWhatChanceMakes)
{
    expectAll({
        {hex + hex, "[redacted]"},
        {hex + hex + hex + hex, "[redacted]"},
        {"a1b2c3d4e5f6", "[redacted]"},
        {"x/a1B2c3D4e5F6+g7==", "[redacted]"},
        {"code K7 9Q 2X 4M B8 1Z then", "code [redacted] then"},
        {"K7Q2 9QX4 2XB1 4MZ7 word", "[redacted] word"},
        {std::string(20, 'a') + std::string(11, 'B') + "=", "[redacted]"},
    });
    expectUnchanged({hex + hex + "01234567", "/usr/lib/x86_64-linux-gnu/libstdc++.so.6", "internationalisation",
                     "a 1 b 2 c 3", "commit/" + hex + hex + "01234567/x", "1234567890123456",
                     "this is 1 of 4 old big red cats", "Überraschung é漢"});
}

// What a rule says of a place must not depend on the places that were asked about before.
TEST(Redaction, FindsTheSameFromEveryPlace)
{
    std::mt19937 random(7);
    for (const std::string_view alphabet : {"a1/=", "aB1 ", "a1 ", "1 1 1 1 1 a", "0f/"}) {
        for (int round = 0; round < 100; ++round) {
            std::string text(1 + random() % 400, ' ');
            for (char& character : text)
                character = alphabet[random() % alphabet.size()];
            if (alphabet == "0f/") // hashes between slashes
                for (std::size_t place = 0; place < text.size(); place += 41)
                    text[place] = random() % 4 == 0 ? '0' : '/';
            LooseTokens tokens(text);
            GroupedCodes codes(text);
            for (std::size_t place = 0; place < text.size(); ++place) {
                if (place != 0 && is(alphanumeric, text[place - 1]))
                    continue;
                ASSERT_EQ(tokens.endAt(place), LooseTokens(text).endAt(place)) << text << " at " << place;
                if (is(alphanumeric, text[place])) {
                    ASSERT_EQ(codes.endAt(place), GroupedCodes(text).endAt(place)) << text << " at " << place;
                }
            }
        }
    }
}

// The end of a code by its definition, group after group.
std::size_t codeEnd(std::string_view text, std::size_t begin)
{
    std::size_t code = 0;
    std::string letters;
    for (std::size_t place = begin;;) {
        const std::size_t end = runEnd(text, place, alphanumeric);
        const std::string_view group = text.substr(place, end - place);
        const bool hasDigit = std::ranges::any_of(group, [](char character) { return is(digit, character); });
        if (group.empty() || group.size() > 4 || (group.size() >= 3 && !hasDigit))
            return code;
        letters += group;
        std::size_t changes = 0;
        std::uint8_t kinds = 0;
        for (std::size_t at = 0; at < letters.size(); ++at) {
            kinds |= kindOf(letters[at]);
            changes += at != 0 && (kindOf(letters[at]) & alphanumeric) != (kindOf(letters[at - 1]) & alphanumeric);
        }
        const std::size_t length = letters.size();
        if (length >= 12 && (kinds & letter) != 0 && (kinds & digit) != 0 &&
            (2 * changes + 1 >= length || (length >= 32 && 5 * changes >= length)))
            code = end;
        if (end == text.size() || text[end] != ' ')
            return code;
        place = end + 1;
    }
}

TEST(Redaction, FollowsCodesToTheirEnd)
{
    std::mt19937 random(8);
    for (int round = 0; round < 100; ++round) {
        std::string text;
        for (std::size_t groups = random() % 300; groups-- > 0;) {
            const bool isDull = random() % 8 < static_cast<unsigned>(round % 9);
            text += isDull ? "1" : std::string_view("aB1b2").substr(random() % 3, 1 + random() % 2);
            text += random() % 500 == 0 ? "  " : " ";
        }
        GroupedCodes codes(text);
        for (std::size_t place = 0; place < text.size(); ++place)
            if (is(alphanumeric, text[place]) && (place == 0 || text[place - 1] == ' ')) {
                ASSERT_EQ(codes.endAt(place), codeEnd(text, place)) << text << " at " << place;
            }
    }
}

TEST(Redaction, StopsWhereTheOutputEnds)
{
    std::array<char, 12> output;
    const Redaction cut = redactSecrets("password=x and more", output);
    EXPECT_EQ(std::tuple(std::string_view(output.data(), cut.length), cut.secrets, cut.isTruncated),
              std::tuple("password=[re", 1u, true));
    EXPECT_TRUE(redactSecrets("thirteen byte", output).isTruncated);
    EXPECT_FALSE(redactSecrets("twelve bytes", output).isTruncated);

    const auto redact = [&](std::string_view text, std::size_t capacity, std::size_t& length) {
        return korvo_voice_trace_redact(reinterpret_cast<const std::uint8_t*>(text.data()), text.size(),
                                        reinterpret_cast<std::uint8_t*>(output.data()), capacity, &length);
    };
    std::size_t length = 7;
    EXPECT_EQ(redact("secret=x", 12, length), KORVO_TOO_SHORT);
    EXPECT_EQ(length, 7u);
    EXPECT_EQ(redact("hello", 5, length), KORVO_SUCCESS);
    EXPECT_EQ(length, 5u);
    EXPECT_EQ(redact({}, 0, length), KORVO_SUCCESS);
    EXPECT_EQ(length, 0u);
    EXPECT_EQ(redact({output.data(), 5}, 5, length), KORVO_INVALID_ARGUMENT);
}

} // namespace
} // namespace korvo::core
