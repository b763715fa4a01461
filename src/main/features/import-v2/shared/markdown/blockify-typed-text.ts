import { MarkdownSource } from "./markdown-source.ts";
import { type BlockifyMarkdownOptions, createBlock, type MarkdownBlock, startWalk } from "./markdown-walk.ts";
import { cutTypedText } from "./typed-text.ts";

/** Cuts a text into blocks that keep all of it as it was typed. */
export function blockifyTypedText(text: string, options: BlockifyMarkdownOptions): MarkdownBlock[] {
  const state = startWalk(new MarkdownSource(""), options.stableIdContext.noteId);
  return cutTypedText(text).map(({ text: content, language, isApart: gapBefore }) =>
    language === null
      ? createBlock("paragraph", { content, metadata: { gapBefore } }, state, options)
      : createBlock("code", { content, metadata: { language, gapBefore } }, state, options),
  );
}
