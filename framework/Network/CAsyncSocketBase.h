#pragma once

#include "Cap/CMap.h"
#include "Network/CManagedAsyncSocket.h"
#include "Network/CRecordedOptions.h"
#include "Network/CSocket.h"
#include "Network/IAsyncSocketOptions.h"

#include <memory>

namespace JxTech
{

// What the asynchronous sockets of the system share: its socket with that one's life on the servicing thread, and the
// rest of IAsyncSocket. Derived classes say what the socket's events mean.
class CAsyncSocketBase : public CManagedAsyncSocket, public IAsyncSocketQualityOfServiceOptions
{
public:
    using CManagedAsyncSocket::GetSocketType;

    JxResult Activate(IEComUnknown* pServicingThread) override;
    JxResult CloseA(unsigned uCloseMode) override;
    JxResult GetHandle(int* pnHandle) override;
    JxResult GetLocalAddress(CSocketAddr* pLocalAddress) override;
    JxResult GetLocalInterfaceAddress(CSocketAddr* pLocalAddress) override { return GetLocalAddress(pLocalAddress); }
    JxResult GetServicingThreadIEcomUnknown(IEComUnknown** ppServicingThread) override;
    JxResult GetSocketType(ISocket::ESocketType* peType) override;
    JxResult EraseAllUserInfo() override;
    JxResult EraseUserInfo(const char* pszName) override;
    JxResult GetUserInfo(const char* pszName, CBlob* pblobValue) override;
    JxResult InsertUserInfo(const char* pszName, const CBlob* pblobValue) override;

    JxResult Set8021QUserPriority(bool bEnable, uint8_t uPriority) override;
    JxResult SetTos(uint8_t uTos) override { return SetOption<&CSocket::SetTos>(uTos); }
    JxResult SetTrafficClass(uint8_t uTrafficClass) override
    {
        return SetOption<&CSocket::SetTrafficClass>(uTrafficClass);
    }

protected:
    struct SKind
    {
        const char* m_pszClass;
        const SJxTraceNode& m_rstNode;
        const char* m_pszType; // The description until another is set.
        bool m_bReuseAddress;
    };
    struct SRelease
    {
        void operator()(CSocket* pSocket) const { pSocket->Release(); }
    };
    using SystemSocket = std::unique_ptr<CSocket, SRelease>;

    CAsyncSocketBase(IEComUnknown* pOuterIEComUnknown, const SKind& rstKind);
    ~CAsyncSocketBase(); // An open connection is reset.

    // A closed one of the kind that this class serves.
    virtual SystemSocket MakeSystemSocket() = 0;
    virtual void OnBound(const CSocketAddr& rLocalAddress) = 0;
    virtual void OnClosed() {}

    // The request of every BindA; null is the IPv4 any address.
    JxResult PostBind(const CSocketAddr* pLocalAddress);
    JxResult RegisterSocket(CSocket& rSocket);

    // On the system socket's descriptor; nothing to do while there is none.
    JxResult EnableEvents(unsigned uEvents);
    JxResult DisableEvents(unsigned uEvents);

    // Makes a setting now, or at the bind.
    template <auto pfnSET>
    JxResult SetOption(uint64_t uValue)
    {
        return SetOption([](CSocket& rSocket, uint64_t u) { return CallSetter(rSocket, pfnSET, u); }, uValue);
    }
    JxResult SetOption(CRecordedOptions<CSocket>::Setter pfnSet, uint64_t uValue);

    const SKind& m_rstKind;
    SystemSocket m_pSocket; // Null while there is no descriptor.

private:
    void Bind(const CSocketAddr& rLocalAddress);
    JxResult OpenSystemSocket(CSocketAddr::EAddressFamily eFamily);
    JxResult CloseSystemSocket(unsigned uCloseMode);

    CRecordedOptions<CSocket> m_pendingOptions;
    CMap<CString, CBlob> m_mapUserInfo;
};

} // namespace JxTech
