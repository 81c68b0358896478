/*
 * Reads the devices that a board's driver file lists, and builds the display names of ports from
 * the board's place and the label in its hardware database.
 */
#include "DcmCore/BoardDevices.h"

namespace JxTech
{

CVector<SBoardDevice> ReadBoardDevices(CDriverParser& rBoard, const char* pszList)
{
    CVector<CString> vecstrDevice;
    CVector<CString> vecstrName;
    rBoard.GetVectorValue(pszList, "device", vecstrDevice, true);
    rBoard.GetVectorValue(pszList, "name", vecstrName, true);
    JX_ASSERT(vecstrDevice.GetSize() == vecstrName.GetSize());

    CVector<SBoardDevice> vecDevices;
    vecDevices.ReserveCapacity(vecstrDevice.GetSize());
    for (const CString& rstrDevice : vecstrDevice)
    {
        // One entry is added per round, so the size is the index of the current device. Past the
        // last name the lookup gives null.
        const CString* const pstrName = vecstrName[vecDevices.GetSize()];
        vecDevices.Append({rstrDevice, pstrName == nullptr ? CString() : *pstrName});
    }
    return vecDevices;
}

CString GetDisplayName(const CString& rstrLocation, const CString& rstrLabel)
{
    return rstrLocation.IsEmpty() ? rstrLabel : rstrLocation + '/' + rstrLabel;
}

CString GetPortDisplayName(const CDcmCore& rCore, const CVornHwComponent::SInstance& rstBoard, const CString& rstrPort)
{
    CString strLabel;
    // Without a database the label stays empty: "Slot 2" then gives "Slot 2/".
    if (IHardwareDatabase* const pHwDb = rCore.GetHwDb(rstBoard.m_uHwType))
    {
        pHwDb->GetPortLabel(rstrPort, strLabel);
    }
    return GetDisplayName(rstBoard.m_strLocation, strLabel);
}

} // namespace JxTech
