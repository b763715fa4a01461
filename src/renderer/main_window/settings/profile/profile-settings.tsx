/*
 * Shows the user's profile as text fields that each save on their own. Values come from the
 * account, and those that merely stand in for a missing one are shown as empty. A changed text
 * goes through the field's check, if it has one, and then to the profile with the user's id.
 */
import { NAMELESS_USER } from "../../../../../shared/user-data/nameless-user.ts";
import type { UpdateUserProfileRequest } from "../../../../main/services/users/user-service-channel-config.ts";
import { nameOf } from "../../profile/profile-names.ts";
import { ProfilePhoto } from "../../profile/profile-photo.tsx";
import { saveProfile } from "../../profile/save-profile.ts";
import { useAccount } from "../../queries/account.ts";
import { SettingsPage } from "../setting-list.tsx";
import { findMailFault } from "./find-mail-fault.ts";
import { SavedTextField } from "./saved-text-field.tsx";

/** Nothing as long as there is only what stands for the user’s own word. */
const givenOr = (placeholder: string, text: string | null): string =>
  text === placeholder ? "" : (text ?? "");

/**
 * The field cuts blanks off before it asks, so a name of blanks alone is refused as well.
 */
const findNameFault = (text: string): string | null => (text ? null : "Enter what Kestrune should call you.");

/**
 * An emptied mail address is stored as the placeholder, and the placeholder is shown as empty
 * again. Both directions must use the same constant, or the user would see an address never
 * entered.
 */
export function ProfileSettings() {
  const { user } = useAccount();
  // Takes the field first and the text later: saveAs("firstName") given “Anna” sends the id and
  // firstName “Anna”, and no other field.
  const saveAs = (field: keyof UpdateUserProfileRequest) => (text: string) =>
    saveProfile({ userId: user.id, [field]: text });
  return (
    <SettingsPage title="Profile" description="Your profile never leaves this computer.">
      <div className="flex flex-col gap-6">
        <div className="flex items-center gap-4">
          <ProfilePhoto />
          <SavedTextField
            label="What should we call you?"
            className="min-w-0 flex-1"
            autoComplete="nickname"
            maxLength={100}
            value={nameOf(user)}
            findFault={findNameFault}
            onSave={saveAs("displayName")}
          />
        </div>
        <div className="grid gap-x-4 gap-y-6 sm:grid-cols-2">
          <SavedTextField
            label="First name"
            autoComplete="given-name"
            maxLength={100}
            value={givenOr(NAMELESS_USER.first_name, user.first_name)}
            onSave={saveAs("firstName")}
          />
          <SavedTextField
            label="Last name"
            autoComplete="family-name"
            maxLength={100}
            value={givenOr(NAMELESS_USER.last_name, user.last_name)}
            onSave={saveAs("lastName")}
          />
        </div>
        <SavedTextField
          label="Mail address"
          hint="You can leave it out. Nothing is ever sent to it."
          type="email"
          autoComplete="email"
          maxLength={320}
          value={givenOr(NAMELESS_USER.email, user.email)}
          findFault={findMailFault}
          onSave={(text) => saveAs("email")(text || NAMELESS_USER.email)}
        />
      </div>
    </SettingsPage>
  );
}
