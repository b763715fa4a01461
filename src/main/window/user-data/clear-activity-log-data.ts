/*
 * Deletes the database behind the activity log. Its connection is closed first, but a failed close
 * is only noted in the details, and the deletion is tried all the same.
 */
import type { ClearCategoryResult } from "../../../../shared/channels/system.ts";
import { messageOf } from "../../libs/message-of.ts";
import { closeDatabases, deleteOwnDatabase } from "./application-databases.ts";
import { clearWithDetails } from "./clearing-details.ts";

const DATABASE = "eventstore.db";

export function clearActivityLogData(): Promise<ClearCategoryResult> {
  return clearWithDetails("activity log", async (details) => {
    try {
      details.eventStoreClosed = await closeDatabases(DATABASE);
      // False means that there was no connection manager, which is no failure, so it gets a note
      // instead of an error.
      if (!details.eventStoreClosed) {
        details.eventStoreNote = "DatabaseInfra not bound — nothing to close";
      }
    } catch (error) {
      details.eventStoreClosed = false;
      details.eventStoreCloseError = messageOf(error);
    }
    const error = await deleteOwnDatabase(DATABASE, details, "eventStore");
    return error === undefined ? { success: true } : { success: false, error };
  });
}
