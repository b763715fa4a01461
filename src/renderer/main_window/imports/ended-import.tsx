import { formatAgo, formatMoment } from "../formats/times.ts";
import { Button } from "../primitives/button.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { placeOfDatastore } from "../reading/place-of-block.ts";
import { hrefTo } from "../routing/route.ts";
import { kindOf } from "../sources/datasource-kinds.ts";
import { describeOutcome } from "./describe-end.ts";
import type { ImportRun } from "./import-run.ts";
import { Mishap } from "./mishap.tsx";

/** One line for what went well; for what didn't, the reason and the ways on. */
export function EndedImport({ run, isOpen }: { run: ImportRun; isOpen: boolean }) {
  const { importId, datastoreName, datasourceName, state, endedAt = 0 } = run;
  const datastore = useDatastores().data?.find(({ guid }) => guid === (run.datastoreGuid ?? importId));
  const { icon: Icon, name: kind } = kindOf(datasourceName || (datastore?.datasourceName ?? ""));
  const isDone = state === "completed";
  return (
    <li className="relative flex items-start gap-3 rounded-lg px-3 py-2.5 transition-colors hover:bg-surface-1 dark:hover:bg-surface-2">
      <Icon aria-hidden className="mt-0.5 size-4 shrink-0 text-text-tertiary" />
      <div className="min-w-0 flex-1">
        <a
          href={hrefTo(`/imports/${encodeURIComponent(importId)}`)}
          className="block truncate font-medium outline-none after:absolute after:inset-0 after:rounded-lg focus-visible:after:outline-2 focus-visible:after:outline-focus"
        >
          {datastoreName || kind}
        </a>
        {isDone ? (
          <p className="text-text-secondary">{describeOutcome(run)}</p>
        ) : (
          <Mishap run={run} isOpen={isOpen} />
        )}
      </div>
      {isDone && datastore && (
        <Button
          size="small"
          kind="quiet"
          aria-label={`Read “${datastore.name}”`}
          onClick={() => {
            window.location.hash = placeOfDatastore(datastore._id);
          }}
          className="relative -my-1 font-medium text-text-link!"
        >
          Read
        </Button>
      )}
      <time
        dateTime={new Date(endedAt).toISOString()}
        title={formatMoment(endedAt)}
        className="relative min-w-26 shrink-0 text-right text-text-tertiary"
      >
        {formatAgo(endedAt)}
      </time>
    </li>
  );
}
