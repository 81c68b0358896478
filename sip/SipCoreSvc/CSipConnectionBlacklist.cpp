#include "SipCoreSvc/CSipConnectionBlacklist.h"

#include "SipCore/SipCoreResults.h"

namespace JxTech
{

JxResult CSipConnectionBlacklist::AddToBlacklist(const CSocketAddr& rAddr, ESipTransport eTransport)
{
    const auto [it, bNew] =
        m_mapDestinations.try_emplace({rAddr, eTransport}, [=, this] { RemoveFromBlacklist(rAddr, eTransport); });
    if ((bNew && m_mapDestinations.size() > uMAX_DESTINATIONS) || JxFailed(it->second.Start(m_uBlacklistDurationMs)))
    {
        m_mapDestinations.erase(it);
        return resFE_FAIL;
    }
    return bNew ? resS_OK : resSW_SIPCORESVC_ALREADY_BLACKLISTED;
}

JxResult CSipConnectionBlacklist::RemoveFromBlacklist(const CSocketAddr& rAddr, ESipTransport eTransport)
{
    return m_mapDestinations.erase({rAddr, eTransport}) != 0 ? resS_OK : resFE_FAIL;
}

} // namespace JxTech
