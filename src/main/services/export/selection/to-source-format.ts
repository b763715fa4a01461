import { parseRecord } from "../../../../../shared/values.ts";

const NATIVE_FORMAT = "kestrune";

/** The format that the content of a datasource came in. */
export function toSourceFormat({ name, metadata }: { name: string | null; metadata: string | null }): string {
  const { sourceFormat } = parseRecord(metadata) ?? {};
  const stated = typeof sourceFormat === "string" && sourceFormat;
  return stated || name || NATIVE_FORMAT;
}
