/*
 * Lists the sources of a rebuild plan under their names and adds the counts of what else the
 * database holds. The plan comes first, since both the names and the sources are drawn from it.
 */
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
  // Without a total, the number of added blocks counts: stats with only 12 added give 12, and no
  // stats give 0.
  const packaged = plan.datastores.map(({ guid, datasourceName, metadata: { stats } }) => ({
    ...{ guid, datasourceName, blockCount: stats?.totalBlocks ?? stats?.added ?? 0 },
  }));
  const sources = [...packaged, ...plan.unpackaged].map((source) => ({
    ...source,
    name: names.get(source.guid)!,
  }));
  return { sources, records: countWrittenRecords(databasePath) };
}
