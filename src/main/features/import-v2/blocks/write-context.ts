import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { EffectInput } from "../framework/import-effect.ts";
import type { TempDatabase } from "../framework/temp-database.ts";
import type { BlockPlaces } from "./block-places.ts";
import type { TypeIdResolver } from "./type-id-resolver.ts";

/** What the steps of one write share while its transaction is open. */
export interface WriteContext {
  readonly vault: QueryConnection;
  readonly datastoreId: number;
  readonly typeIds: TypeIdResolver;
  readonly places: BlockPlaces;
  /** The rows that this write added or changed. */
  readonly touched: Set<number>;
  readonly journal: TempDatabase | undefined;
}

export function recordEffect({ journal }: Pick<WriteContext, "journal">, effect: EffectInput): void {
  journal?.recordEffectSync(effect);
}
