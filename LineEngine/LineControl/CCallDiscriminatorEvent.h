/*
 * Holds one finding about a call as three plain values and gives each a name as text. The names
 * are looked up by the enumerators' values.
 */
#pragma once

#include <cstdint>

namespace JxTech
{

// What has been heard in a call, and the switch that it calls for.
class CCallDiscriminatorEvent
{
public:
    enum EDeviceType : uint32_t
    {
        FAX,
        MODEM,
        VOICE,
        UNKNOWN
    };

    enum EActionType : uint32_t
    {
        NO_ACTION,
        SWITCHING_TO_T38,
        SWITCHING_TO_CLEAR_CHANNEL,
        SWITCHING_TO_VOICE
    };

    // Of the machine on the unit's own line.
    enum EDeviceDirection : uint32_t
    {
        SENDER,
        RECEIVER,
        NOT_AVAILABLE
    };

    const char* GetDeviceTypeName() const { return m_astDeviceName[m_eDeviceType]; }
    const char* GetActionTypeName() const { return m_astActionName[m_eActionType]; }
    const char* GetDeviceDirectionName() const { return m_astDirectionName[m_eDeviceDirection]; }

    // Compares the three values; the name tables are static and take no part.
    bool operator==(const CCallDiscriminatorEvent&) const = default;

    // Each table must keep the order of its enumeration: UNKNOWN is 3 and so needs the fourth
    // name. A new enumerator needs its name at the same place, or the lookup reads the wrong entry
    // or past the end.
    static constexpr const char* m_astDeviceName[] = {"FAX", "MODEM", "VOICE", "UNKNOWN"};
    static constexpr const char* m_astActionName[] = {"NO_ACTION", "SWITCHING_TO_T38", "SWITCHING_TO_CLEAR_CHANNEL",
                                                      "SWITCHING_TO_VOICE"};
    static constexpr const char* m_astDirectionName[] = {"SENDER", "RECEIVER", "NOT_AVAILABLE"};

    EDeviceType m_eDeviceType = UNKNOWN;
    EActionType m_eActionType = NO_ACTION;
    EDeviceDirection m_eDeviceDirection = NOT_AVAILABLE;
};

} // namespace JxTech
