/*
 * Asks for the user's name and saves it if it has changed. What is typed lives in the shared draft
 * and takes precedence over the stored name, so it is still there after going on and back.
 */
import { useStore } from "../bridge/store.ts";
import { TextField } from "../primitives/field.tsx";
import { nameOf } from "../profile/profile-names.ts";
import { ProfilePhoto } from "../profile/profile-photo.tsx";
import { saveProfile } from "../profile/save-profile.ts";
import { useAccount } from "../queries/account.ts";
import { keepDraft, welcomeDraft } from "./welcome-draft.ts";
import { WelcomeForm, type WelcomeStepProps } from "./welcome-form.tsx";

export function YouStep({ onNext }: WelcomeStepProps) {
  const { user } = useAccount();
  // An emptied field stays empty here, since ?? falls back for a missing draft alone.
  const userName = useStore(welcomeDraft).userName ?? nameOf(user);
  const save = async () => {
    const name = userName.trim();
    // Compared after trimming, so added spaces alone cause no request.
    if (name !== nameOf(user)) {
      // The name is not split: all of it becomes the first name, and the last name is cleared so
      // that an old one can't linger beside it.
      await saveProfile({ userId: user.id, displayName: name, firstName: name, lastName: "" });
    }
    // Reached once saving has succeeded or wasn't needed; a rejection keeps the user on this step.
    onNext();
  };
  return (
    <WelcomeForm
      title="Welcome to Kestrune"
      introduction="Your chats, mail, notes and files are scattered over many apps. Kestrune brings them together in one private place on this computer, where you can read and search them all."
      failure="Your name could not be saved."
      onSubmit={save}
    >
      <div className="flex items-start gap-4">
        <ProfilePhoto />
        <TextField
          label="What should we call you?"
          hint="You can leave this empty. It stays on this computer."
          className="min-w-0 flex-1"
          value={userName}
          autoFocus
          autoComplete="name"
          maxLength={100}
          onChange={(event) => keepDraft({ userName: event.target.value })}
        />
      </div>
    </WelcomeForm>
  );
}
