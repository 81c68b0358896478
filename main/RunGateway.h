#pragma once

#include <memory>

namespace JxTech
{

// What lives in the process beside the gateway: made when the board is the process's own and before anything starts,
// gone after everything has stopped.
class ICompanion
{
public:
    virtual ~ICompanion() = default;
};

// The life of the process, whose exit code it answers.
int RunGateway(std::unique_ptr<ICompanion> (*pfnCreateCompanion)() = nullptr);

} // namespace JxTech
