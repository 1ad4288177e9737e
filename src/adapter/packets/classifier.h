// The two classification engines (CFA), one for received frames and one for sent frames. They decide where a frame is
// sent, by the tables that a driver has written:
// 1. The engine finds the frame's L2 context, the table entry for its addresses and VLANs.
// 2. The lookups find an action record for the frame.
// 3. The action record says where the frame is sent.
// 4. For sent frames only, the bridge between the PCI functions can then choose other ports.
#pragma once
#include "adapter/lookups/actions.h"
#include "adapter/lookups/facts.h"

namespace adapter {

class Classifier {
public:
    Classifier(Chip& chip, FlowCounters::Sink host);
    Classifier(const Classifier&) = delete;

    // Both functions return the places where the frame and its copies are sent, or nothing if the frame is dropped. For
    // ports_for, a place is a set of ports, with a bit for each port. For vnics_for, it is a VNIC.
    Targets ports_for(const Subject& leaving, uint32_t function, OuterHeaders& outer);
    Targets vnics_for(Subject arrived, uint32_t port);

private:
    Targets targets(const Engine& engine, const Subject& subject, const Link& link, uint32_t default_context,
                    OuterHeaders& outer);
    std::optional<uint32_t> bridge(const Link& link);

    const Engine receive, transmit;
    FlowCounters counters;
};

}
