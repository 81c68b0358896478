#pragma once

#include "Cap/CString.h"
#include "Crypto/CHash.h"

namespace JxTech
{

// Identifiers that no other unit and no other run of this one produces, and that nobody can guess: lower-case
// hexadecimal text, for Call-IDs, tags, branches and nonces. Any thread may call it.
class CUuidGeneratorTavikFw
{
public:
    // Cut to 49 characters. Called once, before other threads generate.
    static void SetMachineId(const CString& rstrMachineId);

    // MD5 gives up to 32 characters, SHA-1 up to 40, any other algorithm none. A length of 0 keeps them all.
    static void Generate(CHash::EAlgorithm eAlgorithm, const CString& rstrName, unsigned uLength, CString& rstrUuid);
};

// Draws what makes this run's identifiers its own.
JxResult InitializeCUuidGeneratorTavikFw();

} // namespace JxTech
