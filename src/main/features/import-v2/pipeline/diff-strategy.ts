import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { RegionScope } from "../framework/region-scope.ts";
import type { DiffType } from "../framework/write-block-row.ts";

/** How many blocks an import adds, changes, deletes and leaves alone. */
export type DiffStats = Readonly<Record<DiffType, number>>;

export interface DiffMetadata {
  readonly stats: DiffStats;
  readonly isNewDatastore: boolean;
}

/** A way to tell which blocks of an import are new, changed or gone. */
export interface DiffStrategy {
  readonly name: string;
  /** Fills `diff_result`. Without a datastore there is nothing to compare with. */
  execute(
    context: PipelineContext,
    datastoreId: number | undefined,
    dbClient: WorkerDbClient,
    regionScope?: RegionScope,
  ): Promise<DiffMetadata>;
}
