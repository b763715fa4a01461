import type { SourceSchemaDetection } from "../../framework/source-schema-detection.ts";

/** How versions of other programs' databases are told apart. */
export const DETECTION_METHOD = "sqlite-schema-probe";

/** For a database that can be read but has a schema that we don't know. */
export function buildUnknownFutureDetection(family: string): SourceSchemaDetection {
  return { family, version: "unknown-future", confidence: 0, method: DETECTION_METHOD, compatible: false };
}
