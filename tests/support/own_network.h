#pragma once

// Starts the program again in a network of its own, where its fixed ports disturb nobody, and where what it
// mounts is its own, too; returns when it is there.
void enterOwnNetwork(char** arguments);
