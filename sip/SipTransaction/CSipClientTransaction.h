#pragma once

#include "SipTransaction/CSipTransaction.h"

namespace JxTech
{

// What both client transactions have in common: whatever becomes of the request, its user hears one outcome.
class CSipClientTransaction : public CSipTransaction
{
public:
    void EvTransportError(JxResult res) final;

protected:
    using CSipTransaction::CSipTransaction;

    void InternalEvCommandResultA(JxResult res, bool bForUser) final;
    void ReleasionFirstStep() final;

    // How long a request waits for its first response, unless it has a time of its own.
    static uint32_t GetTimeoutMs(const CSipPacket& rRequest);

    // For the final response that the user waits for.
    void TellSuccess(const CSipPacket& rResponse);
    void TellFailure(const CSipPacket& rResponse, JxResult res);

    // Ends the transaction; a user that still waits gets a response made here.
    void GenerateFinalResponseLocally(uint16_t uCode, JxResult resCause);
    void TimeOut(const char* pszTimer);

private:
    void ReportUnavailable(const char* pszOperation, JxResult resCause);

    static constexpr uint16_t uREQUEST_TIMEOUT = 408;
    static constexpr uint16_t uSERVICE_UNAVAILABLE = 503;
};

} // namespace JxTech
