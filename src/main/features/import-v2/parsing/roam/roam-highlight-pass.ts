/*
 * Replaces ^^text^^ in the texts of a tree with roamHighlight nodes, taking a leading colour such
 * as ":red::" off the text if colorSupport is on. The text becomes a child of the node, so passes
 * that run later still read it; in ROAM_PASSES this is how ** inside a highlight becomes strong.
 */
import type { MarkdownPass } from "../markdown/markdown-pass.ts";
import { patternFinder } from "./find-syntax.ts";
import { replaceInTexts } from "./replace-in-texts.ts";
import { type RoamParent, roamData, textNode } from "./roam-node.ts";

const HIGHLIGHT = /\^\^([^^]+)\^\^/g;
const COLORED_TEXT = /^:([a-z]+)::(.*)$/s;

export interface RoamHighlightPassOptions {
  /** Whether ":red::" before a text is its colour. */
  readonly colorSupport?: boolean;
}

export interface RoamHighlightNode extends RoamParent<"roamHighlight"> {}

declare module "mdast" {
  interface PhrasingContentMap {
    roamHighlight: RoamHighlightNode;
  }
  interface RootContentMap {
    roamHighlight: RoamHighlightNode;
  }
}

export function roamHighlightPass({ colorSupport = true }: RoamHighlightPassOptions = {}): MarkdownPass {
  const findHighlights = patternFinder(HIGHLIGHT, (_match, inner = "") => {
    // Without a colour the list is empty and text falls back to the whole of inner. ":red::now"
    // gives "red" and "now"; ":red::" alone gives an empty text, as the default stands in for
    // undefined only.
    const [, color, text = inner] = (colorSupport && COLORED_TEXT.exec(inner)) || [];
    return toHighlightNode(text, color);
  });
  return (tree) => replaceInTexts(tree, findHighlights);
}

function toHighlightNode(text: string, color: string | undefined): RoamHighlightNode {
  const importance = color === "red" ? "high" : "normal";
  const platform = { syntaxType: "highlight", ...(color && { highlightColor: color }), importance };
  return {
    type: "roamHighlight",
    children: [textNode(text)],
    data: roamData(platform, "mark", {
      className: ["roam-highlight", color ? `highlight-${color}` : ""],
      ...(color && { "data-color": color }),
    }),
  };
}
