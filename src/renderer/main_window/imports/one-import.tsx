/*
 * Shows one import in the state it has reached: progress while it is active, the mishap if it came
 * to nothing, or the details once it is completed. The run is looked up by its ID, and its source
 * by the GUID that the run leads to. All runs of the window and the state of the inbox are needed
 * as well, to tell whether a mishap still calls for action.
 */
import { SearchX } from "lucide-react";
import { Suspense } from "react";
import { useStore } from "../bridge/store.ts";
import { formatMoment } from "../formats/times.ts";
import { Button } from "../primitives/button.tsx";
import { EmptyState } from "../primitives/empty-state.tsx";
import { lazySoon } from "../primitives/lazy-part.ts";
import { Screen } from "../primitives/screen.tsx";
import { SkeletonLines } from "../primitives/skeleton.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { placeOfDatastore } from "../reading/place-of-block.ts";
import { useListInstead } from "../routing/places.ts";
import { goTo } from "../routing/route.ts";
import { ScheduleOffer } from "../sources/source-schedule.tsx";
import { ActiveImport } from "./active-import.tsx";
import { describeOutcome, nameDeed } from "./describe-end.ts";
import { datastoreGuidOf, isActive, isLeftToInbox } from "./import-run.ts";
import { runStore } from "./import-runs.ts";
import { useInbox } from "./inbox/use-inbox.ts";
import { findOpen } from "./list-runs.ts";
import { Mishap } from "./mishap.tsx";
import { useImportRun } from "./use-import-run.ts";

const DEEDS = { import: "Import", update: "Update", repair: "Repair" } as const;

/**
 * Loaded apart from this screen, so it has to be rendered inside a Suspense.
 */
const ImportDetails = lazySoon(() => import("./import-details.tsx"));

/** What became of one import. */
export function OneImport({ importId }: { importId: string }) {
  const runs = useStore(runStore);
  const { run, isPending } = useImportRun(importId);
  useListInstead(!run && !isPending);
  const datastores = useDatastores();
  // Undefined until the answer comes, and then treated like an enabled inbox: a run left to it
  // gets no buttons for now, as the inbox may repeat it by itself.
  const { data: inbox } = useInbox();
  // Undefined both while the sources are loading and when this one is gone. Whatever tells the two
  // apart has to ask datastores.isPending too.
  const datastore = run && datastores.data?.find(({ guid }) => guid === datastoreGuidOf(run));
  const all = <Button onClick={() => goTo("/imports")}>All imports</Button>;
  if (!run && isPending) {
    return (
      <Screen title="Import" width="text">
        <SkeletonLines />
      </Screen>
    );
  }
  // Here the search has ended without a result, as a pending one has returned above.
  if (!run) {
    return (
      <Screen title="Import" width="full">
        <EmptyState icon={SearchX} title="This import is not known" actions={all}>
          It may belong to another vault.
        </EmptyState>
      </Screen>
    );
  }
  // At most one of the four parts below applies. A mishap is open only if findOpen finds no later
  // import that makes up for it and the inbox won't deal with it. A completed import shows its
  // details if its source exists, and is said to have lost it only after the sources have loaded,
  // so that no deletion is claimed too early.
  return (
    <Screen
      title={run.datastoreName || "Import"}
      description={`${DEEDS[nameDeed(run)]} of ${formatMoment(run.startedAt)}`}
      width="text"
      actions={
        <>
          {all}
          {run.state === "completed" && datastore && <ScheduleOffer datastore={datastore} />}
          {run.state === "completed" && datastore && (
            <Button
              kind="primary"
              onClick={() => {
                window.location.hash = placeOfDatastore(datastore._id);
              }}
            >
              Open
            </Button>
          )}
        </>
      }
    >
      {isActive(run) && (
        <ul>
          <ActiveImport run={run} />
        </ul>
      )}
      {!isActive(run) && run.state !== "completed" && (
        <Mishap run={run} isOpen={findOpen(runs)(run) && !(inbox?.enabled !== false && isLeftToInbox(run))} />
      )}
      {run.state === "completed" && !datastore && !datastores.isPending && (
        <p className="text-text-secondary">{describeOutcome(run)}. The source has been deleted since.</p>
      )}
      {run.state === "completed" && datastore && (
        <Suspense fallback={<SkeletonLines />}>
          <ImportDetails importId={importId} datastoreId={datastore._id} datastoreGuid={datastore.guid} />
        </Suspense>
      )}
    </Screen>
  );
}
