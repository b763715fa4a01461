import type { OwedColumn } from "../../datastore/rewind/owed-ledger.ts";
import type { AugmentationType } from "../jobs/augmentation-job.ts";

/**
 * Which jobs compute what an operation derives. It goes by one name as the consumer of temporary databases and in the
 * ledger of what a datastore is owed since it went back.
 */
const TYPES: Readonly<Record<OwedColumn, AugmentationType>> = {
  embedding: "embedding",
  graph: "graph_projection",
};

export function augmentationTypeOf(consumer: string): AugmentationType | undefined {
  return Object.hasOwn(TYPES, consumer) ? TYPES[consumer as OwedColumn] : undefined;
}

export function owedColumnForType(augmentationType: AugmentationType): OwedColumn | undefined {
  const columns = Object.keys(TYPES) as OwedColumn[];
  return columns.find((column) => TYPES[column] === augmentationType);
}
