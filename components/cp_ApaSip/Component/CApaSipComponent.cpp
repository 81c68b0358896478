#include "Component/CApaSipComponent.h"

#include "ApaSip/CHardwareInfo.h"
#include "CRout/CCRoutService.h"
#include "EpAdm/CEpAdmService.h"
#include "EpServ/CEpServService.h"
#include "Isdn/CIsdnService.h"
#include "IsdnDevice/IIsdnDevicesCtrl.h"
#include "Mipt/CMiptService.h"
#include "Moh/CMohService.h"
#include "Pots/CPotsService.h"
#include "PotsDevice/IPotsDevicesCtrl.h"
#include "SipEp/CSipEpService.h"
#include "TelIf/CTelIfService.h"

namespace JxTech
{

namespace
{

// The ports of the board, as its device managers know them.
struct SPorts
{
    CVector<IIsdnDevicesCtrl::SInfo> m_vecIsdn;
    CVector<IIsdnDevicesCtrl::SInfo> m_vecCas;
    CVector<IPotsDevicesCtrl::SInfo> m_vecPots;
};

SPorts FindPorts()
{
    SPorts stPorts;
    if (const auto spIsdn = QueryCtrl<IIsdnDevicesCtrl>("Dcm"))
    {
        spIsdn->GetIsdnDevicesInfoS(stPorts.m_vecIsdn);
        spIsdn->GetCasDevicesInfoS(stPorts.m_vecCas);
    }
    if (const auto spPots = QueryCtrl<IPotsDevicesCtrl>("Dcm"))
    {
        spPots->GetDevicesInfoS(stPorts.m_vecPots);
    }
    return stPorts;
}

void FillInventory(const SPorts& rstPorts)
{
    CHardwareInfo& rInventory = *CHardwareInfo::Instance();
    for (const IIsdnDevicesCtrl::SInfo& rstPort : rstPorts.m_vecIsdn)
    {
        rInventory.AddLine(rstPort.m_strName, rstPort.m_strDevice, "", rstPort.m_uPortIndex);
    }
    for (const IIsdnDevicesCtrl::SInfo& rstPort : rstPorts.m_vecCas)
    {
        rInventory.AddLine(rstPort.m_strName, rstPort.m_strDevice, rstPort.m_strCasSignaling, rstPort.m_uPortIndex);
    }
    for (const IPotsDevicesCtrl::SInfo& rstPort : rstPorts.m_vecPots)
    {
        rInventory.AddLine(rstPort.m_strName, rstPort.m_strDevice, "", rstPort.m_uPortIndex);
    }
}

} // namespace

void CApaSipComponent::CreateServices()
{
    const SPorts stPorts = FindPorts();
    FillInventory(stPorts);
    if (stPorts.m_vecIsdn.IsEmpty() && stPorts.m_vecCas.IsEmpty() && stPorts.m_vecPots.IsEmpty())
    {
        return;
    }

    if (!stPorts.m_vecIsdn.IsEmpty())
    {
        Create<CIsdnService>();
    }
    if (!stPorts.m_vecPots.IsEmpty())
    {
        Create(m_pPotsService);
        m_pPotsCallCompletionCtrl = m_pPotsService;
    }
    Create(m_pEpAdmService);
    Create(m_pEpServService);
    Create(m_pMiptService);
    Create(m_pSipEpService);
    m_pSipEpCallCompletionCtrl = &m_pSipEpService->GetCallCompletionCtrl();
    CTelIfService* pTelIfService = nullptr;
    Create(pTelIfService);
    m_pTelIfService = pTelIfService;
    Create<CMohService>();
    Create<CCRoutService>();
}

void CApaSipComponent::OnComponentStopped()
{
    CHardwareInfo::Instance()->Clear();
    CApaSipComponentBase::OnComponentStopped();
}

} // namespace JxTech
