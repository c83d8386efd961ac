#pragma once

namespace quorvex::database {
class Connection;
}

// Fills in the keys of templates, passwords and PINs. A new database is given keys of its own. Throws when a
// key cannot be had: nobody could log in, and what is stored meanwhile would be lost later.
void loadStoredKeys(quorvex::database::Connection* connection);

// Gives the first administrator a random password when he has none, and leaves it in the file "first_login".
// One that is there already stays, and its password becomes his.
void makeFirstLogin(quorvex::database::Connection* connection);
