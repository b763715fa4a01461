import type { PluginBlockOutput } from "../../../../../framework/plugin-block-output.ts";
import { limitNesting } from "../../../../mail/email-parser/tree/limit-nesting.ts";
import { type ArticlePlace, compileHtmlBlocks } from "./compile-html-blocks.ts";
import { detectHtmlBlocks } from "./detect-html-blocks.ts";

/** The text of an article as blocks, in the order in which it is read. */
export function* blockifyHtmlContent(html: string, place: ArticlePlace): Generator<PluginBlockOutput> {
  const readable = limitNesting(html);
  yield* compileHtmlBlocks(detectHtmlBlocks(readable), readable, place);
}
