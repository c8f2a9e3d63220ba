// Sends jobs to other print servers of this process. They are copied, or moved when the client asks for no new IDs.
#pragma once

#include "printing.h"
#include "settings.h"

namespace printserver {

class Relocation : public Service {
public:
    Relocation(PrintServer &server, Jobs &jobs, Printing &printing, Settings &settings);

    // From now on jobs can be sent to the other, which has to outlive the calls that do so. It gets the network settings in which
    // clients find its address. Any other destination is refused with TESSARY_RESULT_BAD_PARAM.
    void introduce(Relocation &other);

private:
    Reply relocate(const Request &call);
    Relocation &destination_of(const Request &call) const;

    Jobs &jobs_;
    Printing &printing_;
    Settings &settings_;
    std::map<std::string, Relocation *> others_; // by address
};

} // namespace printserver
