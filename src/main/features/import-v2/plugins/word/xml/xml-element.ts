/** An element of a small XML tree. Names are without their prefixes, which each program chooses for itself. */
export interface XmlElement {
  readonly name: string;
  readonly attributes: Readonly<Record<string, string>>;
  readonly children: readonly XmlNode[];
}

export type XmlNode = XmlElement | string;

export function* elementsOf({ children }: XmlElement): Generator<XmlElement> {
  for (const child of children) {
    if (typeof child !== "string") yield child;
  }
}

export function childOf(element: XmlElement | undefined, name: string): XmlElement | undefined {
  return element?.children.find(
    (child): child is XmlElement => typeof child !== "string" && child.name === name,
  );
}

/** The first element of this name anywhere below another. */
export function findElement(element: XmlElement | undefined, name: string): XmlElement | undefined {
  if (!element) return undefined;
  for (const child of elementsOf(element)) {
    const found = child.name === name ? child : findElement(child, name);
    if (found) return found;
  }
  return undefined;
}

/** What most elements of a Word document have to say. */
export function settingOf(element: XmlElement | undefined, name: string): string {
  return childOf(element, name)?.attributes.val ?? "";
}

export function textOf(node: XmlNode): string {
  return typeof node === "string" ? node : node.children.map(textOf).join("");
}
