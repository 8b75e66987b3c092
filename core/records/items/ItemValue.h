#pragma once

#include "core/records/memory/SharedText.h"
#include "core/records/provider/ProviderRecord.h"

#include <array>

namespace korvo::core {

enum class AnswerDelivery : std::uint8_t { Sent, Rejected };

constexpr auto names(Enumeration<AnswerDelivery>)
{
    return enumeration<AnswerDelivery>({{"sent", AnswerDelivery::Sent}, {"rejected", AnswerDelivery::Rejected}});
}

// What is known of one item of a conversation, put together from all records that belong to it; its text apart. Copies
// share their texts.
struct ItemValue {
    AgentKind provider{};
    ProviderRecordKind kind{};
    std::optional<MessageRole> role;
    std::optional<TurnPhase> phase;
    std::optional<ToolStatus> toolStatus;
    std::optional<RecordOrigin> origin;
    bool serverSide = false;
    std::optional<std::int32_t> exitStatus;
    std::optional<std::uint64_t> admittedAt; // times are milliseconds since 1970
    std::optional<RequestOutcome> outcome;
    std::optional<std::uint64_t> decidedAt;
    bool decidedLocally = false;
    std::optional<bool> canApprove;
    std::optional<CommandRisk> risk;
    std::optional<std::int32_t> exitCode;
    std::optional<std::uint64_t> duration;
    std::optional<AnswerDelivery> answerDelivery;
    std::optional<ProviderNotice> notice;

    SharedText turnId;
    SharedText name;
    SharedText detail; // JSON
    SharedText requestId;
    SharedText toolId;
    SharedText parentToolId;
    SharedText decidedBy;
    SharedText answer;
    SharedText reviewReason;
    SharedText riskReason;
    SharedText riskAction;
    SharedText path;
    SharedText command;
    SharedText diff;
    SharedText output;

    bool isRequest() const { return kind == ProviderRecordKind::Question || kind == ProviderRecordKind::Approval; }
    std::size_t textBytes() const;
};

struct ItemText {
    SharedText ItemValue::*place;
    std::size_t most; // bytes
    bool mayHoldZeros = false;
};

// The texts in the order in which both stored forms have them.
inline constexpr auto itemTexts = std::to_array<ItemText>({
    {&ItemValue::turnId, 256},
    {&ItemValue::name, 2'097'152, true},
    {&ItemValue::detail, 2'097'152, true},
    {&ItemValue::requestId, 256},
    {&ItemValue::toolId, 256},
    {&ItemValue::parentToolId, 256},
    {&ItemValue::decidedBy, 256},
    {&ItemValue::answer, 4096},
    {&ItemValue::reviewReason, 512},
    {&ItemValue::riskReason, 512},
    {&ItemValue::riskAction, 64},
    {&ItemValue::path, 1024},
    {&ItemValue::command, 4096},
    {&ItemValue::diff, 65'536},
    {&ItemValue::output, 16'384},
});

// Shows every field but the texts to a form that an item is stored in, in the order which all of them have. A form has
// a function for each sort of field, and either writes them or fills them in.
template <class Form, class Value>
void eachItemField(Form& form, Value& item)
{
    form.code(item.provider);
    form.code(item.kind);
    form.code(item.role);
    form.code(item.phase);
    form.code(item.toolStatus);
    form.code(item.origin);
    form.flag(item.serverSide);
    form.number(item.exitStatus);
    form.time(item.admittedAt);
    form.code(item.outcome);
    form.time(item.decidedAt);
    form.flag(item.decidedLocally);
    form.flag(item.canApprove);
    form.code(item.risk);
    form.number(item.exitCode);
    form.duration(item.duration);
    form.code(item.answerDelivery);
    form.notice(item.notice);
}

inline std::size_t ItemValue::textBytes() const
{
    std::size_t bytes = 0;
    for (const ItemText& text : itemTexts)
        bytes += (this->*text.place).size();
    return bytes;
}

} // namespace korvo::core
