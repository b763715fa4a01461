/*
 * Asks the main part to import a source again from the vault's own copy, and notes the run as soon
 * as the request is accepted. A refusal is put into words for users and thrown as a `RequestError`
 * with its code, so that no run is noted for it.
 */
import { V2TestIpcChannel } from "../../../../shared/channels/import.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { DeletionConsent } from "../../../../shared/imports/deletion-consent.ts";
import type { ImportAcknowledgment } from "../../../../shared/imports/import-acknowledgment.ts";
import { REPROCESS_IN_FLIGHT, type ReprocessRequest } from "../../../../shared/imports/reprocess.ts";
import { askForOutcome } from "../bridge/ask.ts";
import { RequestError } from "../bridge/request-error.ts";
import { noteStart } from "./import-runs.ts";

const NO_COPY =
  "The copy of what was imported is missing or incomplete. Update the source with its export instead.";

/** The main part tells what it lacks in words of its own. */
const LACKS_COPY =
  /No import or update events|Source data not found|source manifest|event package path|event sequence|archive/i;

/** Has a source imported again from the copy that the vault keeps. Done when that is on its way. */
export async function repairSource(
  datastore: UiDatastore,
  vaultId: string,
  consent?: DeletionConsent,
): Promise<void> {
  const { guid, name, datasourceName } = datastore;
  // Consent is optional; spreading `undefined` adds no fields.
  const request: ReprocessRequest & DeletionConsent = { datastoreId: guid, ...consent };
  const answer = await askForOutcome(V2TestIpcChannel.REPROCESS, request);
  if (!answer.accepted) {
    throw new RequestError(V2TestIpcChannel.REPROCESS, explainRefusal(answer), answer.errorCode);
  }
  const made = { datastoreName: name, datastoreDescription: "", datastoreId: guid, datasourceName };
  // Nothing is read from a path that the user chose, so the run is noted with empty data as its
  // source.
  const source = { type: "data", data: {} } as const;
  noteStart(answer.importId, { vaultId, ...made, importType: "manual", source }, { isRereading: true });
}

/**
 * The code is looked at before the words. "Reprocess failed: disk full" is told as "disk full",
 * unless the message matches LACKS_COPY.
 */
function explainRefusal({ message, errorCode }: ImportAcknowledgment & { accepted: false }): string {
  if (errorCode === REPROCESS_IN_FLIGHT) return "Another import works on this source. Wait until it is done.";
  return LACKS_COPY.test(message) ? NO_COPY : message.replace(/^Reprocess failed: /, "");
}
