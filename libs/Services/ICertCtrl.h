#pragma once

#include "Cap/CVector.h"
#include "Csb/CVornRegistry.h"
#include "Events/ICertificateEvents.h"

namespace JxTech
{

class CBlob;
class CCertificate;
class CCertificateChain;
struct CVornConfigRequestInfo;

// The unit's own certificates, and those of the authorities that it trusts. QueryCtrl<ICertCtrl>("Cert").
class ICertCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "ICertCtrl";

    using ECertificateType = ICertificateEvents::ECertificateType;

    // What the operator has associated a host certificate with.
    enum EUsage : unsigned
    {
        eUSAGE_ANY = 0,
        eUSAGE_SIP = 1,
        eUSAGE_WEB = 2,
        eUSAGE_EAP = 4
    };
    static constexpr unsigned uKEY_USAGE_CLIENT_AUTH = 0x0400;

    // The host certificates, with their keys, that serve the usage and have the key usages. bValidOnly, as always for
    // chains: those that are valid now, the latest expiry first.
    virtual void GetHostCertificateS(CVector<CCertificate>& rvecCertificates, bool bValidOnly, unsigned uUsage,
                                     unsigned uKeyUsages) = 0;
    virtual void GetHostCertificatePathS(CVector<CString>& rvecPaths, bool bValidOnly, unsigned uUsage,
                                         unsigned uKeyUsages) = 0;
    virtual void GetHostCertificateChainsS(CVector<CCertificateChain>& rvecChains, unsigned uUsage,
                                           unsigned uKeyUsages) = 0;

    // The trusted authorities and, on request, the OCSP URL that the operator has set for each.
    virtual void GetHostCertificateFileNamesS(CVector<CCertificate>& rvecAuthorities, bool bValidOnly,
                                              CVector<CString>* pvecOcspUrls) = 0;
    virtual void GetIssuedCertificateOcspUrlS(const CCertificate& rAuthority, CString& rstrUrl) = 0;

    virtual void StoreCertificateS(const CString& rstrFileName, const CBlob& rblobContent, ECertificateType eType,
                                   CVornConfigRequestInfo& rReply) = 0;
    virtual void DeleteCertificate(const CString& rstrFileName, ECertificateType eType) = 0;

    // Whether a download that a command has begun is under way. Else it adds to the reply what came of the last one.
    virtual bool IsDownloadingS(CVornConfigRequestInfo& rReply) = 0;
};

class CCertCtrlSerializer final : public CVornCtrlSerializer<ICertCtrl>
{
public:
    void GetHostCertificateS(CVector<CCertificate>& rvecCertificates, bool bValidOnly, unsigned uUsage,
                             unsigned uKeyUsages) override
    {
        CallS(&ICertCtrl::GetHostCertificateS, rvecCertificates, bValidOnly, uUsage, uKeyUsages);
    }
    void GetHostCertificatePathS(CVector<CString>& rvecPaths, bool bValidOnly, unsigned uUsage,
                                 unsigned uKeyUsages) override
    {
        CallS(&ICertCtrl::GetHostCertificatePathS, rvecPaths, bValidOnly, uUsage, uKeyUsages);
    }
    void GetHostCertificateChainsS(CVector<CCertificateChain>& rvecChains, unsigned uUsage,
                                   unsigned uKeyUsages) override
    {
        CallS(&ICertCtrl::GetHostCertificateChainsS, rvecChains, uUsage, uKeyUsages);
    }
    void GetHostCertificateFileNamesS(CVector<CCertificate>& rvecAuthorities, bool bValidOnly,
                                      CVector<CString>* pvecOcspUrls) override
    {
        CallS(&ICertCtrl::GetHostCertificateFileNamesS, rvecAuthorities, bValidOnly, pvecOcspUrls);
    }
    void GetIssuedCertificateOcspUrlS(const CCertificate& rAuthority, CString& rstrUrl) override
    {
        CallS(&ICertCtrl::GetIssuedCertificateOcspUrlS, rAuthority, rstrUrl);
    }
    void StoreCertificateS(const CString& rstrFileName, const CBlob& rblobContent, ECertificateType eType,
                           CVornConfigRequestInfo& rReply) override
    {
        CallS(&ICertCtrl::StoreCertificateS, rstrFileName, rblobContent, eType, rReply);
    }
    void DeleteCertificate(const CString& rstrFileName, ECertificateType eType) override
    {
        CallS(&ICertCtrl::DeleteCertificate, rstrFileName, eType);
    }
    bool IsDownloadingS(CVornConfigRequestInfo& rReply) override { return CallS(&ICertCtrl::IsDownloadingS, rReply); }
};

} // namespace JxTech
