#pragma once

#include "FpuPacks/Packs.h"

namespace JxTech
{

class CFpuModuleManager;

// Elements and attributes that a reader does not know are passed over. Names of packs, modules and files, and versions,
// become parts of paths: they must be plain names.

// A pack, "<name>.mfp":
//
//     <pack name="Gateway" version="2.0.1.5" cancel="Unavailable">
//       <RollbackSupported/>
//       <hardware name="MbPlk" flavor="1" BankingType="VornDouble" ExecutionType="FlashExec"/>
//       <module name="Fpu" version="1.0.23.67" use="required-for-fpu" component="CP_Fpu"/>
//     </pack>
//
// "cancel" and "component" may be missing, and "use", which then is "required". Null when the file is faulty.
CMfp* ReadPack(CFpuModuleManager& rManager, std::string_view text);

// A module's manifest, "<name>.mim" beside its pack:
//
//     <module name="Fpu" version="1.0.23.67">
//       <option index="1">
//         <provides name="Base" version="1"/>
//         <depends name="TargetVornDouble" version="1"/>
//         <install run="install.sh" op="install" scriptmaxruntimesec="120">
//           <depends name="Unpacker" version="1"/>
//           <file name="fpu.tar"/>
//         </install>
//       </option>
//     </module>
//
// An "install" without "op" serves every type. For a module that no pack lists, "module" also tells "use", "component",
// "mfpname" and "mfpversion". Answers the last option; null when there is none or the file is faulty.
CModuleOption* ReadManifest(CFpuModuleManager& rManager, std::string_view text);

// What the next update must know of an installed option, as a manifest.
std::string WriteManifest(const CModuleOption& rOption);

} // namespace JxTech
