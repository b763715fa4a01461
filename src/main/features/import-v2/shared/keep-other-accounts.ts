import type { PluginContext } from "../framework/plugin-context.ts";

/**
 * An export can't tell what is gone from other accounts that the same source has. Answers whether there are any. `known` and
 * `exported` are the names of the blocks that stand for accounts; these stay, and nobody needs to hear of it.
 */
export function keepOtherAccounts(
  known: readonly string[],
  exported: string | undefined,
  { reportUnread }: Pick<PluginContext, "reportUnread">,
): boolean {
  for (const uid of known) if (uid !== exported) reportUnread({ uid, isUnchanged: true });
  return new Set(exported === undefined ? known : [...known, exported]).size > 1;
}
