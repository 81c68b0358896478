/*
 * Gives the readable name of a payload encoding by using its value as an index into a fixed table.
 */
#include "MediaTransport/Encodings.h"

#include <algorithm>

namespace JxTech
{

const char* GetDisplayName(EEncodingName eEncodingName)
{
    // The rows follow the order of EEncodingName, so a new encoding needs its row at the same
    // place. The explicit size makes a surplus row a compile error, but a missing one would only
    // leave a null pointer at the end. The codec limits share their values with real encodings and
    // have no rows of their own.
    static constexpr const char* s_apszNAMES[eENCODING_NAME_MAX + 1] = {"Comfort Noise",
                                                                        "Telephone Event",
                                                                        "Redundant Data",
                                                                        "Generic FEC",
                                                                        "PCMU",
                                                                        "PCMA",
                                                                        "G723",
                                                                        "G726-40",
                                                                        "G726-32",
                                                                        "G726-24",
                                                                        "G726-16",
                                                                        "G729",
                                                                        "PCMU (clear channel)",
                                                                        "PCMA (clear channel)",
                                                                        "G726_40 (clear channel)",
                                                                        "G726_32 (clear channel)",
                                                                        "G726_24 (clear channel)",
                                                                        "G726_16 (clear channel)",
                                                                        "Invalid encoding name"};
    // Values beyond the enumeration are cut to eENCODING_NAME_MAX, the last row: 25 becomes 18 and
    // gives "Invalid encoding name".
    return s_apszNAMES[std::min(eEncodingName, eENCODING_NAME_MAX)];
}

} // namespace JxTech
