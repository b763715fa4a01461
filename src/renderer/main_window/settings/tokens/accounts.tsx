import { useQuery, useQueryClient } from "@tanstack/react-query";
import { useState } from "react";
import { OAuthIpcChannel, OAuthRendererChannel } from "../../../../../shared/channels/oauth.ts";
import { ask } from "../../bridge/ask.ts";
import { usePushed } from "../../bridge/use-pushed.ts";
import { notify } from "../../notifications/notify.ts";
import { Button } from "../../primitives/button.tsx";
import { ConfirmDialog } from "../../primitives/confirm-dialog.tsx";
import { SettingGroup, SettingRow } from "../setting-list.tsx";
import { SignInDialog } from "./sign-in-dialog.tsx";

const QUERY_KEY = ["accounts"];

interface Provider {
  readonly provider: string;
  readonly isConfigured: boolean;
  readonly isAuthenticated: boolean;
}

export interface ProviderInfo {
  readonly displayName: string;
  readonly description: string;
  readonly scopes: readonly { scope: string; description: string }[];
}

/** Outside accounts in which the user can sign in; nothing where no provider is set up. */
export function Accounts() {
  const queries = useQueryClient();
  usePushed(OAuthRendererChannel.AUTH_UPDATES, () => void queries.invalidateQueries({ queryKey: QUERY_KEY }));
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

export type Account = Provider & ProviderInfo;

async function fetchAccounts(): Promise<readonly Account[]> {
  const { providers } = await ask<{ providers: Provider[] }>(OAuthIpcChannel.LIST_PROVIDERS);
  const usable = providers.filter(({ isConfigured, isAuthenticated }) => isConfigured || isAuthenticated);
  return Promise.all(
    usable.map(async (provider) => ({
      ...provider,
      ...(await ask<ProviderInfo>(OAuthIpcChannel.GET_PROVIDER_INFO, { provider: provider.provider })),
    })),
  );
}

function AccountRow({ account }: { account: Account }) {
  const { provider, displayName, isAuthenticated } = account;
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

async function signOut(provider: string, name: string): Promise<void> {
  const request = { provider, userInitiated: true };
  const { notRevoked } = await ask<{ notRevoked: string[] }>(OAuthIpcChannel.REVOKE_ACCESS, request);
  if (notRevoked.length === 0) return;
  notify("warning", `${name} could not be told. Remove Kestrune in your ${name} account’s settings too.`);
}
