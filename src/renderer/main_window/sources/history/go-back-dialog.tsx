import { useQuery } from "@tanstack/react-query";
import { type ReactNode, useState } from "react";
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
import { RemovalConsent } from "../removal-consent.tsx";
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
  const [hasConsent, setConsent] = useState(false);
  const running = useTasksOf(datastore)?.filter(({ enabled }) => enabled) ?? [];
  const [isPausing, setPausing] = useState(true);
  const preview = useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "going-back", datastoreGuid, past.sequence],
    gcTime: 0,
    queryFn: ({ signal }) => {
      signal.addEventListener("abort", () => {
        void ask(DatastoreIpcChannel.CANCEL_REWIND, { vaultId, datastoreGuid, isPreview: true });
      });
      const target = { vaultId, datastoreGuid, targetSequence: past.sequence };
      return ask<RewindPreview>(DatastoreIpcChannel.PREVIEW_REWIND, target);
    },
  });
  const { data } = preview;
  const needsConsent = data?.needsConsent ?? false;
  // The next update may take out again what comes back.
  const schedules = data?.returning.count ? running : [];
  const changeCount = data ? data.returning.count + data.changing.count + data.leaving.count : 0;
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
            disabled={changeCount === 0 || (needsConsent && !hasConsent)}
            onClick={() => {
              void goBack(vaultId, datastore, past, {
                acknowledgeMassDeletion: needsConsent && hasConsent,
                tasksToPause: isPausing ? schedules.map(({ id }) => id) : [],
                isPresentKept: data?.isPresentKept ?? true,
              });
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
      {data && changeCount === 0 && <p>All is the same as now. There is nothing to take back.</p>}
      {data && changeCount > 0 && (
        <div className="flex flex-col gap-4">
          <div className="flex flex-col gap-2">
            <Preview of={data.returning} title={countOf(data.returning.count, "comes", "come")}>
              back
            </Preview>
            <Preview isMarked of={data.changing} title={countOf(data.changing.count, "changes", "change")}>
              back
            </Preview>
            <Preview of={data.leaving} title={countOf(data.leaving.count, "leaves", "leave")}>
              the source
            </Preview>
          </div>
          <p className="text-text-secondary">
            {data.isPresentKept
              ? "Nothing is lost: today’s state stays in the history, and you can return to it."
              : "Today’s state is that of an interrupted update. The history doesn’t keep it, so you can’t return to it."}{" "}
            The next update brings in again what its source still holds, and takes out what it no longer has.
          </p>
          {schedules.length > 0 && (
            <CheckboxField label="Pause its schedule" checked={isPausing} onChange={setPausing} />
          )}
          {needsConsent && (
            <RemovalConsent
              count={data.leaving.count}
              total={data.blockCount}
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
  readonly of: RewindPreview["returning"];
  readonly title: string;
  /** Whether it shows what differs within the texts. */
  readonly isMarked?: boolean;
  readonly children: ReactNode;
}

/** "12 come back", and some of them. */
function Preview({ of: { count, examples }, title, isMarked, children }: PreviewProps) {
  if (count === 0) return null;
  return (
    <details className="rounded-lg border border-border-subtle px-3.5 py-2">
      <summary className="cursor-default rounded font-medium">
        {title} {children}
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
