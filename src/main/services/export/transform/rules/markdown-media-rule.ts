/*
 * Writes media as a Markdown picture or link. The choice goes by precedence: a file of the export
 * comes first, then the original spelling if there is one, then a placeholder when no source is
 * known, and last the outside address.
 */
import { toMarkdownTarget } from "../escape-markdown.ts";
import type { TransformContext } from "../transform-context.ts";
import type { TransformAnnotation } from "../transform-rule.ts";
import { writeTarget } from "../write-target.ts";
import { MarkdownRule } from "./markdown-rule.ts";
import { mediaKindIn } from "./rule-basics.ts";

/** Shows pictures, and links to every other file. */
export class MarkdownMediaRule extends MarkdownRule {
  constructor() {
    super({ type: "media", description: "Pictures and links to files", group: "media" });
  }

  override transform(
    { attributes }: TransformAnnotation,
    children: readonly string[],
    { findTarget }: TransformContext,
  ) {
    const { alt, src, filename, written } = attributes;
    // Children are already Markdown, while a file name is raw and could end the label early with a
    // bracket.
    const text = children.join("") || (typeof filename === "string" ? escapeLabel(filename) : "");
    const description = typeof alt === "string" ? escapeLabel(alt) : undefined;
    const source = typeof src === "string" ? src.trim() : "";
    const target = findTarget({ link: source });
    // Nobody knows what `![[sea.png]]` means, but notes apps may.
    if (target?.kind !== "file" && typeof written === "string") return { output: written };
    if (source === "") return writePlaceholder(description ?? text);
    const address = target?.kind === "file" ? writeTarget(target, "markdown") : toMarkdownTarget(source);
    // An empty `alt` is kept and gives `![](…)`; only a missing one falls back to the text and
    // then to `media`.
    const link = `[${description ?? (text || "media")}](${address})`;
    return { output: mediaKindIn(attributes) === "image" ? `!${link}` : link };
  }
}

function writePlaceholder(name: string) {
  // The output stays readable in the document, while the code and the note in `metadata` report
  // the loss.
  return {
    output: name === "" ? "[Media unavailable]" : `[Media unavailable: ${name}]`,
    metadata: {
      lossinessCode: "MEDIA_WITHOUT_URI",
      lossinessNotes: "Media annotation had no recoverable URI; rendered as placeholder.",
    },
  };
}

const escapeLabel = (label: string): string => label.replace(/[\\[\]]/g, "\\$&");
