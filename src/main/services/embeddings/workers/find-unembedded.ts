import { shortContentHash } from "../../vectors/semantic/short-content-hash.ts";
import type { EmbeddedText, SemanticTextRecord } from "../../vectors/workers/semantic-vector-record.ts";
import type { VectorDestination } from "./vector-destination.ts";

/** A text that is embedded once, for all records that have it. */
export interface UnembeddedText {
  readonly text: string;
  readonly records: readonly SemanticTextRecord[];
}

/** Those texts for which a vector has to be made. */
export async function findUnembedded(
  records: readonly SemanticTextRecord[],
  destination: VectorDestination,
  modelKey: string | undefined,
): Promise<readonly UnembeddedText[]> {
  const outdated = await takeOverVectors(records, destination, modelKey);
  const byText = Map.groupBy(outdated, ({ contentText }) => contentText ?? "");
  return Array.from(byText, ([text, sameRecords]) => ({ text, records: sameRecords }));
}

export const countRecords = (texts: readonly UnembeddedText[]): number =>
  texts.reduce((count, { records }) => count + records.length, 0);

/**
 * Answers which records are left without a vector. Some may have been written before the process ended, or are embedded anew
 * with a whole datastore; others only have another name by now, or say what is embedded under another one, and that vector
 * serves them as well.
 */
async function takeOverVectors(
  records: readonly SemanticTextRecord[],
  destination: VectorDestination,
  modelKey: string | undefined,
): Promise<readonly SemanticTextRecord[]> {
  const outdated = await destination.findOutdated(records, modelKey);
  const otherGuids = new Set(outdated.flatMap(listOtherGuids));
  if (otherGuids.size === 0) return outdated;
  const known = await destination.findEmbedded([...otherGuids], outdated[0]!.collectionKey, modelKey);
  const served = outdated.flatMap((record) => {
    const { embedding } = findSameText(record, known) ?? {};
    return embedding ? { ...record, embedding } : [];
  });
  if (served.length === 0) return outdated;
  await destination.write(served, modelKey);
  return destination.findOutdated(outdated, modelKey);
}

const listOtherGuids = ({ earlierItemGuid, twinItemGuid }: SemanticTextRecord): string[] =>
  [earlierItemGuid, twinItemGuid].filter((guid) => guid !== undefined);

const findSameText = (
  record: SemanticTextRecord,
  known: ReadonlyMap<string, EmbeddedText>,
): EmbeddedText | undefined => {
  const contentHash = shortContentHash(record.contentText);
  return listOtherGuids(record)
    .map((guid) => known.get(guid))
    .find((other) => other?.contentHash === contentHash);
};
