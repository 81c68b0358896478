#pragma once

namespace JxTech
{

class CPcmCore;

// The life of the process, whose exit code it answers. pfnJoin may register more components, which start with the
// others.
int RunGateway(void (*pfnJoin)(CPcmCore& rCore) = nullptr);

} // namespace JxTech
