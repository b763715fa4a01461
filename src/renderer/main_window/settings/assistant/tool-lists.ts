import type { AgentSettings } from "../../../../../shared/agent/agent-settings.ts";

/** What a model always has at hand, and what it finds by searching. Without any, it may use all tools. */
export type ToolLists = Pick<AgentSettings, "toolIds" | "searchableToolIds">;

/** The tools that an agent is limited to; undefined where it may use all. */
export function chosenTools({ toolIds, searchableToolIds }: ToolLists): readonly string[] | undefined {
  return toolIds.length === 0 ? undefined : [...new Set([...toolIds, ...searchableToolIds])];
}

/** The lists for another choice. What was to be found by searching still is, where it stays. */
export function toToolLists(chosen: readonly string[] | undefined, before: ToolLists): ToolLists {
  if (!chosen) return { toolIds: [], searchableToolIds: [] };
  const searchableToolIds = before.searchableToolIds.filter((id) => chosen.includes(id));
  const toolIds = chosen.filter((id) => !searchableToolIds.includes(id));
  // With nothing at hand, the limit would be none.
  return toolIds.length === 0
    ? { toolIds: [...chosen], searchableToolIds: [] }
    : { toolIds, searchableToolIds };
}
