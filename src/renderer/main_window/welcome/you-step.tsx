import { UserServiceIpcChannel } from "../../../../shared/channels/users.ts";
import type { UpdateUserProfileRequest } from "../../../main/services/users/user-service-channel-config.ts";
import { ask } from "../bridge/ask.ts";
import { useStore } from "../bridge/store.ts";
import { TextField } from "../primitives/field.tsx";
import { useAccount } from "../queries/account.ts";
import { queryClient } from "../queries/query-client.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { ProfilePhoto } from "./profile-photo.tsx";
import { keepDraft, welcomeDraft } from "./welcome-draft.ts";
import { WelcomeForm, type WelcomeStepProps } from "./welcome-form.tsx";

/** What the user is called before anybody has said so. */
const NAMELESS = "Default User";

export function YouStep({ onNext }: WelcomeStepProps) {
  const { user } = useAccount();
  const draft = useStore(welcomeDraft);
  const knownName = user.display_name === NAMELESS ? "" : (user.display_name ?? "");
  const name = draft.name ?? knownName;
  const save = async () => {
    await saveName(user.id, name.trim());
    onNext();
  };
  return (
    <WelcomeForm
      title="Welcome to Kestrune"
      introduction="Your chats, mail, notes and files are scattered over many apps. Kestrune brings them together in one private place on this computer, where you can read and search them all."
      isReady={name.trim() !== ""}
      failure="Your name could not be saved."
      onSubmit={save}
    >
      <div className="flex items-center gap-4">
        <ProfilePhoto />
        <TextField
          label="What should we call you?"
          className="min-w-0 flex-1"
          value={name}
          autoFocus
          autoComplete="name"
          maxLength={100}
          onChange={(event) => keepDraft({ name: event.target.value })}
        />
      </div>
    </WelcomeForm>
  );
}

async function saveName(userId: string, name: string): Promise<void> {
  const request: UpdateUserProfileRequest = { userId, displayName: name, firstName: name, lastName: "" };
  await ask(UserServiceIpcChannel.UPDATE_USER_PROFILE, request);
  await queryClient.invalidateQueries({ queryKey: [QueryFamily.ACCOUNT] });
}
