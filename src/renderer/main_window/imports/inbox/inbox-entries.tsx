/*
 * Lists the inbox files that failed or are unsupported, each with an explanation and the buttons
 * that may help. The entries are filtered by status, then joined where many are refused for the
 * same reason, and then cut to the first few until someone asks for all. The buttons start
 * mutations and change nothing in the list themselves: what it shows follows from the entries
 * passed in.
 */
import { useMutation } from "@tanstack/react-query";
import { useRef, useState } from "react";
import { labelOfStep } from "../../../../../shared/imports/refusal.ts";
import type { InboxEntry, InboxStatus } from "../../../../../shared/inbox/inbox-status.ts";
import { countOf } from "../../formats/numbers.ts";
import { Button } from "../../primitives/button.tsx";
import { useFocusKept } from "../../primitives/use-focus-kept.ts";
import { openExports, takeStep } from "../open-dropped.ts";
import { nameOfPath } from "../recognise-export.ts";
import { TextWithActions } from "../text-with-actions.tsx";
import { explainEntry, findRefusal, joinAlike, listTogether, needsPerson } from "./explain-entry.ts";
import { useDismissal, useRetry, useRetryOfAll } from "./use-inbox.ts";

/**
 * Counts rows after joining, so a thousand photos refused for one reason take up a single one.
 */
const SHOWN_AT_FIRST = 5;

/** What came into the inbox and could not be imported. All else is among the latest imports. */
export function InboxEntries({ entries, counts }: Pick<InboxStatus, "entries" | "counts">) {
  const [isWhole, setWhole] = useState(false);
  const list = useRef<HTMLDivElement>(null);
  const retry = useRetryOfAll();
  const told = entries.filter(({ status }) => status === "failed" || status === "unsupported");
  const rows = joinAlike(told);
  const shown = isWhole ? rows : rows.slice(0, SHOWN_AT_FIRST);
  // Unsupported files don't count here, as trying again is offered for failed ones only. A single
  // failed file has its own button, so the common one appears from two on.
  const failed = entries.filter(({ status }) => status === "failed");
  // A row that leaves takes its focused button with it. `tabIndex={-1}` on the list lets it
  // receive focus from code without becoming a stop for the Tab key.
  useFocusKept(list, told.length);
  return (
    <div ref={list} tabIndex={-1} className="mt-3 outline-none">
      <p className="text-text-secondary">{describeCounts(counts)}</p>
      <ul className="-mx-3">
        {shown.map(({ entry, hasAlike }) => (
          <InboxRow key={entry.rowId} entry={entry} hasAlike={hasAlike} entries={told} />
        ))}
      </ul>
      <div className="mt-1 flex flex-wrap gap-2">
        {rows.length > SHOWN_AT_FIRST && (
          <Button kind="quiet" size="small" onClick={() => setWhole(!isWhole)}>
            {isWhole ? "Show fewer" : `Show all ${rows.length}`}
          </Button>
        )}
        {failed.length > 1 && (
          <Button size="small" busy={retry.isPending} onClick={() => retry.mutate()}>
            Try all again
          </Button>
        )}
      </div>
    </div>
  );
}

function describeCounts({ pending, imported }: InboxStatus["counts"]): string {
  // Waiting files go first: with 3 pending and 10 imported, only the 3 are told of.
  if (pending > 0) return `${countOf(pending, "file")} to go.`;
  return imported > 0 ? `${countOf(imported, "file")} imported so far.` : "Nothing was imported so far.";
}

interface InboxRowProps {
  readonly entry: InboxEntry;
  readonly hasAlike: boolean;
  /**
   * All told entries, not just the rows on show, because parts of the same export may be hidden
   * behind "Show all".
   */
  readonly entries: readonly InboxEntry[];
}

function InboxRow({ entry, hasAlike, entries }: InboxRowProps) {
  const { path, status, rowId } = entry;
  const name = hasAlike ? `${nameOfPath(path)} and others` : nameOfPath(path);
  // Undefined whenever a person has to decide, since `findRefusal` rules that out. The import
  // button and the button for the next step therefore don't appear together.
  const nextStep = findRefusal(entry)?.nextStep;
  const stepLabel = nextStep && labelOfStep(nextStep);
  return (
    <li className="flex px-3 py-2">
      <TextWithActions
        actions={
          <div className="flex shrink-0 gap-1">
            {needsPerson(entry) && <ImportButton paths={listTogether(entry, entries)} name={name} />}
            {stepLabel && (
              <Button size="small" onClick={() => takeStep(nextStep)}>
                {stepLabel}
              </Button>
            )}
            {status === "failed" ? (
              <RetryButton rowId={rowId} name={name} />
            ) : (
              <DismissButton rowId={rowId} name={name} withAlike={hasAlike} />
            )}
          </div>
        }
      >
        <p className="truncate font-medium" title={path}>
          {name}
        </p>
        <p className="break-words text-text-secondary">{explainEntry(entry)}</p>
      </TextWithActions>
    </li>
  );
}

function ImportButton({ paths, name }: { readonly paths: readonly string[]; readonly name: string }) {
  // The paths are known already, so the async function merely hands them over in the form that
  // `openExports` takes. The mutation supplies the pending state that keeps the button busy.
  const opening = useMutation({ mutationFn: () => openExports(`“${name}”`, async () => paths) });
  return (
    <Button
      size="small"
      aria-label={`Import “${name}”`}
      busy={opening.isPending}
      onClick={() => opening.mutate()}
    >
      Import
    </Button>
  );
}

interface FileButtonProps {
  readonly rowId: number;
  readonly name: string;
}

function RetryButton({ rowId, name }: FileButtonProps) {
  // Each row has a mutation of its own, so only the button that was pressed turns busy.
  const retry = useRetry();
  return (
    <Button
      size="small"
      aria-label={`Try “${name}” again`}
      busy={retry.isPending}
      onClick={() => retry.mutate({ rowId })}
    >
      Try again
    </Button>
  );
}

/** The file itself stays where it is. */
function DismissButton({ rowId, name, withAlike }: FileButtonProps & { readonly withAlike: boolean }) {
  // A joined row knows the `rowId` of its first file only. `withAlike` tells the action that the
  // row stands for the others as well.
  const dismissal = useDismissal();
  return (
    <Button
      kind="quiet"
      size="small"
      aria-label={`Take “${name}” off the list`}
      busy={dismissal.isPending}
      onClick={() => dismissal.mutate({ rowId, withAlike })}
    >
      Hide
    </Button>
  );
}
