/*
 * Starts deletions of one or several sources, keeps a store of how far they are, and tells by
 * toasts how they ended. Events pushed over the bridge drive it: each goes through followDeletion
 * into the store, and the end of a bulk deletion also leads to a toast. A single deletion is told
 * by the answer to its own request, a bulk one only by its closing event. The remembered bulk
 * deletion links the two halves, as it says which sources were asked for.
 */
import { DatastoreEventType, DatastoreIpcChannel } from "../../../../shared/channels/datastore.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { BulkDeleteItemResult } from "../../../main/services/datastore/datastore-requests.ts";
import { ask } from "../bridge/ask.ts";
import { bridge } from "../bridge/bridge.ts";
import { remembered } from "../bridge/remembered.ts";
import { RequestError } from "../bridge/request-error.ts";
import { Store } from "../bridge/store.ts";
import type { PushedEvent } from "../bridge/use-pushed.ts";
import { countOf } from "../formats/numbers.ts";
import { notify } from "../notifications/notify.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { queryRows, type RowQuery } from "../queries/query-rows.ts";
import { type Deletions, followDeletion, NO_DELETIONS } from "./follow-deletion.ts";
import { selectedSources } from "./selected-sources.ts";

/** What is being deleted now, whatever screen is shown. */
export const deletionStore = new Store<Deletions>(NO_DELETIONS);

interface BulkDeletion {
  readonly vaultId: string;
  readonly datastoreGuids: readonly string[];
}

const LEFT_FILES_NOTICE_MS = 20_000;

/** There is only one at a time. It goes on while the window is loaded anew. */
const bulkDeletion = remembered<BulkDeletion | null>("bulk-deletion", null);

const FOLLOWED = [
  DatastoreEventType.DELETE_STARTED,
  DatastoreEventType.DELETE_PROGRESS,
  DatastoreEventType.DELETE_COMPLETED,
  DatastoreEventType.DELETE_FAILED,
  DatastoreEventType.BULK_DELETE_PROGRESS,
  DatastoreEventType.BULK_DELETE_COMPLETED,
  DatastoreEventType.BULK_DELETE_FAILED,
];

/** Keeps the store up to date until the answer is called. */
export function followDeletions(): () => void {
  // Each listener passes on its own event type, because followDeletion decides by the type what
  // the data means.
  const ends = FOLLOWED.map((type) =>
    bridge.on<PushedEvent>(type, ({ data }) =>
      deletionStore.set((deletions) => followDeletion(deletions, type, data)),
    ),
  );
  // A further listener on an event that is followed already: the one above empties the queue in
  // the store, this one tells the user. Nobody awaits it, so it has to catch its own failures.
  ends.push(
    bridge.on<PushedEvent>(DatastoreEventType.BULK_DELETE_COMPLETED, (event) => void tellBulkResult(event)),
  );
  ends.push(bridge.on<PushedEvent>(DatastoreEventType.BULK_DELETE_FAILED, tellBulkFailure));
  return () => {
    for (const end of ends) end();
  };
}

/** Done as soon as the deletion has begun: a large one takes minutes. What goes wrong later is told by a toast. */
export async function deleteSource(vaultId: string, { _id, guid, name }: UiDatastore): Promise<void> {
  // Decides who tells of a failure. Before the start, the rejection reaches the caller through the
  // race below. After it, this function has already returned, and a toast is the only way left.
  let hasStarted = false;
  let stopListening = () => {};
  // The function given to a promise runs at once. So the listener is in place before the request
  // is sent, and stopListening is the real one by the time it is called.
  const started = new Promise<void>((resolve) => {
    stopListening = bridge.on<PushedEvent>(DatastoreEventType.DELETE_STARTED, ({ data }) => {
      const { datastoreGuid, blocked } = data as { datastoreGuid?: string; blocked?: true };
      // The event is heard for whatever source is deleted. A blocked one says that something else
      // works on the source, so this deletion has not begun.
      if (datastoreGuid !== guid || blocked) return;
      hasStarted = true;
      resolve();
    });
  });
  const outcome = ask(DatastoreIpcChannel.DELETE_DATASTORE, { id: _id, vaultId });
  // Goes on after the race is settled: success is told whenever it comes, even minutes after the
  // caller was let go.
  outcome.then(
    ({ filesDeleted }) => tellDeletion(`“${name}”`, filesDeleted),
    (error: unknown) =>
      hasStarted && notify("error", `“${name}” could not be deleted. ${explainBriefly(error)}`),
  );
  try {
    // Whichever comes first lets the caller go on: the start, the end of a deletion whose start
    // was not heard, or a failure, which is thrown.
    await Promise.race([outcome, started]);
  } finally {
    stopListening();
  }
}

