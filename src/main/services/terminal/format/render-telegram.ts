/*
 * Turns a Markdown tree into text for Telegram by walking it recursively. Each node is rendered
 * with a `Place`, which carries the options and what surrounds the node: open marks, indentation,
 * and whether a quotation may start. The same walk gives MarkdownV2 or plain text, depending on
 * the options. List markers aren't worked out here but read from each item's `data`, where they
 * must have been put beforehand.
 */
import type { BlockContent, DefinitionContent, List, ListItem, Nodes, PhrasingContent, Table } from "mdast";

export interface TelegramRendering {
  /** Whether the marks of bold text, code, links and the like are written. */
  readonly preserveEntities: boolean;
  readonly escapeSpecialChars: boolean;
  readonly preserveNewlines: boolean;
}

/**
 * Handed down and copied for each change, never altered, so what holds inside one node doesn't
 * reach its siblings.
 */
interface Place {
  readonly rendering: TelegramRendering;
  /** The marks that are open: Telegram takes a second one of a kind for the end of the first. */
  readonly marks: string;
  /** Where a quotation can't start: within another one, and behind the marker of a list. */
  readonly isQuotable: boolean;
  readonly indent: string;
}

declare module "mdast" {
  interface ListItemData {
    /** What stands before the item; empty in the later parts of an item that was cut. */
    marker?: string;
  }
}

const SPECIAL_IN_TEXT = /[_*[\]()~>#+\-=|{}.!`\\]/g;
/**
 * Inside code only these two are escaped; other signs stay as they are, as in `a.b*c`.
 */
const SPECIAL_IN_CODE = /[`\\]/g;
const SPECIAL_IN_ADDRESS = /[)\\]/g;
const INDENT = "  ";

export function renderTelegram(node: Nodes, rendering: TelegramRendering): string {
  return render(node, { rendering, marks: "", isQuotable: true, indent: "" });
}

function render(node: Nodes, place: Place): string {
  switch (node.type) {
    case "root":
      return renderBlocks(node.children, place, "\n\n");
    case "text":
      return writeText(
        place.rendering.preserveNewlines ? node.value : node.value.replaceAll("\n", " "),
        place,
      );
    case "strong":
    case "heading":
      return mark("*", node.children, place);
    case "emphasis":
      return mark("_", node.children, place);
    case "delete":
      return mark("~", node.children, place);
    case "inlineCode":
      return place.rendering.preserveEntities ? `\`${escapeCode(node.value, place)}\`` : node.value;
    case "code":
      return place.rendering.preserveEntities
        ? `\`\`\`${node.lang ?? ""}\n${escapeCode(node.value, place)}\n\`\`\``
        : node.value;
    case "link":
      return renderLink(node.url, node.children, place);
    case "definition":
      return "";
    case "blockquote":
      return renderQuotation(node.children, place);
    case "list":
      return renderList(node, place);
    case "table":
      return renderTable(node, place);
    case "break":
      return "\n";
    case "thematicBreak":
      return "\n\n";
    default:
      // Paragraphs come through here and are simply their children in a row. Nodes without
      // children, such as pictures, give nothing.
      return "children" in node ? renderInline(node.children, place) : "";
  }
}

const renderInline = (nodes: readonly Nodes[], place: Place): string =>
  nodes.map((node) => render(node, place)).join("");

/**
 * Blank blocks are dropped before joining; otherwise a lone picture or a definition would leave a
 * doubled gap.
 */
function renderBlocks(nodes: readonly Nodes[], place: Place, separator: string): string {
  return nodes
    .map((node) => render(node, place))
    .filter((text) => text.trim() !== "")
    .join(separator);
}

function mark(sign: string, children: readonly PhrasingContent[], place: Place): string {
  // Headings and bold text share `*`, so `## 1. **Bold** and more` gets one pair around the whole
  // line.
  if (!place.rendering.preserveEntities || place.marks.includes(sign)) return renderInline(children, place);
  const text = renderInline(children, { ...place, marks: place.marks + sign });
  // Blank text gets no signs, as a pair with nothing between them would format nothing.
  return text.trim() === "" ? text : sign + text + sign;
}

function renderLink(url: string, children: readonly PhrasingContent[], place: Place): string {
  const text = renderInline(children, place);
  // A link with neither text nor address is taken as literal brackets, as in code that ends in
  // `[]()`.
  if (!url) return text || writeText("[]()", place);
  if (place.rendering.preserveEntities) return `[${text}](${url.replace(SPECIAL_IN_ADDRESS, "\\$&")})`;
  // A bare address is its own text and isn't written twice.
  return text === url ? text : `${text} (${url})`;
}

// Telegram would show the signs before the lines of a code block as a part of the code, so it stands by itself.
function renderQuotation(children: readonly (BlockContent | DefinitionContent)[], place: Place): string {
  if (!place.isQuotable || !place.rendering.preserveEntities) return renderBlocks(children, place, "\n\n");
  const inside = { ...place, isQuotable: false };
  return children
    .map((child) => {
      const text = render(child, inside);
      // With the `m` flag, `^` matches at the start of every line, so each line of the child gets
      // its sign.
      return child.type === "code" ? text : text.replace(/^/gm, ">");
    })
    .join("\n");
}

/**
 * An item without content is left out with its marker. The others keep their numbers, which don't
 * depend on the position here.
 */
function renderList(list: List, place: Place): string {
  return list.children
    .filter((item) => item.children.length > 0)
    .map((item) => renderItem(item, place))
    .join("\n");
}

function renderItem(item: ListItem, place: Place): string {
  const inside = { ...place, isQuotable: false, indent: place.indent + INDENT };
  const content = item.children.map((child, index) => {
    // The first paragraph follows the marker on its line. A nested list starts a new one even as
    // first child, because its items write their own indentation.
    const isOnNewLine = index > 0 || child.type === "list";
    return (isOnNewLine ? "\n" : "") + render(child, inside);
  });
  // The marker is escaped like other text: `3. ` becomes `3\. `.
  return place.indent + writeText(item.data?.marker ?? "", place) + content.join("");
}

/**
 * Written as lines of cells with an escaped ` | ` between them; columns aren't aligned, and the
 * header row looks like the others.
 */
function renderTable(table: Table, place: Place): string {
  return table.children
    .map((row) =>
      row.children.map((cell) => renderInline(cell.children, place)).join(writeText(" | ", place)),
    )
    .join("\n");
}

const writeText = (text: string, { rendering }: Place): string =>
  rendering.escapeSpecialChars ? text.replace(SPECIAL_IN_TEXT, "\\$&") : text;

const escapeCode = (text: string, { rendering }: Place): string =>
  rendering.escapeSpecialChars ? text.replace(SPECIAL_IN_CODE, "\\$&") : text;
