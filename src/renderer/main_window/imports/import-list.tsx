/*
 * Builds the imports screen from two sources: the run store, which knows what this window has
 * heard of, and the earlier imports, which are read page by page. Both are merged into the ended
 * runs, and those that the inbox deals with are then taken out of the list. A short selection is
 * shown first, and the button below it reveals the rest before it reads further pages. The empty
 * state, the placeholder and the error depend on how that reading went.
 */
import { useMutation } from "@tanstack/react-query";
import { Download } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useStore } from "../bridge/store.ts";
import { formatCount } from "../formats/numbers.ts";
import { Button } from "../primitives/button.tsx";
import { EmptyState } from "../primitives/empty-state.tsx";
import { Screen } from "../primitives/screen.tsx";
import { SkeletonLines } from "../primitives/skeleton.tsx";
import { useFocusKept } from "../primitives/use-focus-kept.ts";
import { Problem } from "../problems/problem.tsx";
import { useVault } from "../queries/vault-context.ts";
import { ActiveImports } from "./active-imports.tsx";
import { describeEnd } from "./describe-end.ts";
import { useEarlierImports } from "./earlier-imports.ts";
import { EndedImports } from "./ended-imports.tsx";
import { FoundSources } from "./found-sources/found-sources.tsx";
import { ImportButton } from "./import-button.tsx";
import { runStore } from "./import-runs.ts";
import { Inbox } from "./inbox/inbox.tsx";
import { useMattersOfInbox } from "./inbox/use-inbox.ts";
import { findOpen, listActive, listEnded } from "./list-runs.ts";
import { repeatImports } from "./start-import.ts";

/**
 * Also the number of listed runs below which further pages are read without a click.
 */
const SHOWN_AT_FIRST = 5;
/** For so long, those that were cut off are shown beside the latest: nobody else knows what is missing. */
const SHOWN_CUT_OFF_MS = 24 * 3_600_000;
/**
 * Limits only what is shown at first, not what is tried again.
 */
const SHOWN_CUT_OFF = 50;

/** What runs and waits now and how the latest imports ended, then all the ways for more to come in. */
export function ImportList() {
  const { id: vaultId } = useVault();
  const runs = useStore(runStore);
  const earlier = useEarlierImports();
  const active = listActive(runs);
  const ended = listEnded(runs, earlier.data?.pages.flatMap((page) => page.runs) ?? [], vaultId);
  const isMatterOfInbox = useMattersOfInbox();
  // The unfiltered runs are still needed below: for the status that is read aloud, for findOpen
  // and to tell whether there are any imports at all.
  const listed = ended.filter((run) => !isMatterOfInbox(run));
  const isOpen = findOpen([...active, ...ended]);
  const since = Date.now() - SHOWN_CUT_OFF_MS;
  // A run without a known end counts as ended at 0, and so as too old.
  const cutOff = listed.filter(
    (run) => run.state === "interrupted" && (run.endedAt ?? 0) > since && isOpen(run),
  );
  const shownCutOff = new Set(cutOff.slice(0, SHOWN_CUT_OFF));
  // Keeps the order of the list. With cut off runs at index 2 and 9, it holds 0 to 4 and then 9,
  // six in all.
  const atFirst = listed.filter((run, index) => index < SHOWN_AT_FIRST || shownCutOff.has(run));
  // Takes all that were cut off, as the button's number says: of 80, at most 50 are added to the
  // first selection, but 80 are repeated.
  const repetition = useMutation({ mutationFn: () => repeatImports(cutOff) });
  // The first click on the button below the list sets this and shows all that is loaded. Later
  // clicks fetch the next page.
  const [isWhole, setWhole] = useState(false);
  const hasMore = earlier.hasNextPage || (!isWhole && listed.length > atFirst.length);
  const { hasNextPage, isFetching, isError, fetchNextPage } = earlier;
  // Reads on until five runs can be listed or no page is left. It stops at an error, or a failing
  // read would be started again and again; the retry button is the way on from there.
  useEffect(() => {
    // Whole pages can be matters of the inbox.
    if (listed.length < SHOWN_AT_FIRST && hasNextPage && !isFetching && !isError) void fetchNextPage();
  }, [listed.length, hasNextPage, isFetching, isError, fetchNextPage]);
  // Counts the matters of the inbox too, so a vault that has only those isn't called unused.
  const isEmpty = active.length + ended.length === 0;
  // Waits for the first successful read, since an empty list may just not have been loaded yet.
  const isUnused = isEmpty && earlier.isSuccess;
  // Its element has a tabIndex of -1: a script can focus it, while the Tab key passes over it.
  const list = useRef<HTMLDivElement>(null);
  useFocusKept(list, active.length);
  return (
    <Screen title="Imports" width="text" actions={!isEmpty && <ImportButton />}>
      <p role="status" className="sr-only">
        {ended[0] && `${ended[0].datastoreName}: ${describeEnd(ended[0])}`}
      </p>
      <div ref={list} tabIndex={-1} className="outline-none">
        {active.length > 0 && (
          <section aria-label="Now" className="mb-9">
            <ul className="flex flex-col gap-5 rounded-xl bg-surface-1 p-4 dark:bg-surface-2">
              <ActiveImports active={active} />
            </ul>
            {ended.length === 0 && (
              <p className="mt-3 text-text-tertiary">The import goes on while you do something else.</p>
            )}
          </section>
        )}
        {listed.length > 0 && (
          <section aria-labelledby="latest-imports" className="mb-9">
            <h2 id="latest-imports" className="mb-1 font-semibold">
              Latest imports
            </h2>
            {(cutOff.length > 1 || repetition.isPending) && (
              <Button
                size="small"
                busy={repetition.isPending}
                onClick={() => repetition.mutate()}
                className="mt-1 mb-2"
              >
                Try all {formatCount(cutOff.length)} again
              </Button>
            )}
            <EndedImports runs={isWhole ? listed : atFirst} isOpen={isOpen} />
            {hasMore && (
              <Button
                kind="quiet"
                size="small"
                busy={earlier.isFetchingNextPage}
                onClick={() => (isWhole ? earlier.fetchNextPage() : setWhole(true))}
                className="mt-1 -ml-2.5"
              >
                Show earlier imports
              </Button>
            )}
          </section>
        )}
        {earlier.isPending && isEmpty && <SkeletonLines />}
        {earlier.isError && (
          <Problem
            what="The earlier imports could not be read."
            error={earlier.error}
            onRetry={() => earlier.refetch()}
          />
        )}
        {isUnused && (
          <EmptyState icon={Download} title="Nothing has been imported yet" actions={<ImportButton />}>
            Bring in the export of a service, or what is on this computer.
          </EmptyState>
        )}
        <Inbox />
        <FoundSources />
      </div>
    </Screen>
  );
}
