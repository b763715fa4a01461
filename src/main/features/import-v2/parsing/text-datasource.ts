import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";

/** In its texts, no sign is markup. */
export const PLAIN_TEXT_DATASOURCE = "plain-text";

/** Importers that nest documents of another kind below their own blocks name the data source that fits the text. */
export function textDatasourceOf({ processed_data }: PlainRecord): string | undefined {
  if (!isRecord(processed_data)) return undefined;
  if (processed_data.contentType === "raw") return PLAIN_TEXT_DATASOURCE;
  const { parserDatasource } = processed_data;
  return typeof parserDatasource === "string" && parserDatasource ? parserDatasource : undefined;
}
