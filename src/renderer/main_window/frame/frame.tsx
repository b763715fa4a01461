import { SearchX } from "lucide-react";
import { Suspense, useEffect, useLayoutEffect } from "react";
import { toolsQuery } from "../agents/use-tools.ts";
import { useStore } from "../bridge/store.ts";
import { ExportWatch } from "../exports/export-watch.tsx";
import { DropArea } from "../imports/drop-area.tsx";
import { PackageWatch } from "../packages/package-watch.tsx";
import { paletteStore } from "../palette/palette-state.ts";
import { Button } from "../primitives/button.tsx";
import { EmptyState } from "../primitives/empty-state.tsx";
import { fetchSoon, lazySoon } from "../primitives/lazy-part.ts";
import { Screen } from "../primitives/screen.tsx";
import { queryClient } from "../queries/query-client.ts";
import { useVault } from "../queries/vault-context.ts";
import { suggestionRequest } from "../reading/suggestions/suggestion-request.ts";
import { textRequest } from "../reading/written-texts/text-request.ts";
import { enterVault } from "../routing/places.ts";
import { goTo, useRoute } from "../routing/route.ts";
import { useLostPlaces } from "../routing/use-lost-places.ts";
import { consentRequest } from "../settings/tokens/unlock-secrets.ts";
import { useSettingsCommands } from "../settings/use-settings-commands.ts";
import { ScreenBoundary } from "./screen-boundary.tsx";
import { ScreenSkeleton } from "./screen-skeleton.tsx";
import { findScreen } from "./screens.ts";
import { Sidebar } from "./sidebar.tsx";
import { StatusBar } from "./status-bar.tsx";
import { useAppStateNotice } from "./use-app-state-notice.ts";
import { useFrameCommands } from "./use-frame-commands.ts";

const Palette = lazySoon(() => import("../palette/palette.tsx"));
const SuggestionDialog = lazySoon(() => import("../reading/suggestions/suggestion-dialog.tsx"));
const ConsentDialog = lazySoon(() => import("../settings/tokens/consent-dialog.tsx"));
const TextDialog = lazySoon(() => import("../reading/written-texts/text-dialog.tsx"));

/** Gets what will be wanted soon: parts of the window, and the words for what agents do. */
function prepare(): void {
  void fetchSoon();
  void queryClient.prefetchQuery(toolsQuery);
}

/** The sidebar, the screen of the route, and the status bar. */
export function Frame() {
  useFrameCommands();
  useSettingsCommands();
  useAppStateNotice();
  useLostPlaces();
  const { id: vaultId } = useVault();
  useLayoutEffect(() => enterVault(vaultId), [vaultId]);
  const {
    path,
    parts: [part = ""],
  } = useRoute();
  const CurrentScreen = findScreen(part);
  const isPaletteOpen = useStore(paletteStore) !== null;
  const isSuggesting = useStore(suggestionRequest) !== null;
  const isConsentAsked = useStore(consentRequest) !== null;
  const isWriting = useStore(textRequest) !== null;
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
      <PackageWatch />
      <ExportWatch />
      {isPaletteOpen && (
        <Suspense>
          <Palette />
        </Suspense>
      )}
      {isSuggesting && (
        <Suspense>
          <SuggestionDialog />
        </Suspense>
      )}
      {isConsentAsked && (
        <Suspense>
          <ConsentDialog />
        </Suspense>
      )}
      {isWriting && (
        <Suspense>
          <TextDialog />
        </Suspense>
      )}
    </div>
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
