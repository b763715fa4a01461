import { notify } from "../notifications/notify.ts";
import { placeOfDatastore } from "../reading/place-of-block.ts";
import { goTo, parseRoute } from "../routing/route.ts";
import { describeOutcome } from "./describe-end.ts";
import type { ImportRun } from "./import-run.ts";

const READING_TIME_MS = 8_000;

/** Says that an import has ended to somebody who looks at something else. */
export function tellEnd(run: ImportRun): void {
  const { state, datastoreName, datastoreId, importId } = run;
  if (parseRoute(window.location.hash).parts[0] === "imports" || state === "cancelled") return;
  // What comes round day by day is worth a word only when it fails.
  if (run.isScheduled && state === "completed") return;
  const name = datastoreName ? `“${datastoreName}”` : "A source";
  if (state === "completed") {
    notify("success", `${describeDeed(run, name)}. ${describeOutcome(run)}.`, {
      duration: READING_TIME_MS,
      ...(datastoreId !== undefined && {
        action: {
          label: "Read",
          run: () => {
            window.location.hash = placeOfDatastore(datastoreId);
          },
        },
      }),
    });
    return;
  }
  const what = state === "interrupted" ? "was interrupted" : "failed";
  const deed = run.operation === "import" ? "import" : "update";
  notify(state === "interrupted" ? "warning" : "error", `The ${deed} of ${name} ${what}.`, {
    duration: READING_TIME_MS,
    action: { label: "See why", run: () => goTo(`/imports/${encodeURIComponent(importId)}`) },
  });
}

function describeDeed({ operation, isRereading }: ImportRun, name: string): string {
  if (isRereading) return `Read ${name} anew`;
  return `${operation === "import" ? "Imported" : "Updated"} ${name}`;
}
