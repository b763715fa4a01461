import type { Properties, Root } from "hast";
import { visit } from "unist-util-visit";

/** The mail program that a mail was probably written with. */
export function detectClient(tree: Root): string {
  const text = everythingWritten(tree);
  const holds = (...markers: string[]) => markers.some((marker) => text.includes(marker));
  if (holds("gmail")) return "gmail";
  if (holds("outlook", "microsoft") || (holds("from:") && holds("sent:"))) return "outlook";
  if (holds("apple", "mail")) return "apple_mail";
  if (holds("thunderbird", "mozilla")) return "thunderbird";
  return "unknown";
}

/** Markup, comments and text, in lower case. */
function everythingWritten(tree: Root): string {
  const written: string[] = [];
  visit(tree, (node) => {
    if (node.type === "text" || node.type === "comment") written.push(node.value);
    if (node.type === "element") written.push(node.tagName, ...attributeTexts(node.properties));
  });
  return written.join("\n").toLowerCase();
}

function attributeTexts(properties: Properties): string[] {
  return Object.entries(properties).flatMap(([name, value]) => [name, String(value)]);
}
