#pragma once

#include "Basic/CMutex.h"
#include "Basic/JxTrace.h"

namespace JxTech
{

// The process-wide side of the crypto library.
class CCrypto
{
public:
    static CCrypto* Instance() { return &ms_instance; }

    // Guards the key and certificate references that several threads read and replace. Held for moments only,
    // never across a computation or a wait.
    const CMutex& GetMutex() const { return m_mutex; }

private:
    static CCrypto ms_instance;

    CMutex m_mutex;
};

// Loads the library's algorithms. With bFips only validated ones; resFE_FAIL when the library has none. They stay to
// the end of the process: others in it use the library too, and it cannot be started twice.
JxResult InitializeCCrypto(bool bFips = false);

// Traces "Class(%p)::Operation-Text", takes away the errors that the library left on this thread (a later TLS
// call would take them for its own) and answers the given result.
[[gnu::cold]] JxResult RefuseCrypto(const SJxTraceNode& rstNode, const void* pObject, const char* pszClass,
                                    const char* pszText, JxResult res);

// The same with the library's latest error behind the text.
[[gnu::cold]] JxResult RefuseCryptoWithError(const SJxTraceNode& rstNode, const void* pObject, const char* pszClass,
                                             const char* pszText, JxResult res);

// What most operations ask first: resFE_INVALID_ARGUMENT without their arguments, resFE_INVALID_STATE without an
// object of the library to work on, each with its trace "Class(%p)::Operation-Invalid ...".
JxResult CheckCrypto(const SJxTraceNode& rstNode, const void* pObject, const char* pszClass, const char* pszOperation,
                     bool bHasArguments, bool bHasObject);

} // namespace JxTech
