import type { RecordCount } from "../../../../../shared/vaults/written-records.ts";
import { countWrittenRecords } from "./count-written-records.ts";
import { nameDatastores } from "./name-datastores.ts";
import { planRebuild } from "./plan-rebuild.ts";

export interface RebuildableSource {
  readonly guid: string;
  readonly name: string;
  readonly datasourceName: string;
  readonly blockCount: number;
}

export interface RebuildDescription {
  /** In the order in which they come back. */
  readonly sources: RebuildableSource[];
  readonly records: RecordCount[];
}

/** What a rebuild of the vault would bring back. */
export async function describeRebuild(dataFolder: string, databasePath: string): Promise<RebuildDescription> {
  const plan = await planRebuild(dataFolder, databasePath);
  const names = nameDatastores(plan);
  const sources = plan.datastores.map(({ guid, datasourceName, metadata }) => ({
    ...{ guid, datasourceName, name: names.get(guid)! },
    blockCount: metadata.stats?.totalBlocks ?? metadata.stats?.added ?? 0,
  }));
  return { sources, records: countWrittenRecords(databasePath) };
}
