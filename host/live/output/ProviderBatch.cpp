/*
 * Turns what one look at an agent's socket shows into a batch for the store. Lines are translated
 * one after another, each from the state the one before has left, until the batch is full, a line
 * has to wait or none is complete. All of this happens in the batch: the session's own state stays
 * as it is until the batch is taken, so the same bytes can be read again with the same result.
 * Only a batch that is still empty may become a piece of an unfinished line.
 */
#include "host/live/output/ProviderBatch.h"

#include "host/live/LiveSession.h"
#include "host/live/output/AgentOutputReader.h"
#include "host/live/output/StorageTrouble.h"
#include "host/provider/ProviderText.h"

namespace korvo::host {
namespace {

using Line = AgentOutputReader::Line;

// With so many records a batch is full, though the last line may have brought more.
constexpr std::size_t enoughRecords = 32;

// Rests on the order of the enumerators: whatever is declared up to `SessionLoad` counts as an
// opening request.
bool isOpening(RequestToAgent request)
{
    return request <= RequestToAgent::SessionLoad;
}

// The host's first requests follow from the answers to those before. `ProviderResumeFailed` when the agent refuses one.
Outcome continueOpening(const LiveSession& session, std::span<const ProviderRecord> records, OpeningStep& step)
{
    if (session.runtime.isReady)
        return {};
    for (const ProviderRecord& record : records) {
        const RequestToAgent answered = classifyRequestId(record.requestId.value_or(""));
        if (!isOpening(answered) || !record.controlStatus || *record.controlStatus == ControlStatus::Request)
            continue;
        if (*record.controlStatus != ControlStatus::Success) {
            step.refusal = sanitizeProviderText(record.text.value_or(""));
            return Error::ProviderResumeFailed;
        }
        // The first successful answer decides what comes next, and records after it aren't looked
        // at.
        return session.runtime.protocol().open(session.opening, session.runtime.address(), answered, record, step);
    }
    return {};
}

// Goes through the seen bytes with `size` as its position. That moves only when a line has been
// accepted, so a line that has to wait is the first of the next batch.
class BatchReader {
public:
    BatchReader(LiveSession& session, ProviderBatch& batch, const TurnLookup* turns)
        : session_(session), batch_(batch), turns_(turns)
    {
    }

    Outcome read()
    {
        AgentOutputReader& reader = *session_.output;
        while (!isFull()) {
            const auto line = reader.line(batch_.seen, batch_.size);
            // The first line goes in whatever its size. If it had to keep to `mostBytes`, a longer
            // one would never be taken.
            if (!line || (batch_.lines != 0 && batch_.size + line->size > ProviderBatch::mostBytes))
                return {};
            if (!isBlank(*line) && !TRY(take(*line)))
                return {};
            // In "a\n\n\nb\n" the first line takes 2 bytes and the blank ones after it bring
            // `size` to 4, where "b" begins. If nothing else follows, the search finds no place
            // and `size` becomes the length of `seen`.
            batch_.size += line->size;
            // Blank lines go with the one before them: there may be thousands, and each batch looks at its socket anew.
            batch_.size = std::min(batch_.seen.find_first_not_of("\r\n", batch_.size), batch_.seen.size());
            ++batch_.lines;
            isAlone_ = !line->isWhole;
        }
        return {};
    }

private:
    // An opening step ends the batch because the session becomes ready only when the batch is
    // taken; lines behind it would be judged too early. The record limit is looked at between
    // lines, so 31 records still let another line in.
    bool isFull() const
    {
        const bool opens = !batch_.opening.line.empty() || batch_.opening.isComplete;
        return batch_.lines == ProviderBatch::mostLines || batch_.records.size() >= enoughRecords || opens ||
               batch_.failure || isAlone_ || (batch_.lines != 0 && session_.output->isSingle());
    }

    static bool isBlank(const Line& line)
    {
        return !line.isLost && !line.tooLong && line.text.find_first_not_of('\r') == std::string_view::npos;
    }

    // False when the line has to wait for the next batch.
    Result<bool> take(const Line& line)
    {
        // Works on a copy, so a line that fails or doesn't fit leaves the batch as the last good
        // line left it.
        TranslationState state = batch_.state;
        auto translation = translate(line, state);
        OpeningStep opening;
        if (translation)
            if (const Outcome opened = continueOpening(session_, translation->records, opening); !opened)
                translation = opened.error();
        if (!translation) {
            // The store was in trouble, not the line, so this goes up as an error and the agent
            // isn't blamed.
            if (isStorageTrouble(translation.error()))
                return translation.error();
            // If the third line is bad, the batch ends with the two before it, and they get
            // stored. The bad one then comes first in the next batch, where it is reported as the
            // failure.
            if (batch_.lines == 0)
                fail(line, translation.error(), std::move(opening));
            return batch_.lines == 0;
        }
        // Nothing of the line has gone into the batch yet, so it can be translated again next
        // time.
        if (batch_.records.size() + translation->records.size() > RecordList::mostRecords)
            return false;
        std::ranges::copy(translation->records, std::back_inserter(batch_.records));
        batch_.replies += translation->reply;
        batch_.state = state;
        batch_.opening = std::move(opening);
        return true;
    }

