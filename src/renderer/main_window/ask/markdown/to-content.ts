/*
 * Translates markdown syntax nodes into the block and mark elements that the window draws.
 * `toContent` and `toContentNodes` call each other down the tree, and a node can become several
 * content nodes or none, so results are flattened at each level. Text goes through `splitText`,
 * which cuts out citations and block tokens as mentions. Link addresses and footnote numbers come
 * from the `Definitions` that the caller collected beforehand.
 */
import type { Definition, Nodes, PhrasingContent, RootContent } from "mdast";
import { BLOCK_TOKEN, CITATIONS, handlesIn } from "../../../../../shared/agent/citations.ts";
import type { ContentElement, ContentNode } from "../../content/content-tree.ts";

/** What a text refers to by names. */
export interface Definitions {
  readonly links: ReadonlyMap<string, Definition>;
  /** As in a book, footnotes are counted in the order in which the text refers to them. */
  readonly footnotes: ReadonlyMap<string, number>;
}

/**
 * Matches an entry's address with or without a vault part and captures the number at its end, so
 * "block/7" gives "7". It is anchored at both ends; an address with anything more is an ordinary
 * link.
 */
const BLOCK_LINK = /^kestrune:\/\/(?:vault\/[^/]+\/)?block\/(\d+)$/;
const LINE_BREAK = /^<br\s*\/?>$/i;

/** The syntax tree of a markdown text as the content that the window draws. */
export function toContent(nodes: readonly Nodes[], definitions: Definitions): ContentNode[] {
  return nodes.flatMap((node) => toContentNodes(node as RootContent, definitions));
}

function toContentNodes(node: RootContent | PhrasingContent, definitions: Definitions): ContentNode[] {
  // A function, so that children are converted only in the cases that use them.
  const inside = () => ("children" in node ? toContent(node.children, definitions) : []);
  switch (node.type) {
    case "text":
      // Only text nodes are searched for citations. Code and formulas pass their value on
      // unchanged, so "[S1]" inside code stays as it is written.
      return splitText(node.value);
    case "paragraph":
      return [block("paragraph", {}, inside())];
    case "heading":
      return [block("heading", { level: node.depth }, inside())];
    case "blockquote":
      return [block("blockquote", {}, inside())];
    case "list": {
      const attributes = { order: node.start ?? undefined, isLoose: node.spread === true };
      return [block(node.ordered ? "ordered_list" : "bullet_list", attributes, inside())];
    }
    case "listItem": {
      // An unticked task has `checked` false, while a plain item has no boolean there. Testing for
      // truth alone would turn unticked tasks into plain items.
      const isTask = typeof node.checked === "boolean";
      const task = { markerType: "checkbox", isChecked: node.checked === true };
      return [block("list_item", isTask ? task : {}, inside())];
    }
    case "code":
      return [block("fence", { info: node.lang ?? "" }, [node.value])];
    case "thematicBreak":
      return [block("thematic_break", {}, [])];
    case "table":
      // `map` hands the whole list of rows to `fillRow` as its third argument, which is how it
      // gets at the first row.
      return [block("table", { align: node.align ?? [], hasHeaders: true }, inside().map(fillRow))];
    case "tableRow":
      return [block("table_row", {}, inside())];
    case "tableCell":
      return [block("table_cell", {}, inside())];
    case "strong":
    case "emphasis":
    case "delete":
      return [mark(node.type, {}, inside())];
    case "inlineCode":
      return [mark("code_inline", {}, [node.value])];
    case "formula":
      return [mark("formula", {}, [node.value])];
    case "break":
      return ["\n"];
    case "link":
      return [toLink(node.url, inside())];
    case "linkReference": {
      // Without a known address, the words of the link are still shown, just not as a link.
      const url = definitions.links.get(node.identifier)?.url;
      return url ? [toLink(url, inside())] : inside();
    }
    case "image":
      // Whoever writes an answer could learn from the request for a picture that it was read, and what it holds.
      return [toLink(node.url, [node.alt || "Picture"])];
    case "html":
      // Other HTML is passed on as a plain string, so its tags appear as text and do not become
      // elements.
      return [LINE_BREAK.test(node.value) ? "\n" : node.value];
    case "footnoteReference":
      return [mark("superscript", {}, [`${definitions.footnotes.get(node.identifier)}`])];
    case "footnoteDefinition": {
      // Numbers start at 1, so a missing order means that nothing refers to the note; its content
      // is then drawn without a number. Otherwise each note is a list of its own with one item,
      // starting at the note's number.
      const order = definitions.footnotes.get(node.identifier);
      return order ? [block("ordered_list", { order }, [block("list_item", {}, inside())])] : inside();
    }
    default:
      // Definitions end up here, among others: they draw nothing themselves, as their addresses
      // are already in `definitions.links`.
      return [];
  }
}

function toLink(url: string, children: ContentNode[]): ContentElement {
  const blockId = BLOCK_LINK.exec(url)?.[1];
  return blockId ? mark("entry_mention", { blockId }, children) : mark("link", { url }, children);
}

/** A row may have fewer cells than the first, such as one that is still being written. */
function fillRow(row: ContentNode, _index: number, [first]: readonly ContentNode[]): ContentNode {
  if (typeof row === "string" || typeof first !== "object") return row;
  // With two cells in the first row and one in this row, one empty cell is added. A longer row
  // keeps all its cells.
  const missing = Math.max(0, first.children.length - row.children.length);
  const cells = Array.from({ length: missing }, () => block("table_cell", {}, []));
  return { ...row, children: [...row.children, ...cells] };
}

function splitText(text: string): ContentNode[] {
  // The two searches run one after the other, so their matches must be sorted by place before the
  // loop, which only moves forward through the text.
  const places = [...text.matchAll(CITATIONS), ...text.matchAll(BLOCK_TOKEN)];
  const nodes: ContentNode[] = [];
  let position = 0;
  for (const { 0: written, 1: named = "", index } of places.sort((one, other) => one.index - other.index)) {
    // Two matches side by side leave no empty string between them.
    if (index > position) nodes.push(text.slice(position, index));
    // A block token gives one mention without children, since the text holds only its number. A
    // citation gives one mention for each handle, with the handle as its text: "[S1, N2]" becomes
    // S1 and N2, and the brackets and comma are dropped.
    if (written.startsWith("{{")) nodes.push(mark("entry_mention", { blockId: named }, []));
    else for (const handle of handlesIn(named)) nodes.push(mark("entry_mention", { handle }, [handle]));
    position = index + written.length;
  }
  if (position < text.length) nodes.push(text.slice(position));
  return nodes;
}

const block = (
  type: string,
  attributes: ContentElement["attributes"],
  children: ContentNode[],
): ContentElement => ({ kind: "block", type, attributes, children });

const mark = (
  type: string,
  attributes: ContentElement["attributes"],
  children: ContentNode[],
): ContentElement => ({ kind: "mark", type, attributes, children });
