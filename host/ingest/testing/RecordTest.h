#pragma once

#include "host/ingest/records/RecordProcessor.h"
#include "host/session/testing/SessionTest.h"

#include <gtest/gtest.h>

namespace korvo::host::testing {

// An agent's session whose records are held against a real store. What is to be stored comes out in short, one record a
// line: its kind, the id that it has, how things stand, and its name, such as "command t1 running Bash". Behind it
// stands another turn than the present one, and "in the background". What fails comes out as its error's name, and has
// left nothing in the store.
class RecordTest : public SessionTest {
protected:
    void start(AgentKind agent, Byte number = 1);
    void beginTurn(std::string_view command);

    std::string say(std::string_view line);    // what the agent writes: through its translator
    std::string record(std::string_view json); // a record made by hand, or several, one a line

    const std::string& written() const { return written_; } // the last records as they would be stored, one a line

    std::string tools() // "t1|completed", by id
    {
        return rows("SELECT tool,status FROM provider_tools WHERE session=? ORDER BY tool,parent",
                    session.session.text());
    }

    core::SessionTarget session;
    SessionSlot slot;
    AgentRuntime runtime;

private:
    std::string process(std::span<const ProviderRecord> records, Arena& arena);
    std::string shortText(const ProviderRecord& record);

    std::string written_;
};

} // namespace korvo::host::testing
