import { childOf, type XmlElement } from "../xml/xml-element.ts";

const DROP_CAPS: readonly (string | undefined)[] = ["drop", "margin"];

/** Whether a paragraph is the large letter with which the next one begins. */
export const isDropCap = (paragraph: XmlElement): boolean =>
  DROP_CAPS.includes(childOf(childOf(paragraph, "pPr"), "framePr")?.attributes.dropCap);

/** A paragraph with what a drop cap says at its beginning. It stays what it was. */
export function joinDropCap(dropCap: XmlElement, paragraph: XmlElement): XmlElement {
  const properties = childOf(paragraph, "pPr");
  const textOf = ({ children }: XmlElement) =>
    children.filter((child) => typeof child === "string" || child.name !== "pPr");
  const children = [...textOf(dropCap), ...textOf(paragraph)];
  return { ...paragraph, children: properties ? [properties, ...children] : children };
}

/** The same elements, with each drop cap in the paragraph whose word it begins. */
export function* withDropCaps(elements: Iterable<XmlElement>): Generator<XmlElement> {
  let dropCap: XmlElement | undefined;
  for (const element of elements) {
    const isParagraph = element.name === "p";
    const whole = dropCap && isParagraph ? joinDropCap(dropCap, element) : element;
    if (isParagraph) dropCap = isDropCap(element) ? whole : undefined;
    if (!isParagraph || !dropCap) yield whole;
  }
  if (dropCap) yield dropCap;
}
