import { type DatomReport, RoamEdnDatomReader } from "./roam-edn-datom-reader.ts";

export interface DatomCounts {
  datoms: number;
  inputBytes: number;
}

/** Reads the datoms of a backup piece by piece: it may be longer than any text can be. */
export async function readRoamDatoms(
  chunks: AsyncIterable<Uint8Array>,
  report: DatomReport,
): Promise<DatomCounts> {
  const counts = { datoms: 0, inputBytes: 0 };
  const reader = new RoamEdnDatomReader();
  let hasFoundDatoms = false;
  let hasMore = true;
  const seekDatoms = () => {
    reader.seekDatoms();
    return true;
  };
  const readDatom = () => reader.readDatom(report);

  const readOn = (isComplete: boolean) => {
    const attempt = (step: () => boolean) => (isComplete ? step() : reader.tryStep(step));
    hasFoundDatoms ||= attempt(seekDatoms) ?? false;
    while (hasFoundDatoms && hasMore) {
      const wasRead = attempt(readDatom);
      if (wasRead === undefined) return;
      hasMore = wasRead;
      if (wasRead) counts.datoms += 1;
    }
  };

  /** What was looked through without finding the end of a datom. */
  let unfinishedCount = 0;
  for await (const chunk of chunks) {
    counts.inputBytes += chunk.length;
    if (!hasMore) continue;
    reader.extend(chunk);
    // A long datom would otherwise be looked through again with each chunk.
    if (reader.unreadCount < unfinishedCount * 2) continue;
    readOn(false);
    unfinishedCount = reader.unreadCount;
  }
  readOn(true);
  return counts;
}
