import { isRecord, type PlainRecord, parseRecord } from "../../../../../../shared/values.ts";

/** What the import has told of a block. */
export interface ProjectionRootMetadata {
  readonly raw: PlainRecord | null;
  /** From general to specific, such as "chat", "turn", "message", "user". */
  readonly shape: readonly string[];
  readonly entityType?: string | undefined;
  readonly processedData: PlainRecord;
  readonly datasource?: string | undefined;
  readonly blockType?: string | undefined;
}

export const parseProjectionMetadata = (json: string | null): ProjectionRootMetadata =>
  describeMetadata(parseRecord(json));

export function describeMetadata(raw: PlainRecord | null = null): ProjectionRootMetadata {
  const { shape, entity, datasource, blockType, processed_data } = raw ?? {};
  const processedData = isRecord(processed_data) ? processed_data : {};
  return {
    raw,
    shape: Array.isArray(shape) ? shape.filter((part) => typeof part === "string") : [],
    entityType: isRecord(entity) ? firstText(entity.type) : firstText(entity),
    processedData,
    datasource: firstText(processedData.datasource, datasource),
    blockType: firstText(processedData.blockType, processedData.block_type, blockType),
  };
}

/** The first of these that is a text and not blank. */
export function firstText(...values: readonly unknown[]): string | undefined {
  return values.find((value): value is string => typeof value === "string" && value.trim() !== "");
}
