/*
 * Builds the root of the window: providers for queries and tooltips, and within them a boundary
 * around the current screen, with the toasts beside it. App starts the listeners that serve the
 * whole window, once per mount. Interface then picks what to show from the account and the active
 * vault.
 */
import { QueryClientProvider } from "@tanstack/react-query";
import { Tooltip } from "radix-ui";
import { lazy, Suspense, useEffect } from "react";
import { announcePage } from "./bridge/announce-page.ts";
import { Frame } from "./frame/frame.tsx";
import { ScreenBoundary } from "./frame/screen-boundary.tsx";
import { Toasts } from "./notifications/toasts.tsx";
import { followSelectAll } from "./palette/select-text.ts";
import { followShortcuts } from "./palette/shortcuts.ts";
import { useAccount } from "./queries/account.ts";
import { queryClient } from "./queries/query-client.ts";
import { VaultContext } from "./queries/vault-context.ts";
import { useActiveVault } from "./queries/vaults.ts";
import { Welcome } from "./welcome/welcome-part.ts";

/**
 * Fetched only when it is first rendered. React's lazy expects a default export, so the named one
 * is passed on as such.
 */
const NoVault = lazy(async () => ({ default: (await import("./vaults/no-vault.tsx")).NoVault }));
const TOOLTIP_DELAY_MS = 500;

export function App() {
  // Runs after the effects of its children, which subscribe to the pushed channels.
  useEffect(announcePage, []);
  useEffect(followShortcuts, []);
  useEffect(followSelectAll, []);
  return (
    <QueryClientProvider client={queryClient}>
      <Tooltip.Provider delayDuration={TOOLTIP_DELAY_MS}>
        <ScreenBoundary>
          <Suspense>
            <Interface />
          </Suspense>
        </ScreenBoundary>
        <Toasts />
      </Tooltip.Provider>
    </QueryClientProvider>
  );
}

/**
 * A component of its own, so that its hooks run below the query provider, the boundary and
 * Suspense, which App itself renders.
 */
function Interface() {
  const { user } = useAccount();
  const vault = useActiveVault();
  // The order counts: who isn't onboarded gets the welcome even if there is a vault already.
  if (!user.onboarded) return <Welcome />;
  if (!vault) return <NoVault />;
  // Nothing of one vault's screens stays when another is opened.
  return (
    <VaultContext value={vault} key={vault.id}>
      <Frame />
    </VaultContext>
  );
}
