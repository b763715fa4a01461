import { nameDatastores } from "./name-datastores.ts";
import type { RebuildPlan } from "./plan-rebuild.ts";

export interface RebuildableSource {
  readonly guid: string;
  readonly name: string;
  readonly datasourceName: string;
  readonly blockCount: number;
  /** Otherwise only the old database holds it. */
  readonly isInFolder: boolean;
}

/** What a rebuild would bring back, in the order in which it does. */
export function listRebuildableSources(plan: RebuildPlan): RebuildableSource[] {
  const names = nameDatastores(plan);
  const packaged = plan.datastores.map(({ guid, datasourceName, metadata: { stats } }) => ({
    guid,
    datasourceName,
    blockCount: stats?.totalBlocks ?? stats?.added ?? 0,
    isInFolder: true,
  }));
  const others = plan.unpackaged.map((source) => ({ ...source, isInFolder: false }));
  return [...packaged, ...others].map((source) => ({ ...source, name: names.get(source.guid)! }));
}
