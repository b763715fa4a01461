import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { parseRecord } from "../../../../../../shared/values.ts";

const MaybeCount = z.int().nullish();

/** What the history reads of an event's `metadata.json`. Whoever writes the file anew keeps everything else in it. */
export const HistoryEventMetadataSchema = z.looseObject({
  datasourceName: z.string(),
  previousSequence: z.int().nullish(),
  stats: z
    .looseObject({ totalBlocks: MaybeCount, added: MaybeCount, modified: MaybeCount, deleted: MaybeCount })
    .optional(),
  source: z.looseObject({ size: z.int().nullish() }).optional(),
});
export type HistoryEventMetadata = z.infer<typeof HistoryEventMetadataSchema>;

export type EventMetadataRead =
  | { readonly found: true; readonly metadata: HistoryEventMetadata }
  | { readonly found: false; readonly reason: "metadata-missing" | "metadata-corrupt" };

export async function readEventPackageMetadata(eventDir: string): Promise<EventMetadataRead> {
  const text = await readFile(join(eventDir, "metadata.json"), "utf8").catch(() => undefined);
  if (text === undefined) return { found: false, reason: "metadata-missing" };
  const { data: metadata } = HistoryEventMetadataSchema.safeParse(parseRecord(text));
  return metadata ? { found: true, metadata } : { found: false, reason: "metadata-corrupt" };
}
