/*
 * Lists the facts of a source as names and values: its kind and size, its dates, what its import
 * left out, its last update and its origin. SourceFacts renders the plain ones itself. LeftOut,
 * LastSync and Origin work theirs out separately, and the first two render nothing if there is
 * nothing to tell. What was left out depends on the history as well, since going back to an
 * earlier state makes the newest import the wrong one to quote.
 */
import { useMutation } from "@tanstack/react-query";
import type { ReactNode } from "react";
import { ShellIpcChannel } from "../../../../shared/channels/shell.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { describeLeftOut } from "../../../../shared/imports/describe-left-out.ts";
import { readLeftOut } from "../../../../shared/imports/left-out.ts";
import { LocalAiLastSyncKeys } from "../../../../shared/imports/local-ai.ts";
import { ask } from "../bridge/ask.ts";
import { useLatestReport } from "../evaluation/use-evaluation-report.ts";
import { formatAgo, formatDay, formatMoment } from "../formats/times.ts";
import { useLatestLeftOut } from "../imports/earlier-imports.ts";
import { notify } from "../notifications/notify.ts";
import { explainMissing } from "../problems/explain-missing.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { hrefTo } from "../routing/route.ts";
import { kindOf } from "./datasource-kinds.ts";
import { describeEntries } from "./describe-entries.ts";
import { useEntryCounts } from "./entry-counts.ts";
import { useLastChange } from "./history/source-history.tsx";
import { useTimeline } from "./history/timeline.ts";

/** What it is, where it came from, and when. */
export function SourceFacts({ datastore }: { datastore: UiDatastore }) {
  const { _id, datasourceName, createdTime, sourceUri } = datastore;
  // Undefined as long as the counts have not come or do not list this source. The row then stays
  // with an empty value, while a count of 0 is still described.
  const entryCount = useEntryCounts()?.get(_id);
  const lastChange = useLastChange(datastore);
  return (
    <dl className="grid grid-cols-[auto_minmax(0,1fr)] gap-x-5 gap-y-2 tight:grid-cols-1">
      <Fact name="Kind">{kindOf(datasourceName).name}</Fact>
      <Fact name="Holds">{entryCount !== undefined && describeEntries(datastore, entryCount)}</Fact>
      <Fact name="Imported">
        <span title={formatMoment(createdTime)}>{formatDay(createdTime)}</span>
      </Fact>
      <Fact name="Changed">
        <span title={formatMoment(lastChange)}>{formatAgo(lastChange)}</span>
      </Fact>
      <LeftOut datastore={datastore} />
      <LastSync notes={datastore.metadata} />
      {sourceUri && (
        <Fact name="From">
          <Origin uri={sourceUri} />
        </Fact>
      )}
    </dl>
  );
}

const Fact = ({ name, children }: { name: string; children: ReactNode }) => (
  <>
    <dt className="text-text-tertiary">{name}</dt>
    <dd className="min-w-0">{children}</dd>
  </>
);

/** What the latest import could not bring, with the way to why. */
function LeftOut({ datastore }: { datastore: UiDatastore }) {
  const { guid } = datastore;
  // Asked first, because it decides which of the two records below may be believed.
  const hasGoneBack = useHasGoneBack(datastore);
  const { data: newest } = useLatestLeftOut(guid);
  // After going back, the newest record tells of an import that the source no longer comes from.
  // Dropping it lets the report take over in both places below.
  const latest = hasGoneBack ? undefined : newest;
  // What older versions left out stands in the report alone, and so does what the import did that a source has gone back to.
  const { data: report } = useLatestReport(guid);
  // Follows the same preference as the text, so that the link leads to the import that the text is
  // about.
  const importId = latest?.importId ?? report?.importId ?? "";
  // Splits the sentence at its colon: the part before becomes the name of the fact, the part after
  // becomes the link.
  const told = describeLeftOut(latest?.leftOut ?? readLeftOut(report?.leftOutFiles, report?.leftOut))?.split(
    ": ",
  );
  if (!told) return null;
  return (
    <Fact name={told[0]!}>
      <a
        href={hrefTo(`/imports/${encodeURIComponent(importId)}`)}
        className="rounded text-warning-foreground underline underline-offset-2"
      >
        {told[1]}
      </a>
    </Fact>
  );
}

/** Whether the latest import is not what the source comes from. */
function useHasGoneBack(datastore: UiDatastore): boolean {
  // Until the first page of the timeline has come there are no events, and the answer is false.
  const [latestPage] = useTimeline(datastore).data?.pages ?? [];
  // Skips events of type reparse and judges by the first other one. With reparse, rewind, import
  // in this order the answer is true; with import, rewind it is false.
  return latestPage?.events.find(({ type }) => type !== "reparse")?.type === "rewind";
}

/** Of sources that are updated by themselves. */
function LastSync({ notes }: { notes: UiDatastore["metadata"] }) {
  const at = notes?.[LocalAiLastSyncKeys.lastSyncAt];
  // Sources without a noted time have no such row.
  if (typeof at !== "number") return null;
  const hasFailed = notes?.[LocalAiLastSyncKeys.lastSyncStatus] === "failed";
  // Only a noted 0 counts as unchanged. If the count is missing, nothing is claimed about changes.
  const hasChanged = notes?.[LocalAiLastSyncKeys.lastSyncChangedCount] !== 0;
  return (
    <Fact name="Last update">
      <span title={formatMoment(at)}>{formatAgo(at)}</span>
      {hasFailed && <span className="text-error-foreground">, failed</span>}
      {!hasFailed && !hasChanged && ", nothing had changed"}
    </Fact>
  );
}

/** The file or folder may have been moved since. */
function Origin({ uri }: { uri: string }) {
  // A mutation, though it changes nothing, for the sake of its error handling.
  const { mutate: reveal } = useMutation({
    mutationFn: () => ask(ShellIpcChannel.REVEAL, { target: { type: "physical", path: uri } }),
    onError: (error) => {
      const missing = explainMissing(error);
      // A file that has moved is worth a warning and no more, as the vault has its own copy of
      // what was imported.
      if (missing) notify("warning", `${missing} Nothing in the vault needs it.`);
      else notify("error", `The folder could not be shown. ${explainBriefly(error)}`);
    },
  });
  // Takes "/home/ada/export.zip" and "C:\Ada\saved.csv" for paths. Anything else, such as a web
  // address, is shown as plain text without a button.
  const isPath = /^(\/|[a-z]:\\)/i.test(uri);
  // The last part that is not empty, so "/home/ada/Papers/" gives "Papers" despite the slash at
  // its end. For "/" alone no part is left, and the whole text is used.
  const name = uri.split(/[\\/]/).findLast(Boolean) ?? uri;
  if (!isPath) return <span className="break-words">{uri}</span>;
  return (
    <button
      type="button"
      title={`Show ${uri} in its folder`}
      onClick={() => reveal()}
      className="max-w-full truncate rounded text-left text-text-link underline decoration-border-strong underline-offset-2 hover:decoration-current"
    >
      {name}
    </button>
  );
}
