/*
 * Replaces paragraphs that open with a key and two colons by roamAttribute nodes. Each paragraph's
 * first text is matched; the key and the raw value go into the node's data, while the value and
 * any nodes behind it become its children. Paragraphs that don't match, or whose key the validator
 * turns down, stay as they are.
 */
import type { Paragraph, PhrasingContent } from "mdast";
import { visit } from "unist-util-visit";
import type { MarkdownPass } from "../markdown/markdown-pass.ts";
import { type RoamParent, roamData, textNode } from "./roam-node.ts";

/**
 * The key starts with a capital from A to Z and goes on with at least one letter or blank, so "A::
 * x" and "Step 2:: x" don't match. Nor does a text whose value runs over several lines.
 */
const ATTRIBUTE = /^([A-Z][\p{L}\s]+)::\s*(.*)$/u;
const TAG = /#(?:[\p{L}\p{N}_]|\[\[)/u;

export interface RoamAttributePassOptions {
  readonly enabled?: boolean;
  readonly keyValidator?: (key: string) => boolean;
  /** Whether to tell if a value holds tags and links. */
  readonly detectNestedSyntax?: boolean;
}

export interface RoamAttributeNode extends RoamParent<"roamAttribute"> {
  key: string;
}

declare module "mdast" {
  interface RootContentMap {
    roamAttribute: RoamAttributeNode;
  }
}

/** Recognises paragraphs such as "Status:: done". */
export function roamAttributePass({
  enabled = true,
  keyValidator = () => true,
  detectNestedSyntax = true,
}: RoamAttributePassOptions = {}): MarkdownPass {
  return (tree) => {
    if (!enabled) return;
    visit(tree, "paragraph", (paragraph, index, parent) => {
      if (!parent || index === undefined) return;
      const attribute = readAttribute(paragraph, detectNestedSyntax);
      if (attribute && keyValidator(attribute.key)) parent.children[index] = attribute;
    });
  };
}

function readAttribute(
  { children: [first, ...others] }: Paragraph,
  detectNestedSyntax: boolean,
): RoamAttributeNode | undefined {
  // The key has to be in plain text: a paragraph that begins with a link or with emphasis is no
  // attribute.
  if (first?.type !== "text") return undefined;
  const [, name, value = ""] = ATTRIBUTE.exec(first.value) ?? [];
  if (name === undefined) return undefined;
  const key = name.trim();
  const rawValue = value.trim();
  // Only the first text is looked at. What earlier passes made into nodes of their own stands in
  // the others and isn't told of here.
  const valueContains = {
    tags: detectNestedSyntax && TAG.test(rawValue),
    wikilinks: detectNestedSyntax && rawValue.includes("[["),
    text: rawValue !== "",
  };
  // A blank may stand between the text and what follows it.
  const children: PhrasingContent[] = others.length > 0 ? [textNode(value), ...others] : [textNode(rawValue)];
  // "Status::" with nothing behind it gets no children, rather than an empty text.
  return {
    type: "roamAttribute",
    key,
    children: others.length > 0 || rawValue ? children : [],
    data: roamData({ syntaxType: "attribute", key, rawValue, isInline: false, valueContains }, "div", {
      className: ["roam-attribute"],
      "data-attribute-key": key,
    }),
  };
}
