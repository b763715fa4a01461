import type { SemanticTextRecord } from "../../vectors/workers/semantic-vector-record.ts";

/** A block whose id is its text. */
export function textRecord(text: string): SemanticTextRecord {
  return {
    itemGuid: `item-${text}`,
    canonicalGuid: text,
    canonicalTable: "blocks",
    collectionKey: "blocks.text.768",
    representation: "composed",
    contentText: text,
  };
}
