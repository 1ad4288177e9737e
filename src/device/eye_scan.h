// The eye of the PCIe receivers, from the bit errors that the firmware counted around its centre.
#pragma once
#include <array>
#include <span>
#include <tcl.h>

constexpr int eye_columns = 41; // 1/32 UI apart
constexpr int eye_rows = 127;   // the first on top

int pci_eyescan(Tcl_Interp* interp, std::span<Tcl_Obj* const> words); // [hw|sw]

// Prints the margins at an error rate of 1e-12, from the rates along the centre row and column.
// False: the eye is closed.
bool eyescan_extrapolate(const std::array<double, eye_columns>& row, const std::array<double, eye_rows>& column);

// Standard deviations from the centre at which a bit error rate is reached.
double ber_to_q(double ber, double scale);
