import type { SemanticTextRecord } from "../../vectors/workers/semantic-vector-record.ts";
import type { VectorDestination } from "./vector-destination.ts";

/**
 * Those texts for which a vector has to be made. Some may have been written before the process ended, or are embedded anew
 * with a whole datastore; others only have another name by now, and their vector comes along.
 */
export async function findUnembedded(
  records: readonly SemanticTextRecord[],
  destination: VectorDestination,
  modelKey: string | undefined,
): Promise<readonly SemanticTextRecord[]> {
  const outdated = await destination.findOutdated(records, modelKey);
  const earlierGuids = outdated.flatMap(({ earlierItemGuid }) => earlierItemGuid ?? []);
  if (earlierGuids.length === 0) return outdated;
  const known = await destination.findEmbedded(earlierGuids, outdated[0]!.collectionKey, modelKey);
  const renamed = outdated.flatMap(({ earlierItemGuid = "", ...record }) => {
    const { text, embedding = [] } = known.get(earlierItemGuid) ?? {};
    return text === record.contentText ? { ...record, embedding } : [];
  });
  if (renamed.length === 0) return outdated;
  await destination.write(renamed, modelKey);
  return destination.findOutdated(outdated, modelKey);
}
