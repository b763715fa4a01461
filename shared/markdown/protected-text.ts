import type { Root } from "mdast";
import { visit } from "unist-util-visit";

/**
 * All characters that markdown gives a meaning, and their stand-ins: characters that Unicode reserves for the inner
 * use of programs and that therefore stand in no text.
 */
const MARKUP = "!\"#$%&'()*+,-./:;<=>?@[\\]^_`{|}~\n\r";
const STAND_INS = Array.from(MARKUP, (character, index) =>
  character === "\n" ? "\uFFFE" : character === "\r" ? "\uFFFF" : String.fromCharCode(0xfdd0 + index),
).join("");
const TEXT_FIELDS = ["value", "url", "title", "alt", "lang", "meta", "label", "identifier"] as const;

/** The text in a form that a markdown parser leaves in one piece, with each character at its place. */
export function protectText(text: string): string {
  return text.replace(/[!-/:-@[-`{-~\n\r]/g, (character) => STAND_INS[MARKUP.indexOf(character)]!);
}

export function unprotectText(text: string): string {
  return text.replace(/[\uFDD0-\uFDEF\uFFFE\uFFFF]/g, (standIn) => MARKUP[STAND_INS.indexOf(standIn)]!);
}

/** Gives the nodes of a tree their text as it was before it was protected. */
export function unprotectPass(tree: Root, unprotect = unprotectText): void {
  visit(tree, (node) => {
    const fields = node as Partial<Record<(typeof TEXT_FIELDS)[number], unknown>>;
    for (const name of TEXT_FIELDS) {
      const text = fields[name];
      if (typeof text === "string") fields[name] = unprotect(text);
    }
  });
}
