/*
 * Draws the window around the current screen and keeps what must work on every screen: commands,
 * notices, the drop area and the dialogs. The first part of the route picks the screen, which is
 * drawn inside an error boundary and a Suspense, so that a failing or loading screen leaves the
 * sidebar and status bar in place. Dialogs hang on their stores, not on the route.
 */
import { SearchX } from "lucide-react";
import { Suspense, useEffect, useLayoutEffect } from "react";
import { toolsQuery } from "../agents/use-tools.ts";
import { useStore } from "../bridge/store.ts";
import { DropArea } from "../imports/drop-area.tsx";
import { usePackageEnds } from "../packages/use-package-ends.ts";
import { Button } from "../primitives/button.tsx";
import { EmptyState } from "../primitives/empty-state.tsx";
import { fetchSoon } from "../primitives/lazy-part.ts";
import { Screen } from "../primitives/screen.tsx";
import { queryClient } from "../queries/query-client.ts";
import { useVault } from "../queries/vault-context.ts";
import { enterVault } from "../routing/places.ts";
import { goTo, useRoute } from "../routing/route.ts";
import { useLostPlaces } from "../routing/use-lost-places.ts";
import { useSettingsCommands } from "../settings/use-settings-commands.ts";
import { DIALOGS, type DialogEntry } from "./dialogs.ts";
import { ScreenBoundary } from "./screen-boundary.tsx";
import { ScreenSkeleton } from "./screen-skeleton.tsx";
import { findScreen } from "./screens.ts";
import { Sidebar } from "./sidebar.tsx";
import { StatusBar } from "./status-bar.tsx";
import { useAppStateNotice } from "./use-app-state-notice.ts";
import { useFrameCommands } from "./use-frame-commands.ts";

/** Gets what will be wanted soon: parts of the window, and the words for what agents do. */
function prepare(): void {
  // Neither is awaited: nothing on screen depends on them yet.
  void fetchSoon();
  void queryClient.prefetchQuery(toolsQuery);
}

/** The sidebar, the screen of the route, and the status bar. */
export function Frame() {
  useFrameCommands();
  useSettingsCommands();
  useAppStateNotice();
  usePackageEnds();
  useLostPlaces();
  const { id: vaultId } = useVault();
  // A layout effect, so the vault is entered before the browser paints, and again whenever its id
  // changes.
  useLayoutEffect(() => enterVault(vaultId), [vaultId]);
  const {
    path,
    parts: [part = ""],
  } = useRoute();
  // Undefined for an unknown part, which shows Nowhere. The part is also the boundary's key: going
  // to another screen makes a new boundary, while moving within one keeps it and only changes its
  // place.
  const CurrentScreen = findScreen(part);
  // Waits until the browser is idle, so that the first screen goes first, but asks for no more
  // than a second's delay.
  useEffect(() => {
    const preparation = requestIdleCallback(prepare, { timeout: 1000 });
    return () => cancelIdleCallback(preparation);
  }, []);
  return (
    <div className="grid h-full grid-cols-[auto_minmax(0,1fr)] grid-rows-[minmax(0,1fr)_auto]">
      <Sidebar />
      <main className="min-h-0 min-w-0">
        <ScreenBoundary key={part} place={path}>
          <Suspense fallback={<ScreenSkeleton />}>{CurrentScreen ? <CurrentScreen /> : <Nowhere />}</Suspense>
        </ScreenBoundary>
      </main>
      <div className="col-span-2">
        <StatusBar />
      </div>
      <DropArea />
      {DIALOGS.map((dialog, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes
        <DialogIfOpen key={index} {...dialog} />
      ))}
    </div>
  );
}

/**
 * The part is mounted only while open, so its local state begins anew each time. Its own Suspense
 * has no fallback: while its code loads nothing is shown, and the rest of the frame stays as it
 * is.
 */
function DialogIfOpen({ store, Part }: DialogEntry) {
  const isOpen = useStore(store) !== null;
  return (
    isOpen && (
      <Suspense>
        <Part />
      </Suspense>
    )
  );
}

const Nowhere = () => (
  <Screen title="Unknown place" width="full">
    <EmptyState
      icon={SearchX}
      title="There is nothing here"
      actions={<Button onClick={() => goTo("/")}>Go home</Button>}
    >
      The link that brought you here may come from another version of Kestrune.
    </EmptyState>
  </Screen>
);
