import type { Tally, ToolCategory } from "./source-analysis.ts";

const CATEGORY_OF_TOOL: ReadonlyMap<string, string> = new Map(
  Object.entries({
    web: ["web", "web.run", "web.search", "browser", "bing"],
    image: ["dalle", "dalle.text2im", "image_gen", "image_gen.text2im"],
    code: ["python", "code_interpreter", "python_user_visible", "container.exec"],
    files: ["myfiles_browser", "file_search", "file_search.msearch"],
    canvas: ["canmore", "canmore.create_textdoc", "canmore.update_textdoc", "canmore.comment_textdoc"],
    memory: ["bio"],
    automation: ["automations", "automations.create", "automations.update"],
  }).flatMap(([category, tools]) => tools.map((tool) => [tool, category] as const)),
);

export function categorizeTools(toolCounts: Tally): Record<string, ToolCategory> {
  const categories: Record<string, ToolCategory> = {};
  for (const [tool, count] of Object.entries(toolCounts)) {
    const name = CATEGORY_OF_TOOL.get(tool) ?? "custom";
    const known = categories[name] ?? { count: 0, tools: [] };
    categories[name] = { count: known.count + count, tools: [...known.tools, tool] };
  }
  return categories;
}

export function mergeChatGptToolCategories(
  left: Readonly<Record<string, ToolCategory>>,
  right: Readonly<Record<string, ToolCategory>>,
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
