#pragma once

#include "service/service_task.h"

#include <string>

// Makes the database and its archive fit the setting of the encryption, before either is opened, and returns
// their key. Throws std::runtime_error when that cannot be.
std::string prepareDatabase();

// The tasks that copy the whole database. One of them runs at a time; another is answered 1020.

// Copies it to "file_name", or with "auto_delete" over the standing backup beside the database.
void backUpDatabase(ServiceTask& task);
// Follows a backup: moves old months of the event log to the archive, which may take an hour.
void archiveOldEvents();

// Switches its encryption on or off: exports it, so that a failure is told to whoever asked. With code 0 the
// process must end now. The switch follows when everything else has ended, since what is written until then
// belongs to it, too.
void encryptDatabase(ServiceTask& task);

// The rest of an accepted switch, when no connection is left. A failure is logged, and the site stays as it
// was.
void finishEncryption();
