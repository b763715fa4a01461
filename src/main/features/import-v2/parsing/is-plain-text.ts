import { DATASOURCES, FORMER_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import type { PlainRecord } from "../../../libs/parse-record.ts";
import { isTypedText } from "./build-typed-text-tree.ts";
import { textDatasourceOf } from "./text-datasource.ts";

/** Their texts are written in Markdown or something like it. */
const MARKUP_SOURCES: ReadonlySet<string> = new Set(
  [...DATASOURCES, ...FORMER_DATASOURCES]
    .filter(({ textFormat = "plain" }) => textFormat !== "plain")
    .flatMap(({ id, aliases }) => [id, ...aliases]),
);

/** Whether the text of a block is no markup, so that whoever wrote it meant each of its line ends. */
export function isPlainText(metadata: PlainRecord, datasource: string): boolean {
  if (isTypedText(metadata)) return true;
  return metadata.format !== "enml" && !MARKUP_SOURCES.has(textDatasourceOf(metadata) ?? datasource);
}
