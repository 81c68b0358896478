/*
 * Writes the state of a CMikey as readable text: its settings, both pre-shared key caches and the
 * replay cache, all through one CMikeyText that appends to the caller's string.
 */
#include "Mikey/CMikey.h"

#include "Mikey/CMikeyText.h"

#include <cinttypes>

namespace JxTech
{

void CMikey::DumpToString(CString& rstrText, bool bIndent) const
{
    CMikeyText text(rstrText, "IMikey", this, bIndent);
    text.Add("Identities are %sincluded in the messages\n", m_stSettings.m_bIdentitiesIncluded ? "" : "NOT ");
    text.AddObject(m_stSettings.m_localIdentity, "No LocalIdentity.\n");
    text.Add("MaximumClockSkewMs = %" PRIu64 " ms.\n", m_replayCache.GetMaximumClockSkewMs());
    text.Add("MaximumPreSharedKeyValidityPeriodMs = %" PRIu64 " ms.\n",
             m_stSettings.m_uMaximumPreSharedKeyValidityPeriodMs);
    // The heading appears only with a cache of the application; without one, the line after it
    // says so instead.
    if (m_stSettings.m_pPreSharedKeyCache)
    {
        text.Add("PreSharedKeyCache:\n");
    }
    text.AddObject(m_stSettings.m_pPreSharedKeyCache, "No PreSharedKeyCache.\n");
    text.Add("PrivatePreSharedKeyCache:\n");
    // This cache is a member and so has no text for its absence.
    text.AddObject(m_preSharedKeyCache);
    text.Add("Replay cache size = %u\n", m_replayCache.GetReplayCacheSize());
    text.Add("PrivateMikeyReplayCache:\n");
    text.AddObject(m_replayCache);
    text.AddPart(m_stSettings);
}

} // namespace JxTech
