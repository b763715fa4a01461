import { DATASOURCES, FORMER_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import { isTypedText } from "./build-typed-text-tree.ts";
import { textDatasourceOf } from "./text-datasource.ts";

const MARKDOWN_SOURCES: ReadonlySet<string> = new Set(
  [...DATASOURCES, ...FORMER_DATASOURCES]
    .filter(({ textFormat = "plain" }) => textFormat !== "plain")
    .flatMap(({ id, aliases }) => [id, ...aliases]),
);

/**
 * Whether a text has its line ends because whoever wrote it wanted them. Only Markdown goes on in the next line: what was
 * HTML, in mails and notes of Evernote, has a line end where that had a break.
 */
export function meansLineEnds(metadata: PlainRecord, datasource: string): boolean {
  const { format, processed_data } = metadata;
  const isHtml = format === "enml" || (isRecord(processed_data) && processed_data.blockType === "email-body");
  return isHtml || isTypedText(metadata) || !MARKDOWN_SOURCES.has(textDatasourceOf(metadata) ?? datasource);
}
