/*
 * Names a codec by using its value as an index, so the table has to follow the order of
 * ECompressionAlgorithm: eALGORITHM_G729 is 10 and finds "G729".
 */
#include "MediaTransport/ConnectionDescriptors.h"

namespace JxTech
{

const char* CRtpLocalConnectionDescriptor::ConvertAlgo(ECompressionAlgorithm eAlgorithm)
{
    static constexpr const char* s_apszNAMES[] = {
        "Undefined",   "Pcmu",        "Pcma", "G723", "G723 63Kbps", "G723 53Kbps",   "G726 40Kbps", "G726 32Kbps",
        "G726 24Kbps", "G726 16Kbps", "G729", "T38",  "Clear Mode",  "Clear Channel", "X CCD"};
    return eAlgorithm < std::size(s_apszNAMES) ? s_apszNAMES[eAlgorithm] : "";
}

} // namespace JxTech
