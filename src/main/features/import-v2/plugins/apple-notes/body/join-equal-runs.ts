import type { CharacterRun, NoteParagraph } from "./note-paragraph.ts";

/** Notes begins a new run wherever somebody went on writing. Joined, a bold sentence or a link is one again. */
export function joinEqualRuns(paragraph: NoteParagraph): NoteParagraph {
  const characterRuns: CharacterRun[] = [];
  for (const run of paragraph.characterRuns) {
    const before = characterRuns.at(-1);
    if (before?.endOffset === run.startOffset && lookOf(before) === lookOf(run)) {
      const { endOffset } = run;
      characterRuns[characterRuns.length - 1] = { ...before, text: before.text + run.text, endOffset };
    } else characterRuns.push(run);
  }
  return { ...paragraph, characterRuns };
}

function lookOf({ text, startOffset, endOffset, ...look }: CharacterRun): string {
  // Two attachments side by side stay two.
  return look.isAttachmentPlaceholder ? `${startOffset}` : JSON.stringify(look);
}
