/*
 * Makes nodes for the four elements that only notes have, out of attributes that are still plain
 * text. Values that the node types don't allow are dropped or replaced by a default, so a bad
 * attribute never costs the node.
 */
import {
  createEnCrypt,
  createEnMedia,
  createEnmlRoot,
  createEnTodo,
  type EnMediaAttributes,
  type EnmlNode,
} from "./enml-node.ts";

type Attributes = Readonly<Record<string, string>>;

/**
 * Values are compared with case: "TRUE" leaves a checkbox unchecked, and "rc2" becomes AES.
 * Children and the encrypted text start out empty.
 */
const BUILDERS: Readonly<Record<string, (attributes: Attributes) => EnmlNode>> = {
  "en-note": ({ style, bgcolor, text, lang, dir }) =>
    createEnmlRoot({ style, bgcolor, text, lang, ...((dir === "ltr" || dir === "rtl") && { dir }) }),
  "en-media": ({ hash = "", type = "", width, height, border, align, alt, style }) =>
    createEnMedia({
      hash,
      type,
      width: integerOf(width),
      height: integerOf(height),
      ...((align === "left" || align === "center" || align === "right") && { align }),
      alt,
      border: integerOf(border),
      style,
    } as EnMediaAttributes),
  "en-todo": ({ checked }) => createEnTodo(checked === "true"),
  "en-crypt": ({ cipher, length, hint }) =>
    createEnCrypt({
      value: "",
      cipher: cipher === "RC2" ? "RC2" : "AES",
      length: integerOf(length) ?? 128,
      ...(hint !== undefined && { hint }),
    }),
};

/** A node for an element that only notes have. */
export function createSpecialNode(name: string, attributes: Attributes): EnmlNode | undefined {
  // An own key is required, or a name such as "constructor" would find what every object inherits.
  return Object.hasOwn(BUILDERS, name) ? BUILDERS[name]!(attributes) : undefined;
}

/** The whole number with which a text begins. */
function integerOf(text = ""): number | undefined {
  // "100px" gives 100; "abc" and a missing attribute give undefined.
  const number = Number.parseInt(text, 10);
  return Number.isNaN(number) ? undefined : number;
}
