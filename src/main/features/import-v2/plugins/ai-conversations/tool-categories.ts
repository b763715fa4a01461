import type { Tally } from "./tally.ts";

export interface ToolCategory {
  count: number;
  tools: string[];
}

type ToolCategories = Readonly<Record<string, ToolCategory>>;

/** The tools of each category, in the order in which they were met. Those that belong to none are "custom". */
export function categorizeTools(
  toolCounts: Tally,
  categoryOf: (tool: string) => string | undefined,
): Record<string, ToolCategory> {
  const categories: Record<string, ToolCategory> = {};
  for (const [tool, count] of Object.entries(toolCounts)) {
    const name = categoryOf(tool) ?? "custom";
    const known = categories[name] ?? { count: 0, tools: [] };
    categories[name] = { count: known.count + count, tools: [...known.tools, tool] };
  }
  return categories;
}

export function mergeToolCategories(
  left: ToolCategories,
  right: ToolCategories,
): Record<string, ToolCategory> {
  const merged = { ...left };
  for (const [name, category] of Object.entries(right)) {
    const known = left[name];
    merged[name] = known
      ? {
          count: known.count + category.count,
          tools: [...new Set([...known.tools, ...category.tools])].sort(),
        }
      : category;
  }
  return merged;
}
