import type { PhrasingContent, Text } from "mdast";
import { findAndReplace } from "mdast-util-find-and-replace";
import { SKIP, visit } from "unist-util-visit";
import { parseCitations, toCitationMarker } from "./chatgpt-citation-marker-pass.ts";
import type { MarkdownPass } from "./markdown-pass.ts";

/** Entities and citations have passes of their own. */
const OTHER_SPAN = /\uE200(?!entity\uE202|cite\uE202)\w+\uE202([^\uE200\uE201]*)\uE201/g;
/** An answer was interrupted in the middle of it. */
const CUT_SPAN = /\uE200[^\uE201\s]*$/g;
const SEPARATOR = "\uE202";
/** Around words that a source confirms. */
const LOOSE_MARKS = /[\uE203-\uE206]/g;
const REFERENCE = /^turn\d+[a-z]+\d+$/;
/** Other references stand for something that is shown, such as a picture or the weather. */
const REFERENCE_TO_SOURCE = /^turn\d+(?:search|news|view|fetch|file|academia|reddit|youtube|video)\d+$/;
const LINES_OF_FILE = /^L\d+(?:-L?\d+)?$/;
const WEB_ADDRESS = /^https?:\/\//;

/**
 * Messages also hold lists of news, links, products, pictures and whatever else the service knows to show. Of these
 * stay the words that are meant for a reader, and references to their sources.
 */
export const chatgptOtherMarkupPass: MarkdownPass = (tree) => {
  findAndReplace(tree, [
    [OTHER_SPAN, (_match: string, body: string) => readSpan(body)],
    [CUT_SPAN, ""],
  ]);
  visit(tree, "text", (node, index, parent) => {
    node.value = node.value.replace(LOOSE_MARKS, "");
    if (node.value !== "" || !parent || index === undefined) return;
    parent.children.splice(index, 1);
    return [SKIP, index];
  });
};

function readSpan(body: string): PhrasingContent[] {
  const fields = body.split(SEPARATOR).flatMap(readField);
  const words = fields.filter((field) => !isMachineTalk(field)).join(", ");
  const url = fields.find((field) => WEB_ADDRESS.test(field));
  const text: Text = { type: "text", value: words || url || "" };
  const shown: PhrasingContent = url ? { type: "link", url, children: [text] } : text;
  const references = fields.filter((field) => REFERENCE_TO_SOURCE.test(field));
  const marker = toCitationMarker(references.flatMap(parseCitations), false);
  return [...(text.value ? [shown] : []), ...(marker ? [marker] : [])];
}

/** Names stand in lists, beside the reference to what they name. Objects say how something is to be shown. */
function readField(field: string): string[] {
  if (!/^\s*[[{]/.test(field)) return [field.trim()];
  try {
    const list: unknown = JSON.parse(field);
    return Array.isArray(list) ? list.filter((item) => typeof item === "string") : [];
  } catch {
    return [];
  }
}

const isMachineTalk = (field: string): boolean =>
  field === "" || [REFERENCE, LINES_OF_FILE, WEB_ADDRESS].some((pattern) => pattern.test(field));
