/*
 * Gives one service its script, backup, restore and export jobs, all added before it is
 * initialized, and then sets up a second service for files.
 */
#include "cp_Conf/CConfComponent.h"

#include "ConfImages/CExportJob.h"
#include "ConfImages/ImageJobs.h"
#include "ConfScripts/CScriptJob.h"
#include "FileStore/CFileService.h"

namespace JxTech
{

void CConfComponent::CreateServices()
{
    auto* const pConf = new CConfService(m_uFeatures);
    pConf->AddJob<CScriptJob>();
    pConf->AddJob<CBackupJob>();
    pConf->AddJob<CRestoreJob>();
    pConf->AddJob<CExportJob>();
    pConf->Initialize(this);
    (new CFileService)->Initialize(this);
}

} // namespace JxTech
