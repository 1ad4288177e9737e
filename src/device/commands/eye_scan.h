// The eye of the PCIe receivers, from the bit errors that the firmware counted around its centre.
#pragma once
#include "shell/words.h"
#include <optional>
#include <span>

int pci_eyescan(Tcl_Interp* interp, shell::args words); // [hw|sw]

struct eye_edges {
    double low, high;
};

// Where the error rate reaches 1e-12 on both sides of the opening. RATES lie UNIT apart; none: errors everywhere.
std::optional<eye_edges> find_eye_edges(std::span<const double> rates, double unit);
