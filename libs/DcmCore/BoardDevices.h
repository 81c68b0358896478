#pragma once

#include "DcmCore/CDcmCore.h"
#include "DcmCore/CDriverParser.h"

namespace JxTech
{

// One device of a board, as the board's driver file lists it: "fxx[0].device=/dev/fxx/fxx0", "fxx[0].name=fxx0".
struct SBoardDevice
{
    CString m_strDevice; // Its own driver file.
    CString m_strName;   // The driver's name for it; empty when the board tells none.
};
CVector<SBoardDevice> ReadBoardDevices(CDriverParser& rBoard, const char* pszList);

// What people call a port or an LED: its label, behind the board's place when that has a name ("Slot 2/Port1").
CString GetDisplayName(const CString& rstrLocation, const CString& rstrLabel);
CString GetPortDisplayName(const CDcmCore& rCore, const CVornHwComponent::SInstance& rstBoard, const CString& rstrPort);

// The records of a board that goes.
template <typename TInfo>
void EraseDevicesOf(const CVornHwComponent::SInstance& rstBoard, CVector<TInfo>& rvecInfo)
{
    for (unsigned u = rvecInfo.GetSize(); u-- > 0;)
    {
        if (rvecInfo[u]->m_uPortIndex == rstBoard.m_uPortIndex)
        {
            rvecInfo.Erase(u);
        }
    }
}

} // namespace JxTech
