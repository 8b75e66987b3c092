/*
 * Sorts a finished result into answer or refusal; a reply of exactly largestReply bytes still goes
 * out as an answer.
 */
#include "host/request/Answers.h"

#include "host/request/Reply.h"

namespace korvo::host {

void Answers::tell(const ReplyAddress& address, const Result<std::string>& reply)
{
    if (!reply)
        refuse(address, reply.error(), true);
    else if (reply->size() > largestReply)
        refuse(address, Error::ResponseTooLarge, true);
    else
        answer(address, *reply);
}

} // namespace korvo::host
