import { z } from "zod";
import { parseRecord } from "../../../../../../shared/values.ts";
import type { HistoryEventMetadata } from "./read-event-package-metadata.ts";

const EventDeleteCountsSchema = z.object({
  actualBlocksDeleted: z.int().optional(),
  cascadeDeletedBlocks: z.int().optional(),
  actualBlockCountAfter: z.int().optional(),
  countIdentityResidual: z.int().optional(),
});

/** What an event really deleted, with all that lay below the deleted blocks. Older events don't tell. */
export type EventDeleteCounts = z.infer<typeof EventDeleteCountsSchema>;

export interface EventMetadataSummary {
  readonly eventSequence: number;
  readonly previousSequence: number | null;
  readonly packageSizeBytes: number | null;
  readonly sourceSizeBytes: number | null;
  readonly counts: {
    readonly labeledDeleted: number | null;
    readonly labeledAdded: number | null;
    readonly labeledModified: number | null;
    readonly actualBlocksDeleted: number | null;
    readonly cascadeDeletedBlocks: number | null;
    readonly cascadeInclusive: boolean;
  };
}

/** Takes the `metadata` of an event's row in the vault. */
export function parseEventDeleteCounts(metadata: string | null | undefined): EventDeleteCounts {
  return EventDeleteCountsSchema.safeParse(parseRecord(metadata)).data ?? {};
}

export function buildEventMetadataSummary(event: {
  readonly metadata: HistoryEventMetadata;
  readonly honest: EventDeleteCounts;
  readonly packageSizeBytes: number | null;
  readonly eventSequence: number;
}): EventMetadataSummary {
  const { metadata, honest, packageSizeBytes, eventSequence } = event;
  const { stats, source } = metadata;
  return {
    eventSequence,
    previousSequence: metadata.previousSequence ?? (eventSequence > 1 ? eventSequence - 1 : null),
    packageSizeBytes,
    sourceSizeBytes: source?.size ?? null,
    counts: {
      labeledDeleted: stats?.deleted ?? null,
      labeledAdded: stats?.added ?? null,
      labeledModified: stats?.modified ?? null,
      actualBlocksDeleted: honest.actualBlocksDeleted ?? null,
      cascadeDeletedBlocks: honest.cascadeDeletedBlocks ?? null,
      cascadeInclusive: honest.actualBlocksDeleted !== undefined,
    },
  };
}
