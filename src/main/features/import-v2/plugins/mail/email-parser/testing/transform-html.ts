/*
 * Runs a single plugin on a mail and writes the resulting tree as simple HTML for tests to
 * compare.
 */
import type { Nodes } from "hast";
import type { EmailMetadata } from "../email-metadata.ts";
import { EmailParser } from "../email-parser.ts";
import type { EmailParserPlugin } from "../email-parser-plugin.ts";

/** What a plugin makes of a mail: its body, written out again, and its metadata. */
export function transformHtml(
  html: string,
  plugin: EmailParserPlugin,
): { readonly html: string; readonly metadata: EmailMetadata } {
  // A failing plugin should fail the test, not be noted in the result.
  const parser = new EmailParser({ plugins: { [plugin.name]: { errorHandling: "throw" } } });
  const { data, error } = parser.use(plugin).processSync(html);
  if (!data) throw error;
  const written = write(data.ast);
  // If the plugin took the body away, as the sanitizer does, everything written is returned.
  return { html: /<body>(.*)<\/body>/s.exec(written)?.[1] ?? written, metadata: data.metadata };
}

function write(node: Nodes): string {
  // Nothing is escaped, and attributes appear under their hast names, so the output is for
  // comparing, not for parsing again.
  if (node.type === "text") return node.value;
  // Comments and doctypes are left out.
  if (!("children" in node)) return "";
  const content = node.children.map(write).join("");
  if (node.type === "root") return content;
  const attributes = Object.entries(node.properties).map(([name, value]) => ` ${name}="${value}"`);
  return `<${node.tagName}${attributes.join("")}>${content}</${node.tagName}>`;
}
