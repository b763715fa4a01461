import type { EnmlNode } from "./enml-node.ts";

const CODE = /-en-codeblock: ?true/;
const CODE_LANGUAGE = /--en-codeblockLanguage: ?(\w+)/;
/** Styles that mean what an element would say. */
const STYLED_FORMATS: readonly (readonly [RegExp, string])[] = [
  [/text-decoration[^;]*line-through/, "s"],
  [/text-decoration[^;]*underline/, "u"],
  [/font-weight: ?(?:bold|[6-9]00)/, "strong"],
  [/font-style: ?italic/, "em"],
  [/-(?:en|evernote)-highlight:/, "mark"],
];

/** Gives what only Evernote understands the elements by which everybody knows it. */
export function readEvernoteMarkup(node: EnmlNode): EnmlNode {
  const { name, children, attributes = {} } = node;
  // Else the last word of a line and the first of the next one would be one word, to searches for instance.
  if (name === "br") return textNode("\n");
  // The text of secrets is a cipher.
  if (name === "en-crypt") return { ...node, children: [] };
  if (!children) return node;
  const style = typeof attributes.style === "string" ? attributes.style : "";
  if (name === "div" && CODE.test(style)) return toCodeBlock(node, style);
  const read = { ...node, children: children.map(readEvernoteMarkup) };
  return name === "span" ? addFormats(read, style) : read;
}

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
