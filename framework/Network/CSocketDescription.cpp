#include "Network/CSocketDescription.h"

namespace JxTech
{

JxResult CSocketDescription::Set(const char* const* ppszType, unsigned uSize)
{
    if (ppszType == nullptr || uSize == 0)
    {
        return resFE_INVALID_ARGUMENT;
    }
    CVector<CString> vecstrType;
    CVector<const char*> vecpszType;
    vecstrType.ReserveCapacity(uSize);
    vecpszType.ReserveCapacity(uSize);
    for (unsigned u = 0; u < uSize; ++u)
    {
        vecstrType.Append(CString(ppszType[u]));
        vecpszType.Append(vecstrType[u]->CStr());
    }
    m_vecstrType = std::move(vecstrType);
    m_vecpszType = std::move(vecpszType);
    return resS_OK;
}

} // namespace JxTech
