#pragma once

#include "SipParser/CHeaderList.h"

namespace JxTech
{

// What a voice-mail server tells of an account (RFC 3842): whether messages wait, and how many of each class.
class CMessageSummary
{
public:
    struct SSummaryLine
    {
        CString m_strMessageClass;
        uint32_t m_uNew = 0;
        uint32_t m_uOld = 0;
        uint32_t m_uNewUrgent = 0;
        uint32_t m_uOldUrgent = 0;
    };

    CMessageSummary() = default;
    CMessageSummary(const CMessageSummary& rFrom) { *this = rFrom; }
    CMessageSummary& operator=(const CMessageSummary& rFrom);

    bool AreMessagesWaiting() const { return m_bMessagesWaiting; }
    void SetMessagesWaiting(bool bWaiting) { m_bMessagesWaiting = bWaiting; }
    const IUri* GetMessageAccount() const { return m_pAccount.get(); } // Null when none is named.
    void SetMessageAccount(std::unique_ptr<IUri> pAccount) { m_pAccount = std::move(pAccount); }
    const std::vector<SSummaryLine>& GetSummaryLines() const { return m_vecLines; }
    void AppendSummaryLine(SSummaryLine stLine) { m_vecLines.push_back(std::move(stLine)); }
    const CHeaderList& GetMessageHeaders() const { return m_headerList; }
    CHeaderList& GetMessageHeaders() { return m_headerList; }

    // A whole body; a failure leaves an empty one.
    JxResult Parse(const char*& rpc);
    void Serialize(CBlob& rblob) const;

private:
    void Reset();
    JxResult ParseFields(const char*& rpc);
    JxResult ParseSummaryLine(const CString& rstrClass, const char*& rpc);
    JxResult ParseMessageHeaders(const char*& rpc);

    bool m_bMessagesWaiting = false;
    std::unique_ptr<IUri> m_pAccount;
    std::vector<SSummaryLine> m_vecLines;
    CHeaderList m_headerList;
};

} // namespace JxTech
