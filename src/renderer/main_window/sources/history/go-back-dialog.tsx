/*
 * Asks whether a source shall be taken back, after comparing the past state with the present one.
 * The comparison runs in the main process as soon as the dialog opens, and its answer drives the
 * rest: whether the button can be pressed, whether consent is needed, which groups of entries are
 * listed and whether a schedule can be paused. On confirmation the choices go to goBack, which
 * runs on after the dialog has closed.
 */
import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { DatastoreIpcChannel } from "../../../../../shared/channels/datastore.ts";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import type { RewindPreview } from "../../../../main/services/datastore/review/review-records.ts";
import { ask } from "../../bridge/ask.ts";
import { countOf, formatCount } from "../../formats/numbers.ts";
import { formatMoment } from "../../formats/times.ts";
import { Button } from "../../primitives/button.tsx";
import { CheckboxField } from "../../primitives/checkbox.tsx";
import { Dialog } from "../../primitives/dialog.tsx";
import { Progress } from "../../primitives/progress.tsx";
import { Problem } from "../../problems/problem.tsx";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";
import { useTasksOf } from "../../settings/schedules/use-tasks-of.ts";
import type { DatasourceKind } from "../datasource-kinds.ts";
import { nameAllEntries } from "../describe-entries.ts";
import { useEntryCounts } from "../entry-counts.ts";
import { RemovalConsent } from "../removal-consent.tsx";
import { isPlaceNoted } from "../source-abilities.ts";
import type { PastState } from "../source-question.ts";
import { goBack } from "./going-back.ts";
import { Parts, withoutMarks } from "./text-difference.tsx";

interface GoBackDialogProps {
  readonly datastore: UiDatastore;
  readonly past: PastState;
  readonly onClose: () => void;
}

/** Shows what would come back and what would go before a source is taken back to an earlier state. */
export function GoBackDialog({ datastore, past, onClose }: GoBackDialogProps) {
  const { id: vaultId } = useVault();
  const { guid: datastoreGuid, name } = datastore;
  // Consent starts out as not given each time the dialog is mounted, so it can't carry over from
  // an earlier question.
  const [hasConsent, setConsent] = useState(false);
  // Empty while the tasks are still loading. Tasks that are switched off are left out, because an
  // undo later asks to continue whatever was paused here, and would so switch on a schedule that
  // wasn't running before.
  const running = useTasksOf(datastore)?.filter(({ enabled }) => enabled) ?? [];
  const [isPausing, setPausing] = useState(true);
  // With a gcTime of 0 the comparison is dropped once the dialog is gone, so opening it again
  // compares with the source as it is then.
  const preview = useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "going-back", datastoreGuid, past.sequence],
    gcTime: 0,
    // Taking the signal makes the query abort when the dialog closes before the answer is there.
    queryFn: ({ signal }) => {
      // An abort in this window doesn't reach the main process by itself, so it is told with a
      // request of its own. isPreview marks that the comparison is meant, in contrast to
      // stopGoingBack, which sends false for the real run.
      signal.addEventListener("abort", () => {
        void ask(DatastoreIpcChannel.CANCEL_REWIND, { vaultId, datastoreGuid, isPreview: true });
      });
      return ask(DatastoreIpcChannel.PREVIEW_REWIND, {
        vaultId,
        datastoreGuid,
        targetSequence: past.sequence,
      });
    },
  });
  const { data } = preview;
  // False until the comparison is there. The button stays disabled in the meantime, because it
  // also waits for hasChanges.
  const needsConsent = data?.needsConsent ?? false;
  // The next update may undo it.
  const schedules = data?.hasChanges ? running : [];
  // Zero together with hasChanges means that no entry differs, but something around the entries
  // does; the dialog then says so in a sentence of its own. With 3 returning, 2 changing and 0
  // leaving it is 5, and that sentence is left out.
  const entryCount = data ? data.returning.count + data.changing.count + data.leaving.count : 0;
  // The singular and the plural of what the source holds, in this order: countOf takes both, and
  // the sentence on folders takes the plural at index 1.
  const entry = nameAllEntries([datastore], useEntryCounts());
  return (
    <Dialog
      title={
        past.ctime === null ? `Take “${name}” back?` : `Take “${name}” back to ${formatMoment(past.ctime)}?`
      }
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button
            kind={needsConsent ? "danger" : "primary"}
            disabled={!data?.hasChanges || (needsConsent && !hasConsent)}
            onClick={() => {
              // Not awaited, since goBack handles its own errors and tells the end in a
              // notification. The ids of the schedules are passed only while the box is ticked;
              // the list is also empty when none is running.
              void goBack(vaultId, datastore, past, {
                acknowledgeMassDeletion: needsConsent && hasConsent,
                tasksToPause: isPausing ? schedules.map(({ id }) => id) : [],
                isPresentKept: data?.isPresentKept ?? true,
              });
              // Closes at once. From here on the progress is shown by whatever reads
              // goingBackStore.
              onClose();
            }}
          >
            Go back
          </Button>
        </>
      }
    >
      {preview.isPending && <Comparing />}
      {preview.isError && !data && (
        <Problem what="It can’t go back to this state." error={preview.error} onRetry={preview.refetch} />
      )}
      {data && !data.hasChanges && <p>All is the same as now. There is nothing to take back.</p>}
      {data?.hasChanges && (
        <div className="flex flex-col gap-4">
          {entryCount === 0 && (
            <p>Only what is around the {entry[1]} changes, such as the name of a folder.</p>
          )}
          <div className="flex flex-col gap-2">
            <Preview of={data.returning} entry={entry} deed={["comes back", "come back"]} />
            <Preview of={data.changing} entry={entry} deed={["changes back", "change back"]} isMarked />
            <Preview of={data.leaving} entry={entry} deed={["leaves the source", "leave the source"]} />
          </div>
          <p className="text-text-secondary">
            {data.isPresentKept
              ? "Nothing is lost: today’s state stays in the history, and you can return to it."
              : "Today’s state is that of an interrupted update. The history doesn’t keep it, so you can’t return to it."}{" "}
            The next update brings in again what its source still holds
            {isPlaceNoted(datastore) && ", and takes out what was deleted there"}.
          </p>
          {schedules.length > 0 && (
            <CheckboxField label="Pause its schedule" checked={isPausing} onChange={setPausing} />
          )}
          {needsConsent && (
            <RemovalConsent
              entries={{ removed: data.leaving.count, total: data.entryCount }}
              checked={hasConsent}
              onChange={setConsent}
            />
          )}
        </div>
      )}
    </Dialog>
  );
}

