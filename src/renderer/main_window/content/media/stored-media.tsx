/*
 * Writes a file's title, or else its alt text, as muted text.
 */
import type { ContentElement } from "../content-tree.ts";

export function StoredMedia({ element: { attributes } }: { element: ContentElement }) {
  return <span className="text-text-tertiary">{String(attributes.title ?? attributes.alt ?? "File")}</span>;
}
