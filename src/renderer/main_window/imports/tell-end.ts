/*
 * Turns the end of an import into a toast, with a button that leads to the source or to the
 * reasons. Ends that need no word are sorted out first, then completed and interrupted runs get
 * their own message. Whatever state is left counts as failed, so this may be called only for runs
 * that have ended.
 */
import { describeLeftOut } from "../../../../shared/imports/describe-left-out.ts";
import { countOf } from "../formats/numbers.ts";
import { notify, putToast, toastStore } from "../notifications/notify.ts";
import { placeOfDatastore } from "../reading/place-of-block.ts";
import { goTo, parseRoute } from "../routing/route.ts";
import { describeEnd, findCaveat, nameDeed } from "./describe-end.ts";
import { type ImportRun, isLeftToInbox } from "./import-run.ts";

const READING_TIME_MS = 8_000;
/** Of several that were cut off together, one toast tells. */
const INTERRUPTED_TOAST = "interrupted-imports";
const DONE = { import: "Imported", update: "Updated", repair: "Repaired" } as const;

/**
 * Outlives the calls, but means something only as long as the shared toast is up.
 */
let interruptedCount = 0;

/** Says that an import has ended to somebody who looks at something else. */
export function tellEnd(run: ImportRun): void {
  const { state, datastoreName, datastoreId, importId, outcome } = run;
  if (parseRoute(window.location.hash).parts[0] === "imports" || state === "cancelled") return;
  // What comes round day by day is worth a word only when it fails.
  if ((run.isScheduled && state === "completed") || isLeftToInbox(run)) return;
  const name = datastoreName ? `“${datastoreName}”` : "A source";
  const seeWhy = { label: "See why", run: () => goTo(`/imports/${encodeURIComponent(importId)}`) };
  if (state === "completed") {
    const end = `${DONE[nameDeed(run)]} ${name}. ${describeEnd(run)}.`;
    const told = [end, findCaveat(run)].filter(Boolean).join(" ");
    // Something was left out, so the button leads to the reasons instead of the source.
    if (describeLeftOut(outcome?.leftOut)) {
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
  if (state === "interrupted") {
    // The count starts again once the toast is gone. Three interruptions while it is up count 1,
    // 2, 3 and share one message; the next after it has gone is 1 again and is told by name.
    const isTold = toastStore.value.some(({ id }) => id === INTERRUPTED_TOAST);
    interruptedCount = isTold ? interruptedCount + 1 : 1;
    const isOne = interruptedCount === 1;
    putToast({
      id: INTERRUPTED_TOAST,
      kind: "warning",
      message: isOne
        ? `The ${nameDeed(run)} of ${name} was interrupted.`
        : `${countOf(interruptedCount, "import")} were interrupted.`,
      duration: READING_TIME_MS,
      action: isOne ? seeWhy : { label: "See them", run: () => goTo("/imports") },
    });
    return;
  }
  notify("error", `The ${nameDeed(run)} of ${name} failed.`, { duration: READING_TIME_MS, action: seeWhy });
}
