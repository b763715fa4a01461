import { SaxesParser } from "saxes";
import type { XmlElement, XmlNode } from "./xml-element.ts";

type OpenElement = XmlElement & { readonly children: XmlNode[] };

const NO_CHILDREN: readonly XmlNode[] = Object.freeze([]);
const NO_ATTRIBUTES = Object.freeze({});
/** More than the longest books need, and less than the memory holds. */
const MAX_ELEMENTS = 3_000_000;
/** A person nests some ten tables at most, and whoever walks a tree needs room on the stack for each level. */
const MAX_DEPTH = 500;

/** The elements with these names and all that lies in them, in their order; of those within each other the outer ones. */
export function readXmlElements(xml: string, names: readonly string[]): XmlElement[] {
  const found: XmlElement[] = [];
  scanXml(
    xml,
    (name) => names.includes(name),
    (element) => found.push(element),
  );
  return found;
}

/**
 * Hands over one element after the other as a tree of its own, so that a large document is never in memory as a whole.
 * `isWanted` sees the names of the elements that lie in no wanted one.
 */
export function scanXml(
  xml: string,
  isWanted: (name: string, parent: string | undefined) => boolean,
  take: (element: XmlElement) => void,
): void {
  if (!xml.trim()) return;
  const parser = new SaxesParser();
  const open: OpenElement[] = [];
  const path: string[] = [];
  let count = 0;
  parser.on("opentag", ({ name: fullName, attributes, isSelfClosing }) => {
    const name = withoutPrefix(fullName);
    count += 1;
    if (count > MAX_ELEMENTS) throw new Error(`The document has more than ${MAX_ELEMENTS} elements`);
    if (path.length === MAX_DEPTH) throw new Error("The document is nested too deeply");
    const parent = open.at(-1);
    if (parent || isWanted(name, path.at(-1))) {
      const children = isSelfClosing ? (NO_CHILDREN as XmlNode[]) : [];
      const element = { name, attributes: withoutPrefixes(attributes as Record<string, string>), children };
      parent?.children.push(element);
      open.push(element);
    }
    path.push(name);
  });
  const addText = (text: string) => void open.at(-1)?.children.push(text);
  parser.on("text", addText);
  parser.on("cdata", addText);
  parser.on("closetag", () => {
    path.pop();
    const element = open.pop();
    if (element && open.length === 0) take(element);
  });
  parser.on("error", (error) => {
    throw error;
  });
  parser.write(xml).close();
}

function withoutPrefix(name: string): string {
  return name.slice(name.indexOf(":") + 1);
}

function withoutPrefixes(attributes: Readonly<Record<string, string>>): XmlElement["attributes"] {
  let plain: Record<string, string> | undefined;
  for (const name in attributes) {
    // They say who changed a text when.
    if (name.startsWith("w:rsid") || name.startsWith("xmlns")) continue;
    plain ??= {};
    plain[withoutPrefix(name)] = attributes[name]!;
  }
  return plain ?? NO_ATTRIBUTES;
}
