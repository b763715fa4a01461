import { stat } from "node:fs/promises";
import { join } from "node:path";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { eventFolder } from "./event-folders.ts";

/** Whether the package of an event is complete. Before, its folder may hold nothing but attachments. */
export async function isCommittedEvent(datastoreDir: string, eventSequence: number): Promise<boolean> {
  try {
    await stat(join(eventFolder(datastoreDir, eventSequence), "metadata.json"));
    return true;
  } catch (error) {
    if (hasErrorCode(error, "ENOENT")) return false;
    throw error;
  }
}
