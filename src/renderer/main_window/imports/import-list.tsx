import { Download } from "lucide-react";
import { useRef } from "react";
import { useStore } from "../bridge/store.ts";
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
import { EndedImport } from "./ended-import.tsx";
import { FoundSources } from "./found-sources/found-sources.tsx";
import { ImportButton } from "./import-button.tsx";
import { runStore } from "./import-runs.ts";
import { Inbox } from "./inbox/inbox.tsx";
import { isOpen, listActive, listEnded } from "./list-runs.ts";

/** What runs and waits now, and how earlier imports of the vault ended. */
export function ImportList() {
  const { id: vaultId } = useVault();
  const runs = useStore(runStore);
  const earlier = useEarlierImports();
  const active = listActive(runs);
  const ended = listEnded(runs, earlier.data?.pages.flatMap((page) => page.runs) ?? [], vaultId);
  const isEmpty = active.length + ended.length === 0;
  const isUnused = isEmpty && earlier.isSuccess;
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
            <ActiveImports active={active} />
            {ended.length === 0 && (
              <p className="mt-3 text-text-tertiary">The import goes on while you do something else.</p>
            )}
          </section>
        )}
        <Inbox />
        <FoundSources />
        {ended.length > 0 && (
          <section aria-labelledby="ended-imports">
            <h2 id="ended-imports" className="mb-1 font-semibold">
              Earlier
            </h2>
            <ul className="-mx-3">
              {ended.map((run) => (
                <EndedImport key={run.importId} run={run} isOpen={isOpen(run, [...active, ...ended])} />
              ))}
            </ul>
            {earlier.hasNextPage && (
              <Button
                kind="quiet"
                busy={earlier.isFetchingNextPage}
                onClick={() => earlier.fetchNextPage()}
                className="mt-3"
              >
                Show earlier imports
              </Button>
            )}
          </section>
        )}
      </div>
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
          Bring in an export of a service that holds your records. What runs, and what each import brought, is
          listed here.
        </EmptyState>
      )}
    </Screen>
  );
}