/**
 * An undefined areFilesGone takes the default, so an answer that says nothing about files counts
 * as if they were gone.
 */
function tellDeletion(what: string, areFilesGone = true, whose = "its"): void {
  if (areFilesGone) {
    notify("success", `Deleted ${what}`);
    return;
  }
  const message = `Deleted ${what}, but for ${whose} files in the vault’s folder, which can’t be reached. Kestrune deletes them at the first start that finds them.`;
  notify("warning", message, { duration: LEFT_FILES_NOTICE_MS });
}

/** One after the other, in the background. */
export async function deleteSources(vaultId: string, datastores: readonly UiDatastore[]): Promise<void> {
  const datastoreGuids = datastores.map(({ guid }) => guid);
  // Throws when the request is refused. Then nothing below runs: no source is shown as queued, and
  // the selection stays for another try.
  await ask(DatastoreIpcChannel.BULK_DELETE, { vaultId, datastoreGuids });
  // Kept for tellBulkResult, which needs the vault and the GUIDs to find out what is left.
  bulkDeletion.set({ vaultId, datastoreGuids });
  deletionStore.set((deletions) => ({ ...deletions, queued: new Set(datastoreGuids) }));
  selectedSources.clear();
}

/** What could not be deleted is still there. The event says why, unless its list was too long to be sent. */
async function tellBulkResult({ data }: PushedEvent): Promise<void> {
  // Taken and cleared before anything is awaited, so a second closing event finds null and tells
  // nothing twice.
  const ended = bulkDeletion.value;
  if (!ended) return;
  bulkDeletion.set(null);
  const { vaultId, datastoreGuids } = ended;
  // Asks for those of the deleted sources that still have a row. One row is enough, as it only
  // lends its name to the message; the number comes from totalCount.
  const remaining: RowQuery<"datastores"> = {
    database: vaultId,
    entity: "datastores",
    pagination: { limit: 1 },
    filters: [{ field: "guid", operator: "in", value: datastoreGuids }],
    sorts: [{ field: "name", direction: "asc" }],
  };
  try {
    const page = await queryRows(remaining);
    const { results = [] } = data as { results?: readonly BulkDeleteItemResult[] };
    // Counted from what is left, not from the results, which may be missing. Of 3 sources with 1
    // still there, 2 were deleted.
    const deletedCount = datastoreGuids.length - page.totalCount;
    if (deletedCount > 0) {
      // Only an explicit false counts. Without results, every() is true for the empty list, and
      // the files are taken as gone.
      const areFilesGone = results.every(({ filesDeleted }) => filesDeleted !== false);
      tellDeletion(countOf(deletedCount, "source"), areFilesGone, "their");
    }
    const [kept] = page.data;
    if (!kept) return;
    // The named source is not counted again: with 3 left, the message says “Mail” and 2 others.
    const otherCount = page.totalCount - 1;
    const what = `“${kept.name}”${otherCount > 0 ? ` and ${countOf(otherCount, "other")}` : ""}`;
    // Looks for the reason of the very source that is named. Without one, the error stays empty,
    // and the explanation points to the log instead.
    const { error = "", errorCode } = results.find(({ guid }) => guid === kept.guid) ?? {};
    const reason = explainBriefly(new RequestError(DatastoreIpcChannel.BULK_DELETE, error, errorCode));
    notify("error", `${what} could not be deleted. ${reason}`);
  } catch (error) {
    // Reached when the query fails. Neither number is known then, so the message claims neither
    // success nor failure.
    notify("error", `It is not known whether all sources were deleted. ${explainBriefly(error)}`);
  }
}

function tellBulkFailure({ data }: PushedEvent): void {
  // This event brings its reason along, so nothing is queried and the remembered deletion can be
  // dropped.
  bulkDeletion.set(null);
  notify(
    "error",
    `The sources could not be deleted. ${explainBriefly(new Error((data as { error: string }).error))}`,
  );
}
