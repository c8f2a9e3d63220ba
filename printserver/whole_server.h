// A print server with all its services: what the program runs, and what most tests talk to.
#pragma once

#include "configuration.h"
#include "devices.h"
#include "directory.h"
#include "feature_list.h"
#include "files.h"
#include "localisation.h"
#include "job_actions.h"
#include "job_locks.h"
#include "job_log.h"
#include "jobs.h"
#include "server_control.h"
#include "printing.h"
#include "logical_printers.h"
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
    JobLog job_log{*this};
    Settings settings{*this};
    Devices devices{*this};
    LogicalPrinters logical_printers{*this, devices};
    Jobs jobs{*this};
    ServerControl control{*this, settings, configuration};
    Printing printing{*this, jobs, files};
    JobLocks job_locks{*this, jobs};
    JobActions job_actions{*this, jobs, files, printing, job_locks};
};

} // namespace printserver
