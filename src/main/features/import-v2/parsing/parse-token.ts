import type { AnnotationRecord } from "./annotation-record.ts";

export const PARSE_TOKEN_TYPE = "-atjson-parse-token";

/** Covers the marker at `start`, which the stored text replaces with markers of its own. */
export function parseToken(start: number, reason: string): AnnotationRecord {
  return { type: PARSE_TOKEN_TYPE, start, end: start + 1, attributes: { reason } };
}
