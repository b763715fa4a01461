/*
 * Turns `[[...]]` links in notes from the Markdown source into marked HTML anchors, asking the
 * context for page and path.
 */
import { MARKDOWN } from "../../../../../shared/datasources/sources/markdown.ts";
import { escapeHref } from "./escape-xml.ts";
import { markTag } from "./marked-tags.ts";
import { toPageTarget } from "./rules/linked-page.ts";
import type { TransformContext } from "./transform-context.ts";

/** `[[Plans#May|this one]]` */
const NOTE_LINK = /!?\[\[([^[\]\n|]+)(?:\|([^[\]\n]+))?\]\]/g;

/** Notes apps find a note by its name alone. Browsers need its address. */
export function linkNamedNotes(text: string, context: TransformContext): string {
  if (context.sourceFormat !== MARKDOWN.id || !text.includes("[[")) return text;
  return text.replace(NOTE_LINK, (written, target: string, alias?: string) => {
    // `[[Plans#May]]` looks up "Plans", then "Plans.md"; `[[#May]]` leaves an empty name, matches
    // nothing and stays as written.
    const name = target.replace(/#.*$/s, "").trim();
    const page = [name, `${name}.md`].find((each) => name !== "" && context.hasPage(each));
    if (page === undefined) return written;
    const address = escapeHref(toPageTarget(context.getPagePath(page)));
    // Without an alias the label keeps the heading, "Plans#May", though the address leads to the
    // page alone.
    return markTag(`<a href="${address}">`) + (alias ?? target) + markTag("</a>");
  });
}
