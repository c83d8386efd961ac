#pragma once

// Starts the program again in a network of its own, where its fixed ports disturb nobody; returns when it is
// there.
void enterOwnNetwork(char** arguments);
