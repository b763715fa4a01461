import { useMutation } from "@tanstack/react-query";
import { useState } from "react";
import { OAuthIpcChannel } from "../../../../../shared/channels/oauth.ts";
import { ask } from "../../bridge/ask.ts";
import { Button } from "../../primitives/button.tsx";
import { CheckboxField } from "../../primitives/checkbox.tsx";
import { Dialog } from "../../primitives/dialog.tsx";
import { Problem } from "../../problems/problem.tsx";
import type { Account } from "./accounts.tsx";
import { unlockSecrets } from "./unlock-secrets.ts";

/** The user's own way out is no failure. */
const WINDOW_CLOSED = /^OAuth window closed/;

/** Lets the user say what Kestrune may do in the account, and then opens the provider's own sign-in. */
export function SignInDialog({ account, onClose }: { account: Account; onClose: () => void }) {
  const { provider, displayName, scopes } = account;
  const [chosen, setChosen] = useState<readonly string[]>(scopes.slice(0, 1).map(({ scope }) => scope));
  const signIn = useMutation({
    mutationFn: async () => {
      if (!(await unlockSecrets())) return;
      const request = { provider, scopes: chosen, userInitiated: true };
      await ask(OAuthIpcChannel.START_FLOW_WITH_WINDOW, request);
      onClose();
    },
  });
  const hasFailed = signIn.isError && !WINDOW_CLOSED.test(signIn.error.message);
  return (
    <Dialog
      title={`Sign in with ${displayName}`}
      description={`${displayName} asks you for your password in a window of its own. Kestrune never sees it.`}
      width="small"
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button
            kind="primary"
            disabled={chosen.length === 0}
            busy={signIn.isPending}
            onClick={() => signIn.mutate()}
          >
            Go to {displayName}
          </Button>
        </>
      }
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
      {hasFailed && <Problem what="You are not signed in." error={signIn.error} />}
    </Dialog>
  );
}
