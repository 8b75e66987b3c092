#pragma once

#include "core/records/provider/RecordReader.h"
#include "host/provider/AgentProtocol.h"
#include "host/provider/LineTranslator.h"

#include <gtest/gtest.h>

namespace korvo::host::testing {

// A session of an agent: lines in, records out, as one readable text. Every record goes through the reader that stands
// before all clients, since one that it refuses would end the session's history in the app for good.
class TranslatedSession {
public:
    explicit TranslatedSession(TranslationState state, std::string_view nativeSession = "s1")
        : state_(std::move(state)), context_{.nativeSession = nativeSession}
    {
    }

    // The records, one a line, without the members that say nothing; the refusal behind "-> "; or the error's name.
    // Digests are #1, #2 and so on, in the order in which the session met them.
    std::string operator()(std::string_view line)
    {
        const TranslationState before = state_;
        Arena arena;
        const auto translation = translateProviderLine(line, context_, state_, arena);
        if (!translation) {
            EXPECT_EQ(state_, before) << "a failed line changed the state";
            return std::string(errorName(translation.error()));
        }
        std::string told;
        written_.clear();
        for (const ProviderRecord& record : translation->records)
            told += (told.empty() ? "" : "\n") + shortText(record);
        if (!translation->reply.empty())
            told += fmt::format("\n-> {}", translation->reply.substr(0, translation->reply.size() - 1));
        return told;
    }

    void prompt(std::string_view command) { EXPECT_TRUE(protocolOf(AgentKind::Codex).beginTurn(state_, command)); }

    void screen() { context_.screening = true; }

    // The records of the last line as they would be stored, one a line.
    const std::string& written() const { return written_; }
    const TranslationState& state() const { return state_; }

private:
    std::string shortText(ProviderRecord record)
    {
        std::string text = json::toText(record).value();
        written_ += text + "\n";
        Arena arena;
        const auto read = core::readProviderRecord(text, arena);
        EXPECT_TRUE(read) << errorName(read.error()) << "\n" << text;
        if (record.lifecycleDigest) { // is for the store alone
            record.lifecycleDigest.reset();
            text = json::toText(record).value();
        }
        for (const std::string_view nothing :
             {R"("version":1,)", R"("provider":"claude",)", R"("provider":"acp",)", R"("provider":"codex",)",
              R"("provider":"opencode",)",              R"("session_id":"s1",)",
              R"("scope":"turn",)", R"("server_side":false,)", R"("mode":"complete",)", R"("mode":"complete")",
              R"(,"data":null)", R"("data":null,)", R"("data":null)"})
            if (const auto at = text.find(nothing); at != std::string::npos)
                text.erase(at, nothing.size());
        if (text.ends_with(",}"))
            text.erase(text.size() - 2, 1);
        for (const auto& id : {record.contentId, record.toolId})
            if (id && id->size() == 64)
                text.replace(text.find(*id), 64, numberOf(*id));
        return text;
    }

    std::string numberOf(std::string_view digest)
    {
        auto known = std::ranges::find(digests_, digest);
        if (known == digests_.end())
            known = digests_.emplace(known, digest);
        return fmt::format("#{}", known - digests_.begin() + 1);
    }

    TranslationState state_;
    LineContext context_;
    std::vector<std::string> digests_;
    std::string written_;
};

} // namespace korvo::host::testing
