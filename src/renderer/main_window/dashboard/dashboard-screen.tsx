/*
 * Picks what Home shows from three things: how the sources' query stands, whether something was
 * begun, and how wide the page is. A vault with sources gets its grid of tiles, one without them
 * gets EmptyVault, and a failed first load gets UnreadableVault with a way to retry. The
 * arrangement is kept in the tilePlaces store and goes through findPlaces before it is drawn;
 * ArrangingGrid writes changes back to that store, from where they come round again as new places.
 * Arranging itself is local state, offered by a button and a command under the same condition.
 */
import { LayoutDashboard, RotateCcw } from "lucide-react";
import { lazy, Suspense, useState } from "react";
import { useStore } from "../bridge/store.ts";
import { countOf } from "../formats/numbers.ts";
import { useCommands } from "../palette/commands.ts";
import { Button } from "../primitives/button.tsx";
import { scaled } from "../primitives/scaled.ts";
import { Screen } from "../primitives/screen.tsx";
import { Skeleton } from "../primitives/skeleton.tsx";
import { useVault } from "../queries/vault-context.ts";
import { WaitingNote } from "../questions/waiting-note.tsx";
import { useEntryCounts } from "../sources/entry-counts.ts";
import { useSources } from "./dashboard-queries.ts";
import { EmptyVault } from "./empty-vault.tsx";
import { findPlaces } from "./find-places.ts";
import { useBegun } from "./go-on.ts";
import { GoOnTile } from "./go-on-tile.tsx";
import { TileGrid } from "./tile-grid.tsx";
import { tilePlaces } from "./tiles.ts";
import { UnreadableVault } from "./unreadable-vault.tsx";
import { useEntryName } from "./use-entry-name.ts";
import { useSize } from "./use-size.ts";

/**
 * Loaded when somebody first arranges tiles. It has to stay outside the component, because a new
 * lazy component at each render would mount the grid afresh.
 */
const ArrangingGrid = lazy(() => import("./arranging-grid.tsx"));

/** Narrower tiles would show too little beside each other. */
const NARROWEST_GRID_PX = scaled(720);

/** The vault at a glance, and the ways into it. */
export default function DashboardScreen() {
  const vault = useVault();
  const sources = useSources();
  const [container, { width }] = useSize<HTMLDivElement>();
  // Stays true when the window becomes too narrow. The plain grid shows meanwhile, and arranging
  // goes on once there is room again.
  const [isArranging, setIsArranging] = useState(false);
  const begun = useBegun();
  const hasBegun = begun.data !== undefined && begun.data.length > 0;
  // While arranging, "Go on" has its place even if nothing was begun, so that it can be arranged
  // too. A stored null, which "Put tiles back" sets, gives the standard places.
  const places = findPlaces(useStore(tilePlaces), isArranging || hasBegun);
  const isNarrow = width < NARROWEST_GRID_PX;
  // False while the sources load and after they failed, since undefined is not 0. Only an answer
  // without items counts as empty.
  const isEmpty = sources.data?.items.length === 0;
  const hasSources = sources.data !== undefined && !isEmpty;
  // Waits for what was begun as well, or the grid would first be packed without "Go on" and then
  // move down. An empty vault has no grid and needn't wait.
  const isOnTheWay = sources.isPending || (hasSources && begun.isPending);
  const isFilled = hasSources && !isOnTheWay;
  // A width of 0 is narrow, too, so nothing can be arranged before the container was measured.
  const canArrange = !isNarrow && isFilled;
  useCommands(
    canArrange
      ? [
          {
            id: "arrange-home",
            title: isArranging ? "Stop arranging the tiles" : "Arrange the tiles",
            group: "Home",
            icon: LayoutDashboard,
            run: () => setIsArranging(!isArranging),
          },
        ]
      : [],
  );
  // Used twice: as the usual view, and as the fallback that keeps the tiles in sight while
  // ArrangingGrid loads.
  const grid = <TileGrid places={places} isNarrow={isNarrow} />;
  return (
    <Screen
      title={vault.name}
      width="window"
      beginsAtTop
      description={!isEmpty && <Summary />}
      actions={
        canArrange && (
          <>
            {isArranging && (
              <Button kind="quiet" icon={RotateCcw} onClick={() => tilePlaces.set(null)}>
                Put tiles back
              </Button>
            )}
            {/* One button, so that the focus stays on it. */}
            <Button
              kind={isArranging ? "primary" : "quiet"}
              icon={isArranging ? undefined : LayoutDashboard}
              onClick={() => setIsArranging(!isArranging)}
              className={isArranging ? undefined : "-mr-3"}
            >
              {isArranging ? "Done" : "Arrange"}
            </Button>
          </>
        )
      }
    >
      <div ref={container}>
        <WaitingNote />
        {isOnTheWay && <TilesOnTheirWay />}
        {sources.isLoadingError && (
          <UnreadableVault error={sources.error} onRetry={() => void sources.refetch()} />
        )}
        {isEmpty && hasBegun && (
          <div className="@container mb-4 h-49">
            <GoOnTile />
          </div>
        )}
        {isEmpty && <EmptyVault />}
        {isFilled &&
          width > 0 &&
          (isArranging && canArrange ? (
            <Suspense fallback={grid}>
              <ArrangingGrid places={places} width={width} onChange={tilePlaces.set} />
            </Suspense>
          ) : (
            grid
          ))}
      </div>
    </Screen>
  );
}

/** "113 conversations from 2 sources". */
function Summary() {
  // Not the hook of the same name in entry-queries.ts, which counts by time. These counts are a
  // Map whose values each have a total in `all`: 100 and 13 make 113 entries.
  const counts = useEntryCounts();
  const sources = useSources().data;
  const [one, many] = useEntryName();
  // The no-break space holds the line's height until both answers are there.
  if (!counts || !sources) return "\u00a0";
  const entryCount = [...counts.values()].reduce((sum, { all }) => sum + all, 0);
  return `${countOf(entryCount, one, many)} from ${countOf(sources.items.length, "source")}`;
}

const TilesOnTheirWay = () => (
  <div role="status" aria-label="Loading" className="flex flex-col gap-4">
    <Skeleton className="h-41 rounded-xl" />
    <Skeleton className="h-86 rounded-xl" />
  </div>
);
