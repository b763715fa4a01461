import type { EntryChanges } from "../imports/entry-changes.ts";
import type { NotedLeftOut } from "../imports/evaluation-report.ts";
import type { MissingParts } from "../imports/import-statistics.ts";

/** One entry of a vault's activity feed. */
export interface UiActivity {
  readonly _id: number;
  readonly guid: string;
  readonly eventType: string;
  /** One line for people. */
  readonly summary: string;
  readonly ctime: Date;
  readonly datastoreName: string | null;
  readonly datasourceName: string | null;
  readonly addedBlocks: number;
  readonly changedBlocks: number;
  readonly vaultName: null;
  readonly datastoreGuid: string | null;
  /** Some older events don't tell it. */
  readonly entries?: EntryChanges;
  /** Only of an update. */
  readonly missingParts?: MissingParts;
  readonly leftOut?: NotedLeftOut;
  /** Whether an update has read the source again from what the vault has kept of it, or from its original. */
  readonly isRepair?: true;
}
