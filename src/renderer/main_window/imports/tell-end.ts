import { notify } from "../notifications/notify.ts";
import { placeOfDatastore } from "../reading/place-of-block.ts";
import { goTo, parseRoute } from "../routing/route.ts";
import { describeEnd, nameDeed } from "./describe-end.ts";
import { type ImportRun, isLeftToInbox } from "./import-run.ts";

const READING_TIME_MS = 8_000;
const DONE = { import: "Imported", update: "Updated", repair: "Repaired" } as const;

/** Says that an import has ended to somebody who looks at something else. */
export function tellEnd(run: ImportRun): void {
  const { state, datastoreName, datastoreId, importId, outcome } = run;
  if (parseRoute(window.location.hash).parts[0] === "imports" || state === "cancelled") return;
  // What comes round day by day is worth a word only when it fails.
  if ((run.isScheduled && state === "completed") || isLeftToInbox(run)) return;
  const name = datastoreName ? `“${datastoreName}”` : "A source";
  const seeWhy = { label: "See why", run: () => goTo(`/imports/${encodeURIComponent(importId)}`) };
  if (state === "completed") {
    const told = `${DONE[nameDeed(run)]} ${name}. ${describeEnd(run)}.`;
    if (outcome?.leftOut) {
      notify("warning", told, { duration: READING_TIME_MS, action: seeWhy });
      return;
    }
    notify("success", told, {
      duration: READING_TIME_MS,
      ...(datastoreId !== undefined && {
        action: {
          label: "Open",
          run: () => {
            window.location.hash = placeOfDatastore(datastoreId);
          },
        },
      }),
    });
    return;
  }
  const what = state === "interrupted" ? "was interrupted" : "failed";
  notify(state === "interrupted" ? "warning" : "error", `The ${nameDeed(run)} of ${name} ${what}.`, {
    duration: READING_TIME_MS,
    action: seeWhy,
  });
}
