import { childrenOf, type EnmlElement, type EnmlNode, styleOf } from "./enml-node.ts";

export const isHidden = (element: EnmlElement): boolean => /display: ?none/i.test(styleOf(element));

export const isBlank = (text: string): boolean => !/\S/.test(text);

/** Whether somebody who reads the note sees something there. */
export function isVisible(node: EnmlNode): boolean {
  if (node.type === "enmlText") return !isBlank(node.value);
  if (node.type === "enMedia") return true;
  if (node.type !== "enmlElement" || isHidden(node)) return false;
  return node.name === "img" || childrenOf(node).some(isVisible);
}
