/*
 * Takes sources back to earlier states and keeps track of the runs in a store that outlives the
 * screens. goBack enters the source, sends the request, tells how it ended and takes the source
 * out again. stopGoingBack sets a flag on that entry, by which goBack tells a stopped run from a
 * failed one. After a success tellDone may offer an undo, which is another goBack to the state
 * before, with the paused and continued schedules swapped.
 */
import { DatastoreIpcChannel } from "../../../../../shared/channels/datastore.ts";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { ask, askForOutcome } from "../../bridge/ask.ts";
import { RequestError } from "../../bridge/request-error.ts";
import { Store } from "../../bridge/store.ts";
import { formatMoment } from "../../formats/times.ts";
import { notify } from "../../notifications/notify.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { askToGoBack, type PastState } from "../source-question.ts";

interface GoingBack {
  readonly datastore: UiDatastore;
  readonly isStopping: boolean;
}

/** The sources that are being taken back now, by their GUIDs. */
export const goingBackStore = new Store<ReadonlyMap<string, GoingBack>>(new Map());

interface GoingBackChoices {
  readonly acknowledgeMassDeletion?: boolean;
  /** The schedules to pause. They go on if the source stays as it was. */
  readonly tasksToPause?: readonly string[];
  /** Whether the history keeps how the source is now. */
  readonly isPresentKept?: boolean;
}

/** By the ids of their tasks. */
interface ChangedSchedules {
  readonly paused: readonly string[];
  readonly continued: readonly string[];
}

const UNDO_OFFERED_MS = 12_000;

/** Goes on whatever screen is shown, and tells its end. */
export async function goBack(
  vaultId: string,
  datastore: UiDatastore,
  past: PastState,
  { acknowledgeMassDeletion = false, tasksToPause = [], isPresentKept = true }: GoingBackChoices,
): Promise<void> {
  const { guid: datastoreGuid, name } = datastore;
  // Entered before the request is sent, so that the notice and the indicator appear at once.
  note(datastoreGuid, { datastore, isStopping: false });
  try {
    // The confirmation is sent only when it was given; spreading false adds no field.
    const answer = await askForOutcome(DatastoreIpcChannel.REWIND, {
      vaultId,
      datastoreGuid,
      targetSequence: past.sequence,
      ...(acknowledgeMassDeletion && { confirm: { acknowledgeMassDeletion: true } }),
      tasksToPause,
      tasksToContinue: past.pausedTaskIds,
    });
    // The source has grown since the question was answered, or nobody was asked yet.
    if (answer.status === "confirmation-required") askToGoBack(datastore, past);
    else if (answer.status === "completed") {
      const { continuedTasks: continued = [] } = answer;
      // Schedules were to go on, but none did. This is told apart from the success, since the
      // source itself was taken back.
      if (past.pausedTaskIds?.length && continued.length === 0) {
        notify("error", `The schedule of “${name}” could not be continued.`);
      }
      const schedules = { paused: tasksToPause, continued };
      // Without a kept present there is no state to return to, and leaving out its sequence keeps
      // tellDone from offering an undo.
      const before = isPresentKept ? answer.sourceTipSequence : undefined;
      tellDone(vaultId, datastore, past, before, schedules);
    } else throw new RequestError(DatastoreIpcChannel.REWIND, answer.error, answer.errorCode);
  } catch (error) {
    // The entry is still in the store here, because finally runs after catch. An error after a
    // request to stop is taken as its result and told as information.
    if (goingBackStore.value.get(datastoreGuid)?.isStopping) notify("info", `“${name}” stays as it was.`);
    else notify("error", `“${name}” could not be taken back. ${explainBriefly(error)}`);
  } finally {
    // Runs for every outcome, also when the question is asked again, so no source stays marked as
    // running.
    note(datastoreGuid, undefined);
  }
}

/** What has begun to be written is written to its end. */
export async function stopGoingBack(vaultId: string, datastoreGuid: string): Promise<void> {
  const running = goingBackStore.value.get(datastoreGuid);
  // Set before the request goes out, so that goBack finds the flag even if its own request ends
  // before this one is answered. When the run is already over, nothing is entered anew.
  if (running) note(datastoreGuid, { ...running, isStopping: true });
  await ask(DatastoreIpcChannel.CANCEL_REWIND, { vaultId, datastoreGuid, isPreview: false });
}

function tellDone(
  vaultId: string,
  datastore: UiDatastore,
  { ctime }: PastState,
  before: number | undefined,
  { paused, continued }: ChangedSchedules,
): void {
  const state = ctime === null ? "again as it was before" : `as it was on ${formatMoment(ctime)}`;
  // A paused schedule is named first: if some were paused and others continued, only the pause is
  // mentioned.
  const schedule =
    (paused.length > 0 && " Its schedule is paused.") ||
    (continued.length > 0 && " Its schedule goes on.") ||
    "";
  const told = `“${datastore.name}” is ${state}.${schedule}`;
  if (before === undefined) {
    notify("success", told);
    return;
  }
  // A ctime of null makes the next message say "again as it was before" in place of a date.
  const left = { sequence: before, ctime: null, pausedTaskIds: paused };
  // What was paused is continued and the other way round: after pausing task "a", the undo sends
  // "a" in tasksToContinue. It carries no consent to a mass deletion, so it may lead back to the
  // question.
  const undo = () => void goBack(vaultId, datastore, left, { tasksToPause: continued });
  notify("success", told, { duration: UNDO_OFFERED_MS, action: { label: "Undo", run: undo } });
}

function note(datastoreGuid: string, state: GoingBack | undefined): void {
  goingBackStore.set((running) => {
    // A copy is changed and not the Map in the store, since readers may still hold that one.
    const next = new Map(running);
    if (state) next.set(datastoreGuid, state);
    else next.delete(datastoreGuid);
    return next;
  });
}
