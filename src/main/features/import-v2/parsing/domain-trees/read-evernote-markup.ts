import type { EnmlNode } from "./enml-node.ts";

const CODE = /-en-codeblock: ?true/;
const CODE_LANGUAGE = /--en-codeblockLanguage: ?(\w+)/;
const LISTS: ReadonlySet<string | undefined> = new Set(["ul", "ol"]);
const LINES: ReadonlySet<string | undefined> = new Set(["div", "p", "li"]);
const OTHER_BLOCKS: ReadonlySet<string | undefined> = new Set(["table", "pre", "blockquote", "hr"]);
/** They stand apart from the text around them, as paragraphs do. */
const PARAGRAPHS: ReadonlySet<string | undefined> = new Set([
  "dl",
  "dt",
  "dd",
  "center",
  "address",
  "caption",
]);
/** Styles that mean what an element would say. */
const STYLED_FORMATS: readonly (readonly [RegExp, string])[] = [
  [/text-decoration[^;]*line-through/, "s"],
  [/text-decoration[^;]*underline/, "u"],
  [/font-weight: ?(?:bold|[6-9]00)/, "strong"],
  [/font-style: ?italic/, "em"],
  [/-(?:en|evernote)-highlight:/, "mark"],
];

/** Gives what only Evernote understands the elements by which everybody knows it. */
export const readEvernoteMarkup = (node: EnmlNode): EnmlNode => listTasks([readNode(node)])[0]!;

function readNode(node: EnmlNode): EnmlNode {
  const { name, children, attributes = {} } = node;
  // Else the last word of a line and the first of the next one would be one word, to searches for instance.
  if (name === "br") return textNode("\n");
  // The text of secrets is a cipher.
  if (name === "en-crypt") return { ...node, children: [] };
  if (!children) return node;
  if (PARAGRAPHS.has(name)) return readNode({ ...node, name: "div" });
  const style = typeof attributes.style === "string" ? attributes.style : "";
  if (name === "div" && CODE.test(style)) return toCodeBlock(node, style);
  const isItem = name === "li" || (LINES.has(name) && isCheckbox(children[0]));
  const parts = divideChecklist(children);
  const readChildren = (isItem ? keepLineBreaks(parts) : parts).map(readNode);
  const [task] = readChildren;
  if (name === "li" && readChildren.length === 1 && task!.name === "li") return task!;
  const read = { ...node, children: LISTS.has(name) ? readChildren : listTasks(readChildren) };
  if (name === "span") return addFormats(read, style);
  return LINES.has(name) ? toTask(read) : read;
}

/** In old notes, line breaks divide the tasks of a list. */
function divideChecklist(nodes: readonly EnmlNode[]): readonly EnmlNode[] {
  const lines: EnmlNode[][] = [[]];
  for (const node of nodes) {
    if (node.name === "br") lines.push([]);
    else if (lines.at(-1)!.length > 0 || !isBlankText(node)) lines.at(-1)!.push(node);
  }
  if (!lines.slice(1).some(([first]) => isCheckbox(first))) return nodes;
  const written = lines.filter((line) => line.length > 0);
  return written.map((children) => ({ type: "enmlElement", name: "div", children }));
}

/** Only in a paragraph of its own does the text of an item keep them. */
function keepLineBreaks(nodes: readonly EnmlNode[]): readonly EnmlNode[] {
  const start = isCheckbox(nodes[0]) ? 1 : 0;
  const block = nodes.findIndex(isBlock);
  const end = block < 0 ? nodes.length : block;
  const text = nodes.slice(start, end);
  if (!text.slice(0, -1).some(({ name }) => name === "br")) return nodes;
  return [
    ...nodes.slice(0, start),
    { type: "enmlElement", name: "div", children: text },
    ...nodes.slice(end),
  ];
}

const isBlock = ({ name }: EnmlNode): boolean => LISTS.has(name) || LINES.has(name) || OTHER_BLOCKS.has(name);

const isBlankText = ({ value }: EnmlNode): boolean => value?.trim() === "";

/** A line that begins with its only checkbox is a task. */
function toTask(line: EnmlNode): EnmlNode {
  const [box, ...rest] = line.children!;
  if (!isCheckbox(box) || rest.some(isCheckbox)) return line;
  const isChecked = String(box!.attributes?.checked) === "true";
  return { ...line, name: "li", attributes: { style: `--en-checked:${isChecked}` }, children: rest };
}

/** Items that stand in no list become one with those beside them. */
function listTasks(nodes: readonly EnmlNode[]): EnmlNode[] {
  const listed: EnmlNode[] = [];
  let items: EnmlNode[] | undefined;
  for (const node of nodes) {
    if (node.name !== "li") {
      listed.push(node);
      items = undefined;
    } else if (items) items.push(node);
    else {
      items = [node];
      listed.push({ type: "enmlElement", name: "ul", children: items });
    }
  }
  return listed;
}

const isCheckbox = (node: EnmlNode | undefined): boolean => node?.name === "en-todo";

function addFormats(node: EnmlNode, style: string): EnmlNode {
  return STYLED_FORMATS.filter(([pattern]) => pattern.test(style)).reduce<EnmlNode>(
    (inner, [, name]) => ({ type: "enmlElement", name, children: [inner] }),
    node,
  );
}

function toCodeBlock(node: EnmlNode, style: string): EnmlNode {
  const [, language] = CODE_LANGUAGE.exec(style) ?? [];
  const lines = [""];
  writeCode(node, lines);
  if (lines.at(-1) === "") lines.pop();
  return {
    type: "enmlElement",
    name: "pre",
    ...(language && { attributes: { class: `language-${language}` } }),
    children: [textNode(lines.join("\n"))],
  };
}

/** Each line of code is a `div`. */
function writeCode({ children = [] }: EnmlNode, lines: string[]): void {
  for (const child of children) {
    const isLine = child.name === "div";
    if (isLine && lines.at(-1) !== "") lines.push("");
    if (child.name === "br") lines.push("");
    else if (child.type === "enmlText") lines[lines.length - 1] += child.value ?? "";
    else writeCode(child, lines);
    if (isLine && lines.at(-1) !== "") lines.push("");
  }
}

const textNode = (value: string): EnmlNode => ({ type: "enmlText", value });
