/*
 * Lists the providers with which the user can sign in or is signed in, and opens the dialog for
 * either direction. The list is one cached query that asks for the providers and then for the
 * details of each. Nothing here edits that list after a sign-in or sign-out: a push from the main
 * process marks the query stale, and the refetch changes the rows.
 */
import { useQuery, useQueryClient } from "@tanstack/react-query";
import { useState } from "react";
import { OAuthIpcChannel, OAuthRendererChannel } from "../../../../../shared/channels/oauth.ts";
import type { KnownProvider } from "../../../../main/services/oauth/known-providers.ts";
import { ask } from "../../bridge/ask.ts";
import { usePushed } from "../../bridge/use-pushed.ts";
import { notify } from "../../notifications/notify.ts";
import { Button } from "../../primitives/button.tsx";
import { ConfirmDialog } from "../../primitives/confirm-dialog.tsx";
import { SettingGroup, SettingRow } from "../setting-list.tsx";
import { SignInDialog } from "./sign-in-dialog.tsx";

/**
 * The push handler and the query must share this key, or updates would no longer reach the list.
 */
const QUERY_KEY = ["accounts"];

/** Outside accounts in which the user can sign in; nothing where no provider is set up. */
export function Accounts() {
  const queries = useQueryClient();
  usePushed(OAuthRendererChannel.AUTH_UPDATES, () => void queries.invalidateQueries({ queryKey: QUERY_KEY }));
  // The empty default also covers loading and a failed first fetch, so the whole group stays away
  // then, heading included.
  const { data: accounts = [] } = useQuery({ queryKey: QUERY_KEY, queryFn: fetchAccounts });
  if (accounts.length === 0) return null;
  return (
    <SettingGroup title="Accounts">
      {accounts.map((account) => (
        <AccountRow key={account.provider} account={account} />
      ))}
    </SettingGroup>
  );
}

export interface Account {
  readonly provider: KnownProvider;
  readonly isAuthenticated: boolean;
  readonly displayName: string;
  readonly description?: string | undefined;
  readonly scopes: readonly { readonly scope: string; readonly description: string }[];
}

async function fetchAccounts(): Promise<readonly Account[]> {
  const { providers } = await ask(OAuthIpcChannel.LIST_PROVIDERS);
  // A provider that is no longer configured but still signed in stays in the list, as its row is
  // the way to sign out.
  const usable = providers.filter(({ isConfigured, isAuthenticated }) => isConfigured || isAuthenticated);
  // The details are asked for in parallel and keep the order of the providers. One failed request
  // rejects the whole list.
  return Promise.all(
    usable.map(async (known) => {
      const { provider } = known;
      const info = await ask(OAuthIpcChannel.GET_PROVIDER_INFO, { provider });
      // Later spreads win: where both answers have a field, the one from the list counts. The name
      // comes last and falls back to the provider's id.
      return { ...info, ...known, displayName: info.displayName ?? provider };
    }),
  );
}

function AccountRow({ account }: { account: Account }) {
  const { provider, displayName, isAuthenticated } = account;
  // One value for both dialogs, so they can't be open together.
  const [dialog, setDialog] = useState<"in" | "out" | null>(null);
  const close = () => setDialog(null);
  return (
    <div>
      <SettingRow label={displayName} hint={isAuthenticated ? "Signed in" : account.description}>
        {isAuthenticated ? (
          <Button onClick={() => setDialog("out")}>Sign out</Button>
        ) : (
          <Button onClick={() => setDialog("in")}>Sign in</Button>
        )}
      </SettingRow>
      {dialog === "in" && <SignInDialog account={account} onClose={close} />}
      {dialog === "out" && (
        <ConfirmDialog
          title={`Sign out of ${displayName}?`}
          consequence="What you have imported stays."
          danger={false}
          confirmLabel="Sign out"
          failure="You could not be signed out."
          onConfirm={() => signOut(provider, displayName)}
          onClose={close}
        />
      )}
    </div>
  );
}

async function signOut(provider: KnownProvider, name: string): Promise<void> {
  const { notRevoked } = await ask(OAuthIpcChannel.REVOKE_ACCESS, { provider, userInitiated: true });
  // A provider that couldn't be told is no failure: the promise still resolves, and the user only
  // gets a warning. A rejected request goes on to the confirm dialog.
  if (notRevoked.length === 0) return;
  notify("warning", `${name} could not be told. Remove Kestrune in your ${name} account’s settings too.`);
}