    Result<Translation> translate(const Line& line, TranslationState& state)
    {
        const LineContext context{.nativeSession = session_.runtime.conversation,
                                  .screening = session_.slot.agent->unqualified,
                                  .turns = turns_};
        if (line.isLost)
            return tellLostLine();
        if (line.tooLong)
            return translateLongLine(*line.tooLong, context, state, batch_.arena);
        const std::string_view text = trimmed(line.text);
        auto translation = translateProviderLine(text, context, state, batch_.arena);
        // Nobody knows what the agent said while no daemon listened, so its stream may begin anywhere.
        if (translation || session_.slot.agent->tracker.phase != TurnPhase::Uncertain)
            return translation;
        // Passed over means an empty translation: the line is taken but brings no record.
        if (session_.runtime.protocol().mayPassOver(translation.error(), state))
            return Translation();
        if (!isLostInStream(translation.error()))
            return translation;
        // Tries the line as if the stream began with it. The new state is adopted only if that
        // works; otherwise its error is returned.
        TranslationState fresh = session_.runtime.protocol().newState();
        translation = translateProviderLine(text, context, fresh, batch_.arena);
        if (translation)
            state = fresh;
        return translation;
    }

    static bool isLostInStream(Error error)
    {
        return error == Error::InvalidProviderStreamOrder || error == Error::IncompleteProviderStream;
    }

    // Leaves a status record in place of the line, so that the session shows that something is
    // missing. It's made in the batch's arena, as it's stored long after this has returned.
    Result<Translation> tellLostLine()
    {
        RecordList told(batch_.arena);
        TRY(told.add({.provider = session_.runtime.kind,
                      .kind = ProviderRecordKind::Status,
                      .sessionId = session_.runtime.conversation,
                      .scope = ProviderRecordScope::Session,
                      .name = "provider_record_refused",
                      .text = errorName(Error::ProviderLineLimit)}));
        return Translation{told.records(), {}};
    }

    // "\r\rabc\r" becomes "abc". A text of nothing but "\r" becomes empty: the first search finds
    // nothing and is cut to the length, and the second gives `npos`, which plus 1 is 0.
    static std::string_view trimmed(std::string_view text)
    {
        text.remove_prefix(std::min(text.find_first_not_of('\r'), text.size()));
        return text.substr(0, text.find_last_not_of('\r') + 1);
    }

    void fail(const Line& line, Error error, OpeningStep opening)
    {
        ProviderFailure failure = describeFailedLine(error, line.text);
        // Such a line has no text, so its size and shape come from the scanner, which still has
        // its beginning.
        if (line.tooLong) {
            failure.arrivedBytes = line.tooLong->size();
            failure.sizeClass = lineSizeClass(line.tooLong->size());
            failure.shape = describeProviderLine(line.tooLong->head());
        }
        if (!session_.runtime.isReady)
            failure.stage = FailureStage::Handshake;
        // The agent's own words outrank the reason derived from the line. The step is kept below
        // too, as the pump takes the session's `startRefusal` from it.
        if (!opening.refusal.empty()) {
            failure.reason = FailureReason::Unsupported;
            failure.said = opening.refusal;
        }
        batch_.failure = std::move(failure);
        batch_.opening = std::move(opening);
    }

    LiveSession& session_;
    ProviderBatch& batch_;
    const TurnLookup* const turns_;
    bool isAlone_ = false; // a line of which the socket didn't hold all shares its batch with none
};

} // namespace

// Starts from the session's state, so whatever an untaken batch had reached is dropped. `seen`
// stays for the next look to bring up to date. The records are cleared before the arena in which
// lines were translated is reset.
void ProviderBatch::begin(LiveSession& next)
{
    session = &next;
    size = lines = 0;
    isPiece = false;
    records.clear();
    replies.clear();
    state = next.runtime.translation;
    opening = {};
    failure.reset();
    arena.reset();
}

// A piece takes everything seen and leaves `lines` at 0. An error here is storage trouble; a line
// that can't be accepted is a success with `failure` set.
Outcome readProviderBatch(LiveSession& session, ProviderBatch& batch, const TurnLookup* turns, std::int64_t now)
{
    batch.begin(session);
    AgentOutputReader& reader = *session.output;
    reader.look(session.connection.get(), batch.seen);
    TRY(BatchReader(session, batch, turns).read());
    if (batch.isEmpty() && reader.takesPiece(batch.seen, now)) {
        batch.isPiece = true;
        batch.size = batch.seen.size();
    }
    return {};
}

} // namespace korvo::host
