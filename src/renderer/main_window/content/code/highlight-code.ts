/*
 * Colours code with grammars that are fetched on first use, since the core highlighter comes with
 * none.
 */
import hljs from "highlight.js/lib/core";
import { type CodeToken, readTokens } from "./code-tokens.ts";
import { findLanguage } from "./languages.ts";

/** The code in coloured pieces; nothing for languages that aren't known. */
export async function highlightCode(code: string, info: string): Promise<readonly CodeToken[] | undefined> {
  const language = findLanguage(info);
  if (!language) return undefined;
  // "ts" finds TypeScript, which is registered as "typescript". Words for one language thus share
  // one registration.
  const name = language.name.toLowerCase();
  if (!hljs.getLanguage(name)) hljs.registerLanguage(name, (await language.load()).default);
  return readTokens(hljs.highlight(code, { language: name, ignoreIllegals: true }).value);
}
