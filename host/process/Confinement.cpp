/*
 * Keeps one confinement setting for the whole process: the setter stores level and directory
 * together once both have passed its checks, and a refused call changes nothing.
 */
#include "host/process/Confinement.h"

namespace korvo::host {
namespace {

Confinement confinement;

} // namespace

Outcome korvo_host_session_confinement_level(const std::string& stateDirectory, int level)
{
    if (!stateDirectory.starts_with('/') || stateDirectory.size() >= 1024 || level < 1 || level > 2)
        return Error::InvalidArgument;
    confinement = {.level = level, .stateDirectory = stateDirectory};
    return {};
}

const Confinement& sessionConfinement()
{
    return confinement;
}

} // namespace korvo::host
