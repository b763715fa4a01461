import { readXmlElements } from "../xml/read-xml-elements.ts";
import { childOf, settingOf, type XmlElement } from "../xml/xml-element.ts";
import type { WordStyle } from "./word-document-ast.ts";

/** A style with what it gives to its paragraphs besides their looks. */
export interface ParagraphStyle extends WordStyle {
  /** The numbering that its paragraphs have unless they say otherwise. */
  readonly numbering?: XmlElement;
}

const MAX_HEADING_LEVEL = 9;

export function parseStyles(xml = ""): Map<string, ParagraphStyle> {
  const styles = new Map<string, ParagraphStyle>();
  for (const element of readXmlElements(xml, ["style"])) {
    const { styleId, type } = element.attributes;
    if (!styleId) continue;
    const name = settingOf(element, "name");
    const properties = childOf(element, "pPr");
    const headingLevel = headingLevelForStyle(styleId, name) ?? outlineLevelOf(properties);
    const numbering = childOf(properties, "numPr");
    styles.set(styleId, {
      styleId,
      ...(name && { name }),
      ...(type && { type }),
      ...(headingLevel && { headingLevel }),
      ...(numbering && { numbering }),
    });
  }
  return styles;
}

/** Word names its own headings by their level, in whatever language it runs. */
export function headingLevelForStyle(styleId = "", name = ""): number | undefined {
  for (const text of [name, styleId]) {
    if (/^title$/i.test(text)) return 1;
    const level = Number(/^heading ?(\d)$/i.exec(text)?.[1]);
    if (level >= 1) return level;
  }
  return undefined;
}

/** The level that a paragraph has in the outline; body text has none. */
export function outlineLevelOf(properties: XmlElement | undefined): number | undefined {
  const level = Number.parseInt(settingOf(properties, "outlineLvl"), 10) + 1;
  return level >= 1 && level <= MAX_HEADING_LEVEL ? level : undefined;
}
