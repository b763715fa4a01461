import { toMarkdownTarget } from "../escape-markdown.ts";
import { toMediaTarget } from "../media-target.ts";
import type { TransformAnnotation } from "../transform-rule.ts";
import { MarkdownRule } from "./markdown-rule.ts";

/** Shows pictures, and links to every other file. */
export class MarkdownMediaRule extends MarkdownRule {
  constructor() {
    super({ type: "media", description: "Pictures and links to files", group: "media" });
  }

  override transform({ attributes }: TransformAnnotation, children: readonly string[]) {
    const { alt, src, filename, written } = attributes;
    if (typeof written === "string") return { output: written };
    const text = children.join("") || (typeof filename === "string" ? escapeLabel(filename) : "");
    const description = typeof alt === "string" ? escapeLabel(alt) : undefined;
    const source = typeof src === "string" ? src.trim() : "";
    if (source === "") return writePlaceholder(description ?? text);
    const link = `[${description ?? (text || "media")}](${toMarkdownTarget(toMediaTarget(source))})`;
    return { output: isPicture(attributes) ? `!${link}` : link };
  }
}

function writePlaceholder(name: string) {
  return {
    output: name === "" ? "[Media unavailable]" : `[Media unavailable: ${name}]`,
    metadata: {
      lossinessCode: "MEDIA_WITHOUT_URI",
      lossinessNotes: "Media annotation had no recoverable URI; rendered as placeholder.",
    },
  };
}

/** Some sources give the kind of the file, others its media type. */
function isPicture({ type, mediaType, mime_type }: Readonly<Record<string, unknown>>): boolean {
  const kind = type ?? mediaType ?? mime_type;
  return kind == null || /^image\b/.test(String(kind));
}

const escapeLabel = (label: string): string => label.replace(/[\\[\]]/g, "\\$&");