const Comparing = () => (
  <div role="status">
    <p className="mb-2.5 text-text-secondary">
      Comparing it with what is there now. A large source takes a while.
    </p>
    <Progress label="Comparing" />
  </div>
);

interface PreviewProps {
  /**
   * All three groups of the preview have this shape; the type is just taken from the first of
   * them.
   */
  readonly of: RewindPreview["returning"];
  readonly entry: DatasourceKind["entry"];
  /** Of one, and of several. */
  readonly deed: readonly [string, string];
  /** Whether it shows what differs within the texts. */
  readonly isMarked?: boolean;
}

/** "12 notes come back", and some of them. */
function Preview({ of: { count, examples }, entry, deed, isMarked }: PreviewProps) {
  // An empty group leaves no row, so when all three are empty only the sentences around them
  // remain.
  if (count === 0) return null;
  // For a count of 12 with 5 examples, the summary takes the second form of the deed, as in "12
  // notes come back", and the last line says "and 7 more". A count of 1 takes the first form. The
  // marks of old and new are taken out unless isMarked is set, as it is for the entries that
  // change back.
  return (
    <details className="rounded-lg border border-border-subtle px-3.5 py-2">
      <summary className="cursor-default rounded font-medium">
        {countOf(count, ...entry)} {deed[count === 1 ? 0 : 1]}
      </summary>
      <ul className="mt-2 flex max-h-72 flex-col gap-2 overflow-y-auto">
        {examples.map((parts, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the examples never change
          <li key={index} className="border-l-2 border-border-default pl-2.5">
            <Parts parts={isMarked ? parts : withoutMarks(parts)} className="line-clamp-6" />
          </li>
        ))}
      </ul>
      {count > examples.length && (
        <p className="mt-2 text-text-tertiary">and {formatCount(count - examples.length)} more</p>
      )}
    </details>
  );
}
