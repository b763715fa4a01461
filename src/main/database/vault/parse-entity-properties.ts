import { isRecord, type PlainRecord, parseRecord } from "../../../../shared/values.ts";

/** What the metadata of a block, which is JSON text or what was read from it, say of what it stands for. */
export function parseEntityProperties(metadata: unknown): PlainRecord | undefined {
  const record = typeof metadata === "string" ? parseRecord(metadata) : metadata;
  const entity = isRecord(record) ? record.entity : undefined;
  return isRecord(entity) && isRecord(entity.properties) ? entity.properties : undefined;
}
