import { eventFolder, listEventSequences } from "./event-folders.ts";
import { isCommittedEvent } from "./is-committed-event.ts";

/** The folder of a datastore's last committed event. */
export async function findNewestPackage(datastoreDir: string): Promise<string | undefined> {
  for (const sequence of (await listEventSequences(datastoreDir)).toReversed()) {
    if (await isCommittedEvent(datastoreDir, sequence)) return eventFolder(datastoreDir, sequence);
  }
  return undefined;
}
