import { headingLevelForStyle } from "../../../../features/import-v2/plugins/word/model/styles.ts";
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
        style = readRoleOfName(styleId);
        styles.set(styleId, style);
      } else if (name === "name" && path.at(-2) === "style") {
        Object.assign(style, readRoleOfName(val));
      } else {
        // What a style is called counts before its level in the outline.
        Object.assign(style, { ...readParagraphRole(name, val), ...style });
      }
    },
  });
  return styles;
}

function readRoleOfName(name: string): ParagraphRole {
  const headingLevel = headingLevelForStyle(name);
  return headingLevel ? { headingLevel } : {};
}

/** What one of its properties says of a paragraph. The list 0 takes it out of that of its style. */
export function readParagraphRole(property: string, value: string): ParagraphRole {
  if (property === "numId") return { isListItem: Number(value) > 0 };
  const isHeading = property === "outlineLvl" && Number(value) < BODY_TEXT_LEVEL;
  return isHeading ? { headingLevel: Number(value) + 1 } : {};
}
