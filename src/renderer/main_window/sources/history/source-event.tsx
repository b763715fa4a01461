/*
 * Shows one event of a source's history: what kind it was, when it happened, and which files and
 * texts it changed. The event is looked up first, and while it is missing the screen shows
 * loading, an error or that it isn't in the history. The event's sequence then decides how much
 * can be shown, as the file and text changes are asked for by it.
 */
import { History, SearchX } from "lucide-react";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { formatMoment } from "../../formats/times.ts";
import { Button } from "../../primitives/button.tsx";
import { EmptyState } from "../../primitives/empty-state.tsx";
import { Screen } from "../../primitives/screen.tsx";
import { SkeletonLines } from "../../primitives/skeleton.tsx";
import { Problem } from "../../problems/problem.tsx";
import { placeOfAbout } from "../../reading/place-of-block.ts";
import { useListInstead } from "../../routing/places.ts";
import { goTo } from "../../routing/route.ts";
import { goToAbout } from "../source-place.ts";
import { askToGoBack } from "../source-question.ts";
import { StateNotice } from "../state-notice.tsx";
import { useSourceState } from "../use-source-state.ts";
import { ChangeList } from "./change-list.tsx";
import { EVENT_KINDS } from "./describe-event.ts";
import { ChangedFiles } from "./file-changes.tsx";
import { StandingMark } from "./standing-mark.tsx";
import { canReturnTo } from "./standings.ts";
import { useTimelineEvent } from "./timeline.ts";

/** The events whose quality was measured. */
const IMPORTS: readonly string[] = ["import", "update", "reparse"];

/** What one import, update or other event did to a source. */
export function SourceEvent({ datastore, eventId }: { datastore: UiDatastore; eventId: number }) {
  const { data: event, isPending, isError, error, refetch } = useTimelineEvent(datastore, eventId);
  // True once the lookup has ended without an error and without an event. Loading and failing are
  // left out, as the event may still turn up then.
  useListInstead(!event && !isPending && !isError);
  const state = useSourceState(datastore);
  // Made before the checks below, so that the link to the source stands on each of the screens,
  // also when the event is missing.
  const source = (
    <a href={placeOfAbout(datastore._id)} className="rounded text-text-link hover:underline">
      {datastore.name}
    </a>
  );
  if (!event) {
    // Kept apart from the case below: as long as the answer is open or has failed, it can't be
    // said that the event isn't in the history.
    if (isPending || isError) {
      return (
        <Screen title="History" description={source}>
          {isPending && <SkeletonLines />}
          {isError && <Problem what="The history could not be read." error={error} onRetry={refetch} />}
        </Screen>
      );
    }
    return (
      <Screen title="History" description={source} width="full">
        <EmptyState
          icon={SearchX}
          title="This is not in the history"
          actions={<Button onClick={() => goToAbout(datastore)}>Show the source</Button>}
        />
      </Screen>
    );
  }
  // A sequence of null means that no changes are kept, so the lists give way to a sentence and
  // going back isn't offered. The guid serves another purpose: the import report is opened by it.
  const { sequence, standing, type, guid, ctime } = event;
  const { name, describe } = EVENT_KINDS[type];
  // Going back needs a sequence, an event that can be returned to, and a source for which
  // useSourceState reports nothing. The question gets no paused tasks from here, so no schedule is
  // continued by it. The key on ChangeList mounts it anew for another event, so that none of its
  // state is carried over.
  return (
    <Screen
      title={`${name} of ${formatMoment(ctime)}`}
      description={source}
      actions={
        <>
          {IMPORTS.includes(type) && (
            <Button onClick={() => goTo(`/imports/${encodeURIComponent(guid)}`)}>Import report</Button>
          )}
          {sequence !== null && canReturnTo(event) && !state && (
            <Button icon={History} onClick={() => askToGoBack(datastore, { sequence, ctime })}>
              Go back to here
            </Button>
          )}
        </>
      }
    >
      <StateNotice datastore={datastore} />
      <p className="mb-8 flex flex-wrap items-center gap-2.5 text-text-secondary">
        {describe(event, datastore.datasourceName)}
        <StandingMark standing={standing} />
      </p>
      {sequence === null ? (
        <p className="text-text-secondary">Nothing more is kept of it.</p>
      ) : (
        <div className="flex flex-col gap-10">
          <ChangedFiles datastore={datastore} eventSequence={sequence} />
          <ChangeList key={sequence} datastore={datastore} eventSequence={sequence} />
        </div>
      )}
    </Screen>
  );
}
