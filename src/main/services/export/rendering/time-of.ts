import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import { EntityType } from "../../../features/import-v2/shared/vocabulary/entity-type.ts";
import { firstText, type ProjectionRootMetadata } from "./projection/projection-metadata.ts";

/** When a message or a post was written, as the import has told. */
export function timeOf(metadata: PlainRecord | null | undefined): string | undefined {
  const { entity } = metadata ?? {};
  const properties = isRecord(entity) && isRecord(entity.properties) ? entity.properties : {};
  const time = new Date(typeof properties.timestamp === "string" ? properties.timestamp : Number.NaN);
  // Imports write the beginning of 1970 for a time that nobody knows.
  return time.getTime() ? time.toUTCString() : undefined;
}

/**
 * Among people, it matters when something was said. An assistant answers at once. Passages of a recording tell how much
 * later than its beginning they are.
 */
export function timeOfTurn({ entityType, raw, processedData }: ProjectionRootMetadata): string | undefined {
  if (entityType === EntityType.Message) return timeOf(raw);
  return firstText(processedData.speaker) && firstText(processedData.timestamp);
}
