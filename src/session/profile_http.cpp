/*
 * Turns JSON into typed profile requests. ProfileHttp::decode finds the row of its table that fits
 * the value's tag, and the row says which struct to fill and from which fields; NotificationChange
 * is the element of one such struct's list. The result goes to Session::profile_http, which tests
 * the variant to choose the HTTP call.
 */
#include "session/profile_http.h"

namespace session::profile {

decode::Result<NotificationChange> NotificationChange::decode(const Json& value) {
    using decode::field;
    // Built on the first call and shared by later ones; C++ runs this initialisation once even
    // when threads race for it.
    static const auto reader =
        decode::record("struct NotificationChange", field("category", &NotificationChange::category),
                       field("channel", &NotificationChange::channel), field("enabled", &NotificationChange::enabled));
    return reader(value);
}

decode::Result<ProfileHttp> ProfileHttp::decode(const Json& value) {
    using decode::field, decode::record, decode::variant;
    // The tags are the wire's names for the requests, so renaming a struct must not change them.
    // NotificationSettings has no fields, which is why its row gives the type alone and no record
    // reader.
    static const std::vector<decode::Variant<ProfileHttp>> kinds = {
        variant<ProfileHttp>("update_name",
                             record("struct variant ProfileHttp::UpdateName", field("name", &UpdateName::name))),
        variant<ProfileHttp, NotificationSettings>("notification_settings"),
        variant<ProfileHttp>("update_notification_settings",
                             record("struct variant ProfileHttp::UpdateNotificationSettings",
                                    field("changes", &UpdateNotificationSettings::changes))),
        variant<ProfileHttp>("request_email_change",
                             record("struct variant ProfileHttp::RequestEmailChange",
                                    field("new_email", &RequestEmailChange::new_email),
                                    field("current_password", &RequestEmailChange::current_password))),
        variant<ProfileHttp>("update_password",
                             record("struct variant ProfileHttp::UpdatePassword",
                                    field("current_password", &UpdatePassword::current_password),
                                    field("password", &UpdatePassword::password),
                                    field("password_confirmation", &UpdatePassword::password_confirmation))),
        variant<ProfileHttp>("delete_account", record("struct variant ProfileHttp::DeleteAccount",
                                                      field("current_password", &DeleteAccount::current_password))),
    };
    return decode::tagged(value, kinds, decode::TagIndex::Refused,
                          {"internally tagged enum ProfileHttp", "variant identifier"});
}

}  // namespace session::profile
