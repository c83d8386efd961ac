#pragma once

#include "service/service_task.h"

// Users from and to the CSV files that browsers leave and fetch where the front web server keeps downloads.
// On a large site both take minutes. They answer 105 for a file name that leads elsewhere.

// Stores the users of "csv_filename" for "operator_id", and tells the terminals. Code 1: some rows were
// refused, and the log says which; 211: there is no such file, or nothing in it.
void importUsers(ServiceTask& task);

// Writes the users of "UserCollection", or those that "Query" finds, into "csv_filename".
void exportUsers(ServiceTask& task);
