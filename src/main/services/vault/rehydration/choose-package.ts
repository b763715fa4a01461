import { listEventSequences } from "../../../features/import-v2/packages/event-folders.ts";
import { examineSnapshot } from "../../../features/import-v2/packages/examine-snapshot.ts";
import { isCommittedEvent } from "../../../features/import-v2/packages/is-committed-event.ts";
import { listDescribedPackages } from "./find-rehydratable-datastores.ts";

/** The blocks from which a datastore is loaded. */
export interface ChosenPackage {
  readonly csvPath: string;
  readonly sequence: number;
  /** Otherwise the datastore had something else in the end, or more of it. */
  readonly isNewestState: boolean;
  /** How much of the file can be read, if its end is missing. */
  readonly csvBytes?: number;
}

/** The newest package that is whole, else what is left of the newest. Reads whole files: not for the main thread. */
export async function choosePackage(datastoreFolder: string): Promise<ChosenPackage | undefined> {
  let rest: ChosenPackage | undefined;
  for await (const { folder, csvPath, sequence } of listDescribedPackages(datastoreFolder)) {
    const found = await examineSnapshot(folder, csvPath);
    if (found?.isWhole) {
      const isNewestState = !(await hasNewerEvent(datastoreFolder, sequence));
      return { csvPath, sequence, isNewestState };
    }
    if (!found?.blockCount) continue;
    rest ??= { csvPath, sequence, isNewestState: false, csvBytes: found.bytes };
  }
  return rest;
}

async function hasNewerEvent(datastoreFolder: string, sequence: number): Promise<boolean> {
  for (const other of await listEventSequences(datastoreFolder)) {
    if (other > sequence && (await isCommittedEvent(datastoreFolder, other))) return true;
  }
  return false;
}
