#pragma once

#include "SipParser/CGenericParam.h"
#include "SipParser/IUri.h"

namespace JxTech
{

// A telephone number: global ("+..."), or local to its phone-context.
class CTelUri : public IUri
{
public:
    CTelUri() = default;
    CTelUri(const CTelUri& rFrom);
    CTelUri& operator=(const CTelUri& rFrom);

    const CToken& GetNumber() const { return m_tokNumber; }
    CGenParamList* GetParamList() const { return m_pParamList.get(); } // Null when there are none.
    const CToken* GetPhoneContext() const;                             // Null when there is none.

    JxResult SetGlobalNumber(const CString& rstrNumber); // Puts the "+" in front where it is missing.
    JxResult SetLocalNumber(const CString& rstrNumber, const CString& rstrPhoneContext);
    void SetNumber(const CString& rstrNumber) { m_tokNumber = rstrNumber; }

    std::unique_ptr<IUri> GenerateCopy() const override { return std::make_unique<CTelUri>(*this); }
    const char* GetScheme() const override { return "tel"; }
    EUriType GetUriType() const override { return eTEL; }
    bool operator==(const IUri& rOther) const override;
    JxResult Parse(ESpecialCharactersAllowed eSpecial, const char*& rpc) override;
    void Reset() override;
    void Serialize(CBlob& rblob) const override;

private:
    CToken m_tokNumber{CToken::eCS_TELURI_NUMBER};
    std::unique_ptr<CGenParamList> m_pParamList;
};

} // namespace JxTech
