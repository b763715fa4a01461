import { pathExists } from "../../../libs/path-exists.ts";
import { eventMetadataPath } from "./event-folders.ts";

/** Whether the package of an event is complete. Before, its folder may hold nothing but attachments. */
export async function isCommittedEvent(datastoreDir: string, eventSequence: number): Promise<boolean> {
  return pathExists(eventMetadataPath(datastoreDir, eventSequence));
}
