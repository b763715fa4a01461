import type { PlainRecord } from "../../../../shared/values.ts";
import { maskSecrets } from "../../libs/mask-secrets.ts";

/** Longer payloads, in characters of JSON, would slow down every list and search of events. */
const INLINE_LIMIT_CHARS = 16_384;
const KEPT_TEXT_CHARS = 200;
const PREVIEW_CHARS = 2_000;

/** Stands in the place of a payload that lies in `event_blobs`, beside the short members of the payload. */
export interface BlobStub extends PlainRecord {
  readonly blobSeq: number;
  readonly size: number;
}

/** What is left of a payload for which there is no other place, beside its short members. */
export interface TruncatedEventData extends PlainRecord {
  readonly truncated: true;
  readonly size: number;
  readonly preview: string;
}

export function isInline(json: string): boolean {
  return json.length < INLINE_LIMIT_CHARS;
}

/** Both give JSON text. */
export function toBlobStub(payload: PlainRecord, json: string, blobSeq: number): string {
  return toMaskedJson({ ...shortMembersOf(payload), blobSeq, size: json.length } satisfies BlobStub);
}

export function toTruncatedEventData(payload: PlainRecord, json: string): string {
  const preview = json.slice(0, PREVIEW_CHARS);
  return toMaskedJson({
    ...shortMembersOf(payload),
    truncated: true,
    size: json.length,
    preview,
  } satisfies TruncatedEventData);
}

function toMaskedJson(data: PlainRecord): string {
  return maskSecrets(JSON.stringify(data));
}

// By these an event is filtered and recognised, however large the rest is.
function shortMembersOf(payload: PlainRecord): PlainRecord {
  const members = Object.entries(payload).flatMap(([key, value]) => {
    if (isShort(value)) return [[key, value]];
    const threadId =
      key === "receipt" || key === "context" ? (value as PlainRecord | null)?.threadId : undefined;
    return isShort(threadId) ? [[key, { threadId }]] : [];
  });
  return Object.fromEntries(members);
}

function isShort(value: unknown): boolean {
  return (
    typeof value === "number" ||
    typeof value === "boolean" ||
    (typeof value === "string" && value.length <= KEPT_TEXT_CHARS)
  );
}
