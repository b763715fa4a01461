/*
 * Builds the properties of a block that is neither the note itself nor a task group. What concerns
 * the whole content, such as word count and checkboxes, comes from the gathered facts; what
 * concerns the structure is read from the node after withoutFormats.
 */
import type { EnexNote } from "../../enex/enex-note.ts";
import type { DetectedBlock } from "../blocks/detected-block.ts";
import { isCodeBlock, withoutFormats } from "../blocks/visual-styling.ts";
import { childrenOf, type EnmlElement, type EnmlNode, styleOf } from "../enml-node.ts";
import type { BlockFacts } from "./block-facts.ts";
import { toISO8601 } from "./component-entities.ts";

type Properties = Record<string, unknown>;

export function buildBlockProperties(
  { node, structureType }: DetectedBlock,
  { data }: EnexNote,
  { flags, words, hasUncheckedBox }: BlockFacts,
): Properties {
  return {
    platform: "evernote",
    content_type: structureType,
    created_at: toISO8601(data.created),
    word_count: words.count,
    ...(flags.hasCheckbox && { has_checkbox: true, checkbox_checked: !hasUncheckedBox }),
    ...(flags.hasEncrypted && { is_encrypted: true }),
    ...getStructureProperties(withoutFormats(node)),
  };
}

export function getStructureProperties(node: EnmlNode): Properties {
  if (node.type !== "enmlElement") return {};
  // The digit in the name is the level: h2 gives 2. The title joins the text of all descendants,
  // so an "A " followed by an italic "b" becomes "A b".
  if (/^h[1-6]$/.test(node.name))
    return { heading_level: Number(node.name[1]), title: extractText(node).trim() };
  if (node.name === "ul") return { list_type: "unordered" };
  if (node.name === "ol") return { list_type: "ordered" };
  if (node.name === "pre" || isCodeBlock(node)) return { language: detectCodeLanguage(node) };
  return node.name === "table" ? { table_data: extractTableData(node) } : {};
}

/**
 * Counts rows that stand directly in the table, a thead or a tbody; the widest row gives the
 * columns. A first row of two th cells and a tbody row of one td give 2 rows, 2 columns and a
 * header.
 */
export function extractTableData(table: EnmlElement) {
  let rows = 0;
  let columns = 0;
  let hasHeader = false;
  const countRow = (row: EnmlElement) => {
    rows += 1;
    columns = Math.max(columns, childElements(row, "td", "th").length);
  };
  for (const part of childElements(table, "thead", "tbody", "tr")) {
    if (part.name === "tr") {
      // Only the first row can be a header by its cells; later th cells, as in row titles, change
      // nothing.
      if (rows === 0) hasHeader = childElements(part, "th").length > 0;
      countRow(part);
    } else {
      hasHeader ||= part.name === "thead";
      childElements(part, "tr").forEach(countRow);
    }
  }
  return { rows, columns, hasHeader };
}

function childElements({ children }: EnmlElement, ...names: readonly string[]): EnmlElement[] {
  return children.filter((child) => child.type === "enmlElement").filter(({ name }) => names.includes(name));
}

const detectCodeLanguage = (code: EnmlElement): string | undefined =>
  /--en-codeblockLanguage:\s*([^;]+)/.exec(styleOf(code))?.[1]?.trim();

const extractText = (node: EnmlNode): string =>
  node.type === "enmlText" ? node.value : childrenOf(node).map(extractText).join("");
