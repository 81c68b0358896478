#include "cp_Dhcp/CDhcpLeases.h"

#include "Config/ReplaceFile.h"
#include "ECom/CEComPtr.h"
#include "Kernel/CTimer.h"
#include "cp_Dhcp/DhcpMessages.h"
#include "platform/Root.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstring>
#include <utility>

namespace JxTech
{

using namespace DhcpMessages;

namespace
{

constexpr uint64_t uCACHE_MS = 10'000;
constexpr size_t uMAX_FILE_SIZE = 1024 * 1024;

// As the daemon has them in its memory, so in the order of this machine.
struct SLeaseRecord
{
    uint8_t m_auHardwareAddress[16];
    uint8_t m_auAddress[4];
    uint32_t m_uSecondsLeft;
    uint32_t m_uReserved;
};

struct SLeaseEvent
{
    enum : uint8_t
    {
        eASSIGNED = 1,
        eRENEWED = 2,
        eASSIGNED_AGAIN = 3,
        eEXPIRED = 4,
        eFILE_WRITTEN = 5
    };

    uint8_t m_uType;
    uint8_t m_auReserved[3];
    SLeaseRecord m_stLease;
};
static_assert(sizeof(SLeaseRecord) == 28 && sizeof(SLeaseEvent) == 32);

CDhcpAssignedLease ToLease(const SLeaseRecord& rstRecord)
{
    CDhcpAssignedLease lease{CSocketAddr(rstRecord.m_auAddress, sizeof rstRecord.m_auAddress, CSocketAddr::eINET),
                             CMac(), rstRecord.m_uSecondsLeft};
    lease.m_mac.SetMac(rstRecord.m_auHardwareAddress);
    return lease;
}

// The daemon also keeps, without a client, the addresses that it has found in use.
bool HasClient(const CDhcpAssignedLease& rLease)
{
    return rLease.m_mac.GetMac() != CMac().GetMac();
}

void CopyLeaseFile(const CString& rstrFrom, const CString& rstrTo)
{
    if (std::string strContent; ReadWholeFile(rstrFrom, strContent, uMAX_FILE_SIZE))
    {
        ReplaceFile(rstrTo, strContent);
    }
}

} // namespace

CDhcpLeases::CDhcpLeases(const CVornConfigurable& rService, IDhcpProvision& rProvision, const CString& rstrSubnet)
    : m_rService(rService), m_rProvision(rProvision), m_strSubnet(rstrSubnet), m_stFiles(rstrSubnet)
{
    Activate(CEComPtr<IEComUnknown>::Attach(rService.GetIEComUnknown()).Get());
    OpenFifo();
    CopyLeaseFile(m_stFiles.m_strLeasesCopy, m_stFiles.m_strLeases);
}

CDhcpLeases::~CDhcpLeases()
{
    if (m_nFifo >= 0)
    {
        m_pISocketService->UnregisterSocket(m_nFifo, nullptr);
        close(m_nFifo);
    }
    unlink(RootedPath(m_stFiles.m_strFifo).c_str());
    CopyLeaseFile(m_stFiles.m_strLeases, m_stFiles.m_strLeasesCopy);
    unlink(RootedPath(m_stFiles.m_strLeases).c_str());
}

void CDhcpLeases::OnDaemonStarted(const CDhcpNetwork& rNetwork)
{
    m_network = rNetwork;
    m_bChangesPending = false;
    ReadLeaseFile();
    for (const auto& [rAddress, rLease] : m_mapCache)
    {
        List(rLease);
    }
}

void CDhcpLeases::OnDaemonStopped()
{
    // Its last words: served later, they would list leases of a daemon that is gone.
    while (ServeEvent())
    {
    }
    m_network.reset();
    for (const CString& rstrAddress : std::exchange(m_setListed, {}))
    {
        m_rProvision.RemoveAssignedLease(rstrAddress);
    }
    ReadLeaseFile();
}

// A lease file may be left from the time when the network had another address.
bool CDhcpLeases::IsForeign(const CDhcpAssignedLease& rLease) const
{
    return m_network && !m_network->Contains(rLease.m_address);
}

void CDhcpLeases::List(const CDhcpAssignedLease& rLease)
{
    const CString strAddress = rLease.m_address.GetAddress(false);
    m_setListed.insert(strAddress);
    m_rProvision.AddAssignedLease(strAddress, rLease.m_mac);
}

// The lease file

uint32_t CDhcpLeases::GetNumberOfLeases()
{
    RefreshCache();
    return static_cast<uint32_t>(m_mapCache.size());
}

const CDhcpAssignedLease* CDhcpLeases::Find(const CSocketAddr& rAddress)
{
    RefreshCache();
    const auto it = m_mapCache.find(rAddress);
    return it != m_mapCache.end() ? &it->second : nullptr;
}

void CDhcpLeases::RefreshCache()
{
    // With changes pending the file knows less than the cache.
    if (!m_bChangesPending && CTimer::GetSystemUpTimeMs() >= m_uCacheEndMs)
    {
        ReadLeaseFile();
    }
}

void CDhcpLeases::ReadLeaseFile()
{
    m_mapCache.clear();
    std::string strContent;
    if (!ReadWholeFile(m_stFiles.m_strLeases, strContent, uMAX_FILE_SIZE))
    {
        return;
    }
    SLeaseRecord stRecord;
    for (size_t uOffset = 0; uOffset + sizeof stRecord <= strContent.size(); uOffset += sizeof stRecord)
    {
        std::memcpy(&stRecord, &strContent[uOffset], sizeof stRecord);
        if (const CDhcpAssignedLease lease = ToLease(stRecord);
            lease.m_uSecondsLeft != 0 && HasClient(lease) && !IsForeign(lease))
        {
            m_mapCache[lease.m_address] = lease;
        }
    }
    m_uCacheEndMs = CTimer::GetSystemUpTimeMs() + uCACHE_MS;
}

// The events

void CDhcpLeases::OpenFifo()
{
    constexpr mode_t uOWNER_ONLY = S_IRUSR | S_IWUSR;
    const std::string strPath = RootedPath(m_stFiles.m_strFifo);
    if (!JX_ASSERT_ERRNO(mkfifo(strPath.c_str(), uOWNER_ONLY) == 0 || errno == EEXIST, errno))
    {
        return;
    }
    // With a writer of its own it has no end when the daemon closes it.
    m_nFifo = open(strPath.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    if (JX_ASSERT_ERRNO(m_nFifo >= 0, errno))
    {
        fchmod(m_nFifo, uOWNER_ONLY); // One that was there may be open to all.
        JX_ASSERT(JxSucceeded(m_pISocketService->RegisterSocket(m_nFifo, this, nullptr)));
        JX_ASSERT(JxSucceeded(m_pISocketService->EnableEventsDetection(m_nFifo, eSOCKET_READABLE)));
    }
}

void CDhcpLeases::EvSocketServiceMgrAwaken(int, unsigned, void*)
{
    ServeEvent();
    m_pISocketService->EnableEventsDetection(m_nFifo, eSOCKET_READABLE);
}

bool CDhcpLeases::ServeEvent()
{
    SLeaseEvent stEvent;
    if (read(m_nFifo, &stEvent, sizeof stEvent) != sizeof stEvent)
    {
        return false;
    }
    const CDhcpAssignedLease lease = ToLease(stEvent.m_stLease);
    switch (stEvent.m_uType)
    {
    case SLeaseEvent::eASSIGNED:
    case SLeaseEvent::eASSIGNED_AGAIN:
        OnAssigned(lease);
        break;
    case SLeaseEvent::eRENEWED:
        OnRenewed(lease);
        break;
    case SLeaseEvent::eEXPIRED:
        OnExpired(lease);
        break;
    case SLeaseEvent::eFILE_WRITTEN:
        m_bChangesPending = false;
        if (std::exchange(m_bWorthStoring, false))
        {
            CopyLeaseFile(m_stFiles.m_strLeases, m_stFiles.m_strLeasesCopy);
        }
        break;
    default:
        JX_ASSERT_MSG(false, "Unknown lease event");
        break;
    }
    return true;
}

void CDhcpLeases::OnAssigned(const CDhcpAssignedLease& rLease)
{
    if (!m_network || IsForeign(rLease))
    {
        return;
    }
    m_mapCache[rLease.m_address] = rLease;
    List(rLease);
    OnChanged(ms_stLEASE_ASSIGNED, rLease);
}

void CDhcpLeases::OnRenewed(const CDhcpAssignedLease& rLease)
{
    if (const auto it = m_mapCache.find(rLease.m_address); it != m_mapCache.end())
    {
        it->second.m_uSecondsLeft = rLease.m_uSecondsLeft;
    }
    OnChanged(ms_stLEASE_RENEWED, rLease);
}

void CDhcpLeases::OnExpired(const CDhcpAssignedLease& rLease)
{
    if (!JX_ASSERT(rLease.m_uSecondsLeft == 0))
    {
        return;
    }
    const CString strAddress = rLease.m_address.GetAddress(false);
    m_setListed.erase(strAddress);
    m_rProvision.RemoveAssignedLease(strAddress);
    if (const auto it = m_mapCache.find(rLease.m_address);
        it != m_mapCache.end() && it->second.m_mac.GetMac() == rLease.m_mac.GetMac())
    {
        m_mapCache.erase(it);
    }
    OnChanged(ms_stLEASE_EXPIRED, rLease);
}

void CDhcpLeases::OnChanged(const SVornMsgInfo& rstMessage, const CDhcpAssignedLease& rLease)
{
    m_rService.Notify(rstMessage, {rLease.m_address.GetAddress(false), m_strSubnet});
    m_bChangesPending = true;
    m_bWorthStoring |= rLease.m_uSecondsLeft == 0 || rLease.m_uSecondsLeft > uPROVISIONAL_LEASE_S;
}

} // namespace JxTech
