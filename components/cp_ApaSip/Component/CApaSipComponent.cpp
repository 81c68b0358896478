#include "Component/CApaSipComponent.h"

#include "ApaSip/CHardwareInfo.h"
#include "CRout/CCRoutService.h"
#include "IsdnDevice/IIsdnDevicesCtrl.h"
#include "PotsDevice/IPotsDevicesCtrl.h"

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

    // In this order: Isdn (with ISDN ports), Pots (with analog ones), EpAdm, EpServ, Mipt, SipEp, TelIf, Moh, CRout.
    Create<CCRoutService>();
}

void CApaSipComponent::OnComponentStopped()
{
    CHardwareInfo::Instance()->Clear();
    CApaSipComponentBase::OnComponentStopped();
}

} // namespace JxTech
