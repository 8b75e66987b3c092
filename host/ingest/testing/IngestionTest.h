#pragma once

#include "base/testing/SeededRandom.h"
#include "host/ingest/Ingestion.h"
#include "host/ingest/testing/RecordTest.h"

namespace korvo::host::testing {

// An agent's session with its whole road into the store: what the agent writes and what the host does is taken in, one
// transaction each, and memory follows. Reading it back is the clients' part: `events` are put together by their
// library.
class IngestionTest : public RecordTest {
protected:
    IngestionTest();
    void TearDown() override { events(); } // whatever was stored, clients must be able to read it
    void start(AgentKind agent = AgentKind::Claude);

    // The last update stays in `update`. "" or the error's name.
    std::string take(const TranslatedOutput& output);
    std::string line(std::string_view text); // of the agent
    std::string hostRecord(std::string_view label, ProviderRecord record);
    std::string prompt(std::string_view command);
    std::string ask(std::string_view request, std::string_view tool = "Bash", std::string_view input = "{}");
    std::string endTurn(std::string_view subtype = "success");

    // What clients read from event `after` on, a record a line: "message m1 Hello". Their item ids are in `items`.
    std::string events(std::int64_t after = 0);
    std::vector<std::string> items;

    std::string activity(); // "waiting_input"
    std::string phase() { return rows("SELECT phase FROM provider_sessions WHERE session=?", session.session.text()); }

    const StoreKeyMaterial keys = deriveStoreKeyMaterial(MasterKey());
    korvo::testing::SeededRandom random;
    Ingestion ingestion;
    ProviderUpdate update;
};

} // namespace korvo::host::testing
