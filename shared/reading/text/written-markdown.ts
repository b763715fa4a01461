import { DATASOURCES, FORMER_DATASOURCES } from "../../datasources/datasources.ts";
import { withItemNumber } from "../../documents/item-number.ts";
import { filledTextOf, type PlainRecord, parseRecord, recordOf } from "../../values.ts";
import { attributesOf } from "../annotated-text.ts";
import { withoutChatgptSigns } from "../chatgpt-signs.ts";
import { isMarkup } from "../is-markup.ts";
import { CROSSED_OUT, signsOfRaised } from "./write-marks.ts";

const PLAIN_SOURCES: ReadonlySet<unknown> = new Set(
  [...DATASOURCES, ...FORMER_DATASOURCES]
    .filter(({ textFormat = "plain" }) => textFormat === "plain")
    .flatMap(({ id, aliases }) => [id, ...aliases]),
);
const UNTICKED_ITEM = /^([-*+]|\d+[.)]) (?!\[)/;
/** Code and escaped signs stay, whatever stands there. */
const TAG = /\\.|`[^`]*`|<sup>([^<]*)<\/sup>|<\/?(?:s|sub|sup)>/gs;

/**
 * The text of a block as it was written, with what stands beside it. Nothing for what was written otherwise than as
 * Markdown. Its `blocks` are those of the annotated text.
 */
export const writtenMarkdownOf = (
  content: string,
  metadata: PlainRecord,
  blocks: readonly PlainRecord[],
): string | undefined => readDocument(content, blocks) ?? readMarkdown(content, metadata);

/** A document that an assistant had a tool write, below its name: it stands in what the tool was given, which is JSON. */
function readDocument(content: string, [document = {}]: readonly PlainRecord[]): string | undefined {
  if (document.type !== "artifact") return undefined;
  const given = parseRecord(content);
  const text = filledTextOf(given?.content) ?? filledTextOf(given?.file_text);
  const title = filledTextOf(attributesOf(document).title);
  return text && [title && `**${title}**`, text.trimEnd()].filter(Boolean).join("\n\n");
}

function readMarkdown(content: string, metadata: PlainRecord): string | undefined {
  const { rawContent, markerType, isChecked, processed_data } = metadata;
  const { datasource, parserDatasource = datasource, contentType, blockType } = recordOf(processed_data);
  if (isMarkup(content, metadata)) return undefined;
  if (typeof rawContent === "string")
    return (blockType === "email-body" ? writeTags(rawContent) : rawContent).trimEnd();
  if (contentType === "raw" || PLAIN_SOURCES.has(parserDatasource)) return undefined;
  if (markerType === "checkbox") {
    return content.replace(UNTICKED_ITEM, `$1 [${isChecked === true ? "x" : " "}] `);
  }
  return datasource === "chatgpt" ? withoutChatgptSigns(content) : withItemNumber(content, metadata);
}

/** Mails were HTML. Their importer leaves tags in them where Markdown has no signs, or may not see them. */
const writeTags = (text: string): string =>
  text.replace(TAG, (found: string, raised: string | undefined) => {
    if (raised !== undefined) {
      const { open, close } = signsOfRaised(raised);
      return open + raised + close;
    }
    if (!found.startsWith("<")) return found;
    return found.endsWith("s>") ? CROSSED_OUT.open : "";
  });
