import { DATASOURCES, FORMER_DATASOURCES } from "../datasources/datasources.ts";
import { withItemNumber } from "../documents/item-number.ts";
import { type PlainRecord, recordOf } from "../values.ts";
import { withoutChatgptSigns } from "./chatgpt-signs.ts";
import { isMarkup } from "./is-markup.ts";

const PLAIN_SOURCES: ReadonlySet<unknown> = new Set(
  [...DATASOURCES, ...FORMER_DATASOURCES]
    .filter(({ textFormat = "plain" }) => textFormat === "plain")
    .flatMap(({ id, aliases }) => [id, ...aliases]),
);
const UNTICKED_ITEM = /^([-*+]|\d+[.)]) (?!\[)/;

/** The text of a block as it was written, with what stands beside it. Nothing for what was written otherwise than as Markdown. */
export function writtenMarkdownOf(content: string, metadata: PlainRecord): string | undefined {
  const { rawContent, markerType, isChecked, processed_data } = metadata;
  const { datasource, parserDatasource = datasource, contentType, blockType } = recordOf(processed_data);
  if (isMarkup(content, metadata)) return undefined;
  // Of a mail, its importer wrote that: the mail itself was HTML.
  if (typeof rawContent === "string") return blockType === "email-body" ? undefined : rawContent.trimEnd();
  if (contentType === "raw" || PLAIN_SOURCES.has(parserDatasource)) return undefined;
  if (markerType === "checkbox") {
    return content.replace(UNTICKED_ITEM, `$1 [${isChecked === true ? "x" : " "}] `);
  }
  return datasource === "chatgpt" ? withoutChatgptSigns(content) : withItemNumber(content, metadata);
}
