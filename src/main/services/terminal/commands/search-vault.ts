import type { CommandContext } from "./command-context.ts";
import { answerButton, reply, replyWithButtons } from "./reply.ts";

export const SEARCH_PREFIX = "s:";
const MAX_RESULTS = 5;
const MAX_RULE_LENGTH = 40;

export async function searchVault(context: CommandContext): Promise<void> {
  const query = context.event.args.trim();
  if (!query) return reply(context, "Usage: /search <query>\n\nExample: /search machine learning");

  let results: Awaited<ReturnType<typeof context.deps.search.search>>;
  try {
    results = await context.deps.search.search(query, MAX_RESULTS);
  } catch {
    return reply(context, "Search failed. Try simplifying your query.");
  }
  if (results.length === 0) return reply(context, `No matches found for "${query}".`);

  const found = results.map(({ title, snippet }, index) => `${index + 1}. ${title}\n   ${snippet}\n`);
  const buttons = results.map(({ blockId }, index) => [
    { text: `View ${index + 1}`, callback_data: SEARCH_PREFIX + blockId },
  ]);
  await replyWithButtons(context, `Search results for "${query}":\n\n${found.join("\n")}`, buttons);
}

export async function showBlock(data: string, context: CommandContext): Promise<void> {
  await answerButton(context);
  const block = await context.deps.search.getBlock(data.replace(SEARCH_PREFIX, ""));
  if (!block) return reply(context, "Block not found. It may have been deleted.");
  const rule = "─".repeat(Math.min(block.title.length, MAX_RULE_LENGTH));
  await reply(context, `${block.title}\n${rule}\n\n${block.content}`);
}
