/*
 * Guesses the mail program from marker words found anywhere in the tree, attributes and comments
 * included. The tests run in order and the first hit decides.
 */
import type { Root, RootContent } from "hast";

/** The mail program that a mail was probably written with. */
export function detectClient(tree: Root): string {
  const text = everythingWritten(tree);
  const holds = (...markers: string[]) => markers.some((marker) => text.includes(marker));
  if (holds("gmail")) return "gmail";
  if (holds("outlook", "microsoft") || (holds("from:") && holds("sent:"))) return "outlook";
  // The bare word "mail" is enough here, and "gmail" contains it, so the test for Gmail has to
  // come first.
  if (holds("apple", "mail")) return "apple_mail";
  if (holds("thunderbird", "mozilla")) return "thunderbird";
  return "unknown";
}

/** Markup, comments and text, in lower case. */
function everythingWritten(tree: Root): string {
  const written: string[] = [];
  const read = (node: RootContent): void => {
    if (node.type === "text" || node.type === "comment") written.push(node.value);
    if (node.type !== "element") return;
    written.push(node.tagName);
    for (const name in node.properties) written.push(name, String(node.properties[name]));
    node.children.forEach(read);
  };
  tree.children.forEach(read);
  // The line breaks keep neighbouring pieces from forming a marker together.
  return written.join("\n").toLowerCase();
}
