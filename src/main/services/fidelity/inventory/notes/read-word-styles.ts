import { readXml } from "./read-xml.ts";

/** What makes more of a paragraph than text. */
export interface ParagraphRole {
  /** From 1 on. */
  headingLevel?: number;
  isListItem?: boolean;
}

const BODY_TEXT_LEVEL = 9;

/** What the styles of a document make of its paragraphs, by their ids. */
export function readWordStyles(xml: string): ReadonlyMap<string, ParagraphRole> {
  const styles = new Map<string, ParagraphRole>();
  let style: ParagraphRole = {};
  readXml(xml, {
    open(name, { styleId = "", val = "" }, path) {
      if (name === "style") {
        style = {};
        styles.set(styleId, style);
      } else if (name === "name" && path.at(-2) === "style") {
        const [, level] = /^heading ?(\d)$/i.exec(val) ?? [];
        if (level) style.headingLevel = Number(level);
      } else {
        Object.assign(style, readParagraphRole(name, val));
      }
    },
  });
  return styles;
}

/** What one of its properties says of a paragraph. The list 0 takes it out of that of its style. */
export function readParagraphRole(property: string, value: string): ParagraphRole {
  if (property === "numId") return { isListItem: Number(value) > 0 };
  const isHeading = property === "outlineLvl" && Number(value) < BODY_TEXT_LEVEL;
  return isHeading ? { headingLevel: Number(value) + 1 } : {};
}
