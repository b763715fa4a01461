/*
 * Shows one ended import as a list entry: a link to its report, when it ended and how. The run
 * says what happened, while the source it filled is looked up among the current datastores and
 * decides which actions are offered. A completed run gets its sentence from the describe
 * functions; one in another state is handed to Mishap.
 */
import { describeLeftOut } from "../../../../shared/imports/describe-left-out.ts";
import { Button } from "../primitives/button.tsx";
import { Moment } from "../primitives/moment.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { placeOfDatastore } from "../reading/place-of-block.ts";
import { hrefTo } from "../routing/route.ts";
import { mayAssistantRead, useClosedToAssistant } from "../sources/ai-access.ts";
import { kindOf } from "../sources/datasource-kinds.ts";
import { ScheduleOffer } from "../sources/source-schedule.tsx";
import { describeKept, describeNamesOnly, describeOutcome, findCaveat } from "./describe-end.ts";
import { datastoreGuidOf, type ImportRun } from "./import-run.ts";
import { Mishap } from "./mishap.tsx";
import { TextWithActions } from "./text-with-actions.tsx";

/** For so long after an import, what it suggests is offered in the list. */
const NEWS_MS = 3_600_000;

/** One line for what went well; for what didn't, the reason and the ways on. */
export function EndedImport({ run, isOpen }: { run: ImportRun; isOpen: boolean }) {
  // Without an end, 0 puts the import so far back that the schedule is never offered.
  const { importId, datastoreName, datasourceName, operation, state, outcome, endedAt = 0 } = run;
  const report = hrefTo(`/imports/${encodeURIComponent(importId)}`);
  // These parts are undefined when there is nothing to tell. The others follow the outcome, each
  // behind ". ", as in "Done. Of 4 files, only the names are searched". They are kept apart here
  // because what was left out becomes a link.
  const leftOut = describeLeftOut(outcome?.leftOut);
  const namesOnly = describeNamesOnly(outcome?.leftOut);
  const kept = describeKept(run);
  const caveat = findCaveat(run);
  // Undefined while the datastores load, or when none has this guid. Then there is no button, no
  // note on the assistant and no schedule, and the title falls back to the name in the run, then
  // to the kind.
  const datastore = useDatastores().data?.find(({ guid }) => guid === datastoreGuidOf(run));
  // The check is || and not ??, as toRun gives an empty string for a datasource it doesn't know.
  const { icon: Icon, name: kind } = kindOf(datasourceName || (datastore?.datasourceName ?? ""));
  const isDone = state === "completed";
  const closed = useClosedToAssistant();
  // Told only for a first import. Until the settings behind closed are there, nothing is said,
  // rather than something that may turn out wrong.
  const isClosed = operation === "import" && datastore && closed && !mayAssistantRead(datastore, closed);
  // The title's link spreads its after element over the nearest positioned ancestor, so that a
  // click beside the text opens the report as well. Controls on top of it carry "relative", since
  // content without a position would be painted beneath it and couldn't be clicked.
  return (
    <>
      <Icon aria-hidden className="mt-0.5 size-4 shrink-0 text-text-tertiary" />
      <TextWithActions
        actions={
          isDone &&
          datastore && (
            <Button
              size="small"
              aria-label={`Open “${datastore.name}”`}
              onClick={() => {
                // The source was matched by guid, but its place is addressed by _id.
                window.location.hash = placeOfDatastore(datastore._id);
              }}
              className="relative"
            >
              Open
            </Button>
          )
        }
      >
        <p className="flex flex-wrap items-baseline gap-x-2.5">
          <a
            href={report}
            className="max-w-full truncate font-medium outline-none after:absolute after:inset-0 after:rounded-lg focus-visible:after:outline-2 focus-visible:after:outline-focus"
          >
            {datastore?.name || datastoreName || kind}
          </a>
          <Moment at={endedAt} className="relative shrink-0 text-text-tertiary" />
        </p>
        {isDone ? (
          <p className="text-text-secondary">
            {describeOutcome(run)}
            {leftOut && (
              <>
                {". "}
                <a
                  href={report}
                  className="relative rounded text-warning-foreground underline underline-offset-2"
                >
                  {leftOut}
                </a>
              </>
            )}
            {namesOnly && `. ${namesOnly}`}
            {kept && `. ${kept}`}
            {isClosed && ". The assistant can’t read it until you allow it."}
            {caveat && <span className="block">{caveat}</span>}
          </p>
        ) : (
          <Mishap run={run} isOpen={isOpen} />
        )}
        {isDone && datastore && Date.now() - endedAt < NEWS_MS && (
          <ScheduleOffer datastore={datastore} size="small" className="relative mt-2" />
        )}
      </TextWithActions>
    </>
  );
}
