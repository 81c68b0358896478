/*
 * Declares the URI type that keeps its body as one uninterpreted string beside the scheme.
 */
#pragma once

#include "SipParser/IUri.h"

namespace JxTech
{

// A URI of any other scheme: its text as it was written.
class CAbsoluteUri : public IUri
{
public:
    CAbsoluteUri() = default;
    // The scheme has to come in here, because Parse does not read one.
    explicit CAbsoluteUri(std::string_view scheme) : m_strScheme(scheme) {}

    const CString& GetBody() const { return m_strBody; }

    std::unique_ptr<IUri> GenerateCopy() const override { return std::make_unique<CAbsoluteUri>(*this); }
    const char* GetScheme() const override { return m_strScheme.CStr(); }
    EUriType GetUriType() const override { return eABSOLUTE; }
    bool operator==(const IUri& rOther) const override;
    JxResult Parse(ESpecialCharactersAllowed eSpecial, const char*& rpc) override;
    void Reset() override;
    void Serialize(CBlob& rblob) const override;

private:
    // Reset erases this too, and a later Parse does not bring it back; Serialize asserts that it
    // is there.
    CString m_strScheme;
    CString m_strBody;
};

} // namespace JxTech
