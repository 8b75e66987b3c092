/*
 * Turns message and part ids into hash keys and keeps a bounded table in the state of what kind
 * each key is. `rememberId` fills it, `findId` and `isAssistants` read it. Both a write and a
 * successful read stamp the entry from the state's clock, which decides what gets replaced.
 */
#include "host/provider/opencode/Ids.h"

namespace korvo::host::opencode {
namespace {

// The length goes in first, as eight bytes from the lowest up, so that the pairs "ab", "c" and
// "a", "bc" give different keys.
void addSized(Sha256& hash, std::string_view text)
{
    std::array<Byte, 8> size;
    for (std::size_t place = 0; place < size.size(); ++place)
        size[place] = static_cast<Byte>(text.size() >> (8 * place));
    hash.add(Bytes(size));
    hash.add(text);
}

Key finish(Sha256& hash)
{
    return std::bit_cast<Key>(hash.finish());
}

} // namespace

Key keyOf(std::string_view id)
{
    Sha256 hash;
    addSized(hash, id);
    return finish(hash);
}

Key keyOf(std::string_view message, std::string_view part)
{
    Sha256 hash;
    addSized(hash, message);
    addSized(hash, part);
    return finish(hash);
}

Outcome rememberId(State& state, const Key& key, KnownAs kind)
{
    ++state.clock;
    if (const auto known = std::ranges::find(state.ids, key, &KnownId::key); known != state.ids.end()) {
        if (known->kind != kind)
            return Error::InvalidProviderMessage;
        known->used = state.clock;
        return {};
    }
    const KnownId id{.key = key, .kind = kind, .used = state.clock};
    // In a full table the entry with the lowest stamp makes room, so an id that is still asked for
    // outlives idle ones.
    if (state.ids.size() < State::mostIds)
        state.ids.push_back(id);
    else
        *std::ranges::min_element(state.ids, {}, &KnownId::used) = id;
    return {};
}

Result<KnownAs> findId(State& state, const Key& key)
{
    const auto known = std::ranges::find(state.ids, key, &KnownId::key);
    if (known == state.ids.end())
        return Error::MissingProviderContext;
    known->used = ++state.clock;
    return known->kind;
}

Result<bool> isAssistants(State& state, std::string_view message)
{
    const KnownAs kind = TRY(findId(state, keyOf(message)));
    if (kind != KnownAs::User && kind != KnownAs::Assistant)
        return Error::InvalidProviderMessage;
    return kind == KnownAs::Assistant;
}

} // namespace korvo::host::opencode
