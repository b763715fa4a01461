import { DEFAULT_PROPERTY_FLAGS, type PropertyFlags } from "./property-flags.ts";

/** The property flags of a markdown text. */
export function markdownPropertyFlags(text: string): PropertyFlags {
  const lines = text.split("\n");
  const anyLineHolds = (...marks: readonly string[]) => lines.some((line) => holdsInOrder(line, marks));
  const mentions = (...names: readonly string[]) => names.some((name) => text.includes(name));
  return {
    ...DEFAULT_PROPERTY_FLAGS,
    hasImage: anyLineHolds("![", "](", ")"),
    hasVideo: anyLineHolds("{{video:", "}}") || mentions("youtube.com", "vimeo.com"),
    hasAudio: anyLineHolds("{{audio:", "}}") || mentions(".mp3", ".wav", ".ogg"),
    hasDocument: anyLineHolds("{{pdf:", "}}") || mentions(".pdf"),
    hasCodeBlock: holdsInOrder(text, ["```", "```"]),
    hasLink: anyLineHolds("[", "](", ")"),
  };
}

/** The property flags of a block that was cut from a markdown text. */
export function computeChildPropertyFlags(content: string, blockType: string): PropertyFlags {
  // What looks like a link or an image in code is neither.
  return blockType === "code"
    ? { ...DEFAULT_PROPERTY_FLAGS, hasCodeBlock: true }
    : markdownPropertyFlags(content);
}

// A pattern with as many gaps would take quadratic time on a long line.
function holdsInOrder(text: string, marks: readonly string[]): boolean {
  let end = 0;
  for (const mark of marks) {
    const start = text.indexOf(mark, end);
    if (start === -1) return false;
    end = start + mark.length;
  }
  return true;
}
