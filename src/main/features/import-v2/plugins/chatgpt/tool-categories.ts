/**
 * Finds the category of a tool by its exact name. The lists are written by category and turned
 * once, on loading, into a map from tool to category, so "bing" leads to "web".
 */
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

/**
 * Prefixes don't count: a name that isn't listed gives undefined, even if it begins like a listed
 * one.
 */
export const categoryOfTool = (tool: string): string | undefined => CATEGORY_OF_TOOL.get(tool);
