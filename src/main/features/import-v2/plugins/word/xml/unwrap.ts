import { childOf, elementsOf, findElement, type XmlElement } from "./xml-element.ts";

/** They only say more of what lies in them, which stands in their place. */
const WRAPPERS: ReadonlySet<string> = new Set([
  "smartTag",
  "customXml",
  "moveTo",
  "sdtContent",
  "dir",
  "bdo",
]);

/** What a wrapper stands around; nothing for an element that means something itself. */
export function contentOfWrapper(element: XmlElement): XmlElement | undefined {
  if (element.name === "sdt") return childOf(element, "sdtContent") ?? { ...element, children: [] };
  if (element.name === "AlternateContent") return shownAlternative(element);
  return WRAPPERS.has(element.name) ? element : undefined;
}

/** The elements that stand in another one as a reader sees them. */
export function* unwrappedElements(parent: XmlElement): Generator<XmlElement> {
  for (const element of elementsOf(parent)) {
    const content = contentOfWrapper(element);
    if (content) yield* unwrappedElements(content);
    else yield element;
  }
}

/** A file may hold a drawing twice: as newer programs draw it, and for older ones. */
function shownAlternative(element: XmlElement): XmlElement {
  const choice = childOf(element, "Choice");
  const fallback = childOf(element, "Fallback");
  const isReadable = ["blip", "txbxContent", "t"].some((name) => findElement(choice, name));
  return (isReadable ? choice : (fallback ?? choice)) ?? { ...element, children: [] };
}
