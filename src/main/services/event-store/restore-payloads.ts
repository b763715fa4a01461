import type { EventBlobReader } from "./event-blob-reader.ts";
import type { QueryEventDto } from "./event-records.ts";

/** Of all payloads together, in characters. Those beyond it stay shortened. */
const MAX_RESTORED_CHARS = 1_000_000;

/** The events with the payloads that were too large to be stored with them. */
export function restorePayloads(
  events: readonly QueryEventDto[],
  blobReader: Pick<EventBlobReader, "getPayload"> | undefined,
): QueryEventDto[] {
  let restoredChars = 0;
  return events.map((event) => {
    const { blobSeq, size } = event.data;
    if (typeof blobSeq !== "number" || typeof size !== "number") return event;
    if (restoredChars + size > MAX_RESTORED_CHARS) return event;
    const data = blobReader?.getPayload(event.seq);
    if (!data) return event;
    restoredChars += size;
    return { ...event, data };
  });
}
