import { readSourceNotes } from "../manifest/source-notes.ts";
import { findRehydratableDatastores } from "./find-rehydratable-datastores.ts";
import { nameDatastores } from "./name-datastores.ts";

export interface RebuildableSource {
  readonly guid: string;
  readonly name: string;
  readonly datasourceName: string;
  readonly blockCount: number;
}

/** What a rebuild of the vault would bring back, in the order in which it does. */
export async function listRebuildableSources(dataFolder: string): Promise<RebuildableSource[]> {
  const datastores = await findRehydratableDatastores(dataFolder);
  const names = nameDatastores(datastores, await readSourceNotes(dataFolder));
  return datastores.map(({ guid, datasourceName, metadata }) => ({
    ...{ guid, datasourceName, name: names.get(guid)! },
    blockCount: metadata.stats?.totalBlocks ?? metadata.stats?.added ?? 0,
  }));
}
