// The command `pci eyescan`: measures how far the eye of each PCIe receiver is open, that is, how far the sampling
// point may move in time and in voltage before bits are read wrongly.
#pragma once
#include "shell/words.h"
#include <optional>
#include <span>

int pci_eyescan(Tcl_Interp* interp, shell::args words); // [hw|sw]

struct eye_edges {
    double low, high;
};

// Finds the two positions around the centre at which the bit error rate reaches 1e-12. RATES are the error rates that
// were measured along a line, UNIT apart. Returns nothing if there were errors at every position.
std::optional<eye_edges> find_eye_edges(std::span<const double> rates, double unit);
