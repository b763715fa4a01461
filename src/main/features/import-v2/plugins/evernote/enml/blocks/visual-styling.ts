import { type EnmlElement, type EnmlNode, styleOf } from "../enml-node.ts";

/** They make an element visible that holds nothing. */
const VISUAL_PROPERTIES: ReadonlySet<string> = new Set(
  [
    "background background-color background-image box-shadow outline",
    "border border-top border-right border-bottom border-left",
  ].flatMap((names) => names.split(" ")),
);
const DEFAULT_VALUE =
  /^(?:$|none|0(?![.\d])|initial|inherit|unset|transparent|white|#fff|rgb\(255, ?255, ?255\))/;

const isEvernoteProperty = (property: string): boolean => /^--?(?:en|inversion)-/.test(property);

/** Whether an element, or a style, draws something itself, such as a frame. */
export function hasVisualStyling(target: EnmlNode | string | undefined): boolean {
  const style = typeof target === "string" ? target : target ? styleOf(target) : "";
  return style.split(";").some((declaration) => {
    const colon = declaration.indexOf(":");
    const property = declaration.slice(0, Math.max(colon, 0)).trim().toLowerCase();
    const value = declaration
      .slice(colon + 1)
      .trim()
      .toLowerCase();
    return !isEvernoteProperty(property) && VISUAL_PROPERTIES.has(property) && !DEFAULT_VALUE.test(value);
  });
}

export const isCodeBlock = (element: EnmlElement): boolean => /-en-codeblock: ?true/.test(styleOf(element));

const FORMATTING_ELEMENTS: ReadonlySet<string> = new Set("a b strong i em u s strike del sub sup".split(" "));

/** Whether an element changes what the text in it means or looks like. Some pages only seem to print theirs bold. */
export function isFormatting(element: EnmlElement): boolean {
  const style = styleOf(element);
  if (/text-decoration[^;]*line-through/.test(style)) return true;
  return FORMATTING_ELEMENTS.has(element.name) && !/font-weight: ?normal/.test(style);
}

/** What stands in a link, for instance, if it is a single element. */
export function withoutFormats(node: EnmlNode): EnmlNode {
  const isFormat = node.type === "enmlElement" && isFormatting(node) && node.children.length === 1;
  return isFormat ? withoutFormats(node.children[0]!) : node;
}
