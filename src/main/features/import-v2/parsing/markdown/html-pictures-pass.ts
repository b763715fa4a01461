/*
 * Replaces HTML nodes with the pictures and other content read from them, in place. The parent
 * decides which reader is used: one for HTML within running text, one for HTML among blocks. A
 * node that yields nothing is left alone.
 */
import type { Parents, Root } from "mdast";
import { SKIP, visit } from "unist-util-visit";
import { picturesInHtml, readHtmlWithPictures } from "../../shared/markdown/html-with-pictures.ts";

const TEXT_PARENTS: ReadonlySet<string> = new Set<Parents["type"]>([
  "paragraph",
  "heading",
  "tableCell",
  "link",
  "strong",
  "emphasis",
  "delete",
]);

/** In notes, `<img src="logo.png">` shows a picture. Elsewhere people may talk about HTML. */
export function htmlPicturesPass(tree: Root): void {
  visit(tree, "html", ({ value }, index, parent) => {
    if (!parent || index === undefined) return;
    const shown = TEXT_PARENTS.has(parent.type) ? picturesInHtml(value) : readHtmlWithPictures(value);
    if (shown.length === 0) return;
    parent.children.splice(index, 1, ...(shown as typeof parent.children));
    // Goes on behind the new nodes, so that HTML among them is not read again.
    return [SKIP, index + shown.length];
  });
}
