import { V2TestIpcChannel } from "../../../../shared/channels/import.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { RetryInterruptedRequest, RetryRefusal } from "../../../../shared/imports/retry-interrupted.ts";
import { ask } from "../bridge/ask.ts";
import { RequestError } from "../bridge/request-error.ts";
import { noteStart } from "./import-runs.ts";

/** Whether the first import of a source has not come to its end. */
export const isIncomplete = ({ status }: UiDatastore): boolean => status === "pending" || status === "failed";

const NOT_CLEARED =
  "What had arrived could not be cleared away. Close Kestrune and open it again, or delete the source and import it anew.";

/** For refusals whose own words are not meant for users. */
const REASONS: Readonly<Partial<Record<RetryRefusal, string>>> = {
  not_found: "This source is not in the vault any more.",
  not_interrupted: "This source is complete by now.",
  has_committed_blocks: NOT_CLEARED,
  staging_cleanup_failed: NOT_CLEARED,
  counter_write_failed: NOT_CLEARED,
};

/** Has the first import of a source done once more. Done when it is on its way. */
export async function retryInterrupted(datastore: UiDatastore, vaultId: string): Promise<void> {
  const { guid, name, description, datasourceName, sourceUri } = datastore;
  const request: RetryInterruptedRequest = { datastoreGuid: guid };
  const answer = await ask(V2TestIpcChannel.RETRY_INTERRUPTED, request);
  if (!answer.ok) {
    // The whole vault may be out of reach, on a drive that isn't connected.
    const vaultProblem = answer.reason === "not_found" ? answer.message : undefined;
    const reason = vaultProblem ?? REASONS[answer.reason] ?? answer.message ?? "";
    throw new RequestError(V2TestIpcChannel.RETRY_INTERRUPTED, reason, answer.reason);
  }
  const made = { datastoreName: name, datastoreDescription: description, datastoreId: guid, datasourceName };
  const source = { type: "directory", path: sourceUri ?? "" } as const;
  noteStart(
    answer.importId,
    { vaultId, ...made, importType: "manual", source },
    { isContinuation: true, operation: "import" },
  );
}
