import { childOf, elementsOf, settingOf, textOf, type XmlElement } from "../xml/xml-element.ts";
import { symbolOf } from "./symbol-of.ts";

const NON_BREAKING_HYPHEN = "\u2011";

/** What one element of a run says. */
export function extractTextFromElement(element: XmlElement, isDeleted: boolean): string {
  switch (element.name) {
    case "t":
      return textOf(element);
    case "delText":
      return isDeleted ? textOf(element) : "";
    case "tab":
    case "ptab":
      return "\t";
    case "cr":
    case "br":
      return "\n";
    case "noBreakHyphen":
      return NON_BREAKING_HYPHEN;
    case "sym":
    case "symEx":
      return symbolOf(element.attributes.char, element.attributes.font);
    case "ruby":
      return rubyText(element);
    default:
      return "";
  }
}

/** Whether the next words stand on another page, or in another column. */
export const endsPage = ({ name, attributes }: XmlElement): boolean =>
  name === "br" && ["page", "column"].includes(attributes.type ?? "");

/** How a word is read aloud stands behind it, as in a browser that can't put it above. */
function rubyText(ruby: XmlElement): string {
  const textIn = (name: string) => wordsOf(childOf(ruby, name));
  return `${textIn("rubyBase")}（${textIn("rt")}）`;
}

const wordsOf = (element: XmlElement | undefined): string =>
  element
    ? [...elementsOf(element)].map((child) => (child.name === "t" ? textOf(child) : wordsOf(child))).join("")
    : "";

/** A formula in one line. */
export function formulaText(element: XmlElement | undefined): string {
  if (!element) return "";
  const part = (name: string) => formulaText(childOf(element, name));
  const inBrackets = (text: string) => (/^[\p{L}\d.]*$/u.test(text) ? text : `(${text})`);
  switch (element.name) {
    case "t":
      return textOf(element);
    case "f":
      return `${inBrackets(part("num"))}/${inBrackets(part("den"))}`;
    case "sSup":
      return `${part("e")}^${inBrackets(part("sup"))}`;
    case "sSub":
      return `${part("e")}_${inBrackets(part("sub"))}`;
    case "rad":
      return `${part("deg")}√${inBrackets(part("e"))}`;
    case "nary":
      return `${settingOf(childOf(element, "naryPr"), "chr") || "∫"}_${inBrackets(part("sub"))}^${inBrackets(part("sup"))} ${part("e")}`;
    case "d":
      return `(${[...elementsOf(element)]
        .filter(({ name }) => name === "e")
        .map(formulaText)
        .join(", ")})`;
    default:
      return [...elementsOf(element)].map(formulaText).join("");
  }
}
