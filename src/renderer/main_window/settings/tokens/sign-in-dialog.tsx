/*
 * Lets the user tick scopes and then starts the provider's sign-in with them. Secrets are unlocked
 * first, and the dialog closes only once the flow has succeeded. Whatever else fails is thrown on
 * to the form dialog, which has the failure text.
 */
import { useState } from "react";
import { OAuthIpcChannel } from "../../../../../shared/channels/oauth.ts";
import { ask } from "../../bridge/ask.ts";
import { CheckboxField } from "../../primitives/checkbox.tsx";
import { FormDialog } from "../../primitives/form-dialog.tsx";
import type { Account } from "./accounts.tsx";
import { unlockSecrets } from "./unlock-secrets.ts";

/** The user's own way out is no failure. */
const WINDOW_CLOSED = /^OAuth window closed/;

/** Lets the user say what Kestrune may do in the account, and then opens the provider's own sign-in. */
export function SignInDialog({ account, onClose }: { account: Account; onClose: () => void }) {
  const { provider, displayName, scopes } = account;
  // Starts with the first scope ticked. With no scopes, or after all are unticked, the list is
  // empty and the form isn't ready. Newly ticked scopes go to the end, so the order is that of the
  // clicks.
  const [chosen, setChosen] = useState<readonly string[]>(scopes.slice(0, 1).map(({ scope }) => scope));
  const signIn = async () => {
    // When the user declines, nothing is started and the dialog stays with its choices.
    if (!(await unlockSecrets())) return;
    try {
      await ask(OAuthIpcChannel.START_FLOW_WITH_WINDOW, { provider, scopes: chosen, userInitiated: true });
      onClose();
    } catch (error) {
      // A closed sign-in window is recognised by the start of its message alone, so that wording
      // must stay in step with the pattern. The error is swallowed and the dialog stays open for
      // another try.
      if (!(error instanceof Error && WINDOW_CLOSED.test(error.message))) throw error;
    }
  };
  return (
    <FormDialog
      title={`Sign in with ${displayName}`}
      description={`${displayName} asks you for your password in a window of its own. Kestrune never sees it.`}
      submitLabel={`Go to ${displayName}`}
      values={chosen}
      isReady={chosen.length > 0}
      failure="You are not signed in."
      onSubmit={signIn}
      onClose={onClose}
    >
      <fieldset className="flex flex-col gap-2.5">
        <legend className="mb-2.5 font-medium">What may Kestrune have?</legend>
        {scopes.map(({ scope, description }) => (
          <CheckboxField
            key={scope}
            label={description}
            checked={chosen.includes(scope)}
            onChange={(isChosen) =>
              setChosen(isChosen ? [...chosen, scope] : chosen.filter((other) => other !== scope))
            }
          />
        ))}
      </fieldset>
    </FormDialog>
  );
}
