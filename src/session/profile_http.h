/*
 * Holds one account request as a variant, so that a value carries the fields of a single kind and
 * can't mix, say, a new name with a password.
 */
#pragma once

#include <string>
#include <variant>
#include <vector>

#include "base/decode.h"

// What a signed-in user changes in their account.
namespace session::profile {

struct NotificationChange {
    std::string category;
    std::string channel;
    bool enabled = false;

    static decode::Result<NotificationChange> decode(const Json& value);
};

struct ProfileHttp {
    struct UpdateName {
        std::string name;
    };
    // Carries no data: holding this alternative is the whole request to read the settings.
    struct NotificationSettings {};
    struct UpdateNotificationSettings {
        std::vector<NotificationChange> changes;
    };
    struct RequestEmailChange {
        std::string new_email;
        std::string current_password;
    };
    struct UpdatePassword {
        std::string current_password;
        std::string password;
        std::string password_confirmation;
    };
    struct DeleteAccount {
        std::string current_password;
    };
    // A default-made ProfileHttp holds UpdateName with an empty name, since a variant starts as
    // its first alternative.
    std::variant<UpdateName, NotificationSettings, UpdateNotificationSettings, RequestEmailChange, UpdatePassword,
                 DeleteAccount>
        request;

    static decode::Result<ProfileHttp> decode(const Json& value);
};

}  // namespace session::profile
