// The classification engines, as their registers have them: the L2 context, what lies behind it, and the bridge.
#pragma once
#include "adapter/lookups/actions.h"
#include "adapter/lookups/facts.h"

namespace adapter {

class Classifier {
public:
    Classifier(Chip& chip, FlowCounters::Sink host);
    Classifier(const Classifier&) = delete;

    // For the frame and each copy of it; none if it is dropped.
    Targets ports_for(const Subject& leaving, uint32_t function, OuterHeaders& outer); // maps
    Targets vnics_for(Subject arrived, uint32_t port);

private:
    Targets targets(const Engine& engine, const Subject& subject, const Link& link, uint32_t default_context,
                    OuterHeaders& outer);
    std::optional<uint32_t> bridge(const Link& link);

    const Engine receive, transmit;
    FlowCounters counters;
};

}
