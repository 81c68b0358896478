#pragma once

#include "ECom/ECom.h"
#include "SipCore/CoreThread.h"

namespace JxTech
{

// A component of the core thread that may be given up within one of its own events: it is deleted by a message of its
// own after its last reference was released, so everything that is still on the stack returns safely.
class CCoreObject : public CEComDelegatingUnknown
{
public:
    void UninitializeInstance(bool* pbDeleteThis) final;

protected:
    using CEComDelegatingUnknown::CEComDelegatingUnknown;
};

} // namespace JxTech
