#include "Csb/CVornListenerLink.h"

namespace JxTech
{

constinit CPostedCallRunner CPostedCallRunner::ms_instance;

} // namespace JxTech
