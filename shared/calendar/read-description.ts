import type { Element, Root } from "hast";
import { toText } from "hast-util-to-text";
import { visit } from "unist-util-visit";
import { type AnnotatedText, BLOCK_MARKER } from "../reading/annotated-text.ts";
import type { PlainRecord } from "../values.ts";

const MARKUP =
  /<(?:a|b|br|del|div|em|font|h[1-6]|html|i|li|ol|p|pre|s|span|strike|strong|table|u|ul)\b[^<>]*>/i;
const CROSSED_OUT: readonly string[] = ["s", "del", "strike"];
const LINES: readonly string[] = ["p", "div"];
const BEGINS_NOTE = "\u0001";
const ENDS_NOTE = "\u0002";
// biome-ignore lint/suspicious/noControlCharactersInRegex: those above.
const NOTE = /\u0001(\d+)\u0002/g;
// biome-ignore lint/suspicious/noControlCharactersInRegex: as well, and the marker of blocks.
const SIGNS = /[\u0001\u0002\uFFFC]/g;

/**
 * The description of an appointment with its links, and with what is crossed out. Some calendars write it as HTML, others
 * as plain text. Parsers of HTML are large, so that each reader brings the one that it has.
 */
export function readDescription(description: string, parse: (html: string) => Root): AnnotatedText {
  const written = description.replace(SIGNS, "");
  if (!MARKUP.test(written)) return toParagraph(written, []);
  const tree = parse(written);
  const marks = noteMarks(tree);
  const places = marks.map((): number[] => []);
  let text = "";
  let from = 0;
  const noted = toText(tree).trim();
  for (const { 0: note, 1: number, index } of noted.matchAll(NOTE)) {
    text += noted.slice(from, index);
    from = index + note.length;
    places[Number(number)]?.push(BLOCK_MARKER.length + text.length);
  }
  const placed = marks.flatMap((mark, number) => {
    const [start, end] = places[number]!;
    // Of what is hidden, there is nothing in the text.
    return end === undefined ? [] : { ...mark, range: `[${start}..${end})` };
  });
  return toParagraph(text + noted.slice(from), placed);
}

/** Puts the number of each mark before and behind its words, since only the text as a whole tells their places. */
function noteMarks(tree: Root): PlainRecord[] {
  const marks: PlainRecord[] = [];
  visit(tree, "element", (element, _index, parent) => {
    if (element.tagName === "li") beginItem(element, parent);
    const mark = markOf(element);
    if (!mark) return;
    const note = { type: "text", value: BEGINS_NOTE + marks.length + ENDS_NOTE } as const;
    element.children = [note, ...element.children, note];
    marks.push(mark);
  });
  return marks;
}

/** Writes the sign of the item into the line that it begins. */
function beginItem(item: Element, list: Root | Element | undefined): void {
  const first = item.children.find((child) => child.type !== "text" || child.value.trim() !== "");
  const line = first?.type === "element" && LINES.includes(first.tagName) ? first : item;
  line.children = [{ type: "text", value: signOf(item, list) }, ...line.children];
}

function signOf(item: Element, list: Root | Element | undefined): string {
  if (list?.type !== "element" || list.tagName !== "ol") return "- ";
  const items = list.children.filter((child) => child.type === "element" && child.tagName === "li");
  return `${(Number(list.properties.start) || 1) + items.indexOf(item)}. `;
}

function markOf({ tagName, properties: { href } }: Element): PlainRecord | undefined {
  if (CROSSED_OUT.includes(tagName)) return { type: "delete", attributes: {} };
  return tagName === "a" && href ? { type: "link", attributes: { url: String(href) } } : undefined;
}

const toParagraph = (text: string, marks: readonly PlainRecord[]): AnnotatedText => ({
  text: BLOCK_MARKER + text,
  blocks: [{ type: "paragraph", parents: [], attributes: {} }],
  marks,
});
