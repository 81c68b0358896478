#pragma once

#include "Cap/CBlob.h"
#include "Cap/CVector.h"
#include "Config/IVornIEConfigCtrl.h"

#include <map>

namespace JxTech
{

// The saved settings of a whole unit in one file:
//
//     <!-- the unit's header -->
//     <ConfigImage IncludesCertificates="1">
//     <Cert Component_Name="CP_Cert" Component_Version="100023032"><JX_Config_File ...>...</JX_Config_File>
//     <JX_External_File FileType="certificate" FileDescription="Host" FileName="a.pem">Base64</JX_External_File>
//     </Cert>
//     <MbPlk Component_Version="100023000"><JX_Config_File ...>...</JX_Config_File></MbPlk>
//     </ConfigImage>

// The part of one service or board.
struct SRestoreData
{
    CString m_strComponentName; // Empty for a board.
    uint32_t m_uComponentVersion = 0;
    CBlob m_blobConfig;
    CVector<IVornIEConfigCtrl::SExternalFile> m_vecExternalFiles;
};

struct SConfigImage
{
    bool m_bIncludesCertificates = false;
    std::map<CString, SRestoreData> m_mapParts; // By text key.
};

void BeginImage(CBlob& rblobImage, std::string_view header, bool bWithCertificates);
bool AppendImagePart(CBlob& rblobImage, const CString& rstrTextKey, const SRestoreData& rstPart);
void EndImage(CBlob& rblobImage);

bool ParseImage(std::string_view text, SConfigImage& rstImage); // A trace tells why not.

} // namespace JxTech
