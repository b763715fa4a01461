import { DatastoreIpcChannel } from "../../../../../shared/channels/datastore.ts";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import type { RewindAnswer } from "../../../../main/services/datastore/inspection/rewind-records.ts";
import { ask } from "../../bridge/ask.ts";
import { RequestError } from "../../bridge/request-error.ts";
import { Store } from "../../bridge/store.ts";
import { formatMoment } from "../../formats/times.ts";
import { notify } from "../../notifications/notify.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { askToGoBack, type PastState } from "../source-menu.ts";

interface GoingBack {
  readonly datastore: UiDatastore;
  readonly isStopping: boolean;
}

/** The sources that are being taken back now, by their GUIDs. */
export const goingBackStore = new Store<ReadonlyMap<string, GoingBack>>(new Map());

const UNDO_OFFERED_MS = 12_000;

/** Goes on whatever screen is shown, and tells its end. */
export async function goBack(
  vaultId: string,
  datastore: UiDatastore,
  past: PastState,
  acknowledgeMassDeletion: boolean,
): Promise<void> {
  const { guid: datastoreGuid, name } = datastore;
  note(datastoreGuid, { datastore, isStopping: false });
  try {
    const answer = await ask<RewindAnswer>(DatastoreIpcChannel.REWIND, {
      ...{ vaultId, datastoreGuid, targetSequence: past.sequence },
      ...(acknowledgeMassDeletion && { confirm: { acknowledgeMassDeletion: true } }),
    });
    // The source has grown since the question was answered, or nobody was asked yet.
    if (answer.status === "confirmation-required") askToGoBack(datastore, past);
    else if (answer.status === "completed") tellDone(vaultId, datastore, past, answer.sourceTipSequence);
    else throw new RequestError(DatastoreIpcChannel.REWIND, answer.error, answer.errorCode);
  } catch (error) {
    if (goingBackStore.value.get(datastoreGuid)?.isStopping) notify("info", `“${name}” stays as it was.`);
    else notify("error", `“${name}” could not be taken back. ${explainBriefly(error)}`);
  } finally {
    note(datastoreGuid, undefined);
  }
}

/** What has begun to be written is written to its end. */
export async function stopGoingBack(vaultId: string, datastoreGuid: string): Promise<void> {
  const running = goingBackStore.value.get(datastoreGuid);
  if (running) note(datastoreGuid, { ...running, isStopping: true });
  await ask(DatastoreIpcChannel.CANCEL_REWIND, { vaultId, datastoreGuid, isPreview: false });
}

function tellDone(vaultId: string, datastore: UiDatastore, { ctime }: PastState, before: number): void {
  const state = ctime === null ? "again as it was before" : `as it was on ${formatMoment(ctime)}`;
  const undo = () => void goBack(vaultId, datastore, { sequence: before, ctime: null }, false);
  notify("success", `“${datastore.name}” is ${state}.`, {
    duration: UNDO_OFFERED_MS,
    action: { label: "Undo", run: undo },
  });
}

function note(datastoreGuid: string, state: GoingBack | undefined): void {
  goingBackStore.set((running) => {
    const next = new Map(running);
    if (state) next.set(datastoreGuid, state);
    else next.delete(datastoreGuid);
    return next;
  });
}
