import { childOf, settingOf, type XmlElement } from "../xml/xml-element.ts";
import { wholeNumber } from "./numbering.ts";
import type { WordRun, WordRunFormatting } from "./word-document-ast.ts";

export const PLAIN: WordRunFormatting = Object.freeze({
  bold: false,
  italic: false,
  underline: false,
  strikethrough: false,
  highlight: "",
  fontColor: "",
  fontSize: 0,
  fontFamily: "",
  url: "",
});
const OFF_VALUES: readonly string[] = ["0", "false", "off", "none"];
const VERTICAL_ALIGNS = ["superscript", "subscript"] as const;

/** Only what the run says itself. */
export function extractRunFormatting(run: XmlElement, url: string): WordRunFormatting {
  const properties = childOf(run, "rPr");
  if (!properties) return url ? { ...PLAIN, url } : PLAIN;
  const isOn = (...names: string[]) => names.some((name) => isOnOff(childOf(properties, name)));
  const halfPoints = wholeNumber(settingOf(properties, "sz"));
  const fonts = childOf(properties, "rFonts")?.attributes;
  const verticalAlign = VERTICAL_ALIGNS.find((align) => align === settingOf(properties, "vertAlign"));
  return {
    bold: isOn("b", "bCs"),
    italic: isOn("i", "iCs"),
    underline: isOn("u"),
    strikethrough: isOn("strike", "dstrike"),
    highlight: settingOf(properties, "highlight"),
    fontColor: settingOf(properties, "color"),
    fontSize: halfPoints === undefined ? 0 : halfPoints / 2,
    fontFamily: fonts?.ascii || fonts?.hAnsi || fonts?.cs || "",
    url,
    ...(verticalAlign && { verticalAlign }),
  };
}

/** Such an element alone switches something on; its value may switch it off. */
export function isOnOff(element: XmlElement | undefined): boolean {
  return element !== undefined && !OFF_VALUES.includes(element.attributes.val ?? "");
}

/** Whether a text or a picture leads somewhere. The sign of a note leads to that. */
export const isLinked = ({ type, formatting }: WordRun): boolean => type !== "note" && formatting.url !== "";
