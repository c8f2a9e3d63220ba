// A print server with all its services: what the program runs, and what most tests talk to.
#pragma once

#include "archive.h"
#include "clock.h"
#include "configuration.h"
#include "containers.h"
#include "devices.h"
#include "directory.h"
#include "feature_list.h"
#include "files.h"
#include "fonts.h"
#include "job_actions.h"
#include "job_locks.h"
#include "job_log.h"
#include "job_resources.h"
#include "jobs.h"
#include "localisation.h"
#include "logical_printers.h"
#include "previews.h"
#include "printing.h"
#include "relocation.h"
#include "server_control.h"
#include "server_status.h"
#include "sessions.h"
#include "settings.h"

namespace printserver {

class WholeServer : public PrintServer {
public:
    using PrintServer::PrintServer;
    ~WholeServer() { shut_down(); } // before the services go

    // A line each, below the services that it is given.
    Directory directory{*this};
    Files files{*this};
    Localisation localisation{*this};
    Configuration configuration{*this, files};
    Fonts fonts{*this, files};
    JobLog job_log{*this};
    Settings settings{*this};
    Devices devices{*this, settings};
    LogicalPrinters logical_printers{*this, devices};
    Jobs jobs{*this};
    JobResources job_resources{*this, jobs, files};
    ServerControl control{*this, settings, configuration};
    Printing printing{*this, jobs, files, job_log};
    Containers containers{*this, jobs, files, printing, settings};
    Clock clock{*this, control};
    ServerStatus status{*this, control};
    JobLocks job_locks{*this, jobs};
    JobActions job_actions{*this, jobs, printing, job_locks};
    Previews previews{*this, jobs, files, settings, printing, job_actions};
    Archive archive{*this, jobs, files, printing};
    Relocation relocation{*this, jobs, printing, settings};
};

} // namespace printserver
