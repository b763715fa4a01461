/** What the assistant's tools are for. A name that no family knows is that of a tool which the user has connected. */
const FAMILIES = {
  artifacts: ["artifacts"],
  web: ["web_search", "web_fetch", "fetch", "browser", "google_search", "brave_web_search"],
  database: ["query", "execute_sql", "read_query", "write_query", "list_tables", "describe_table"],
  files: [
    "read_file",
    "write_file",
    "edit_file",
    "list_directory",
    "search_files",
    "create_file",
    "present_files",
    "str_replace",
    "view",
    "read_text_file",
    "google_drive_search",
    "google_drive_fetch",
  ],
  knowledge: [
    "project_knowledge_search",
    "conversation_search",
    "recent_chats",
    "launch_extended_search_task",
  ],
  code: ["repl", "analysis_tool", "bash_tool", "bash", "code_execution"],
} as const;

export type ToolFamily = keyof typeof FAMILIES | "notion";

const FAMILY_OF_TOOL: ReadonlyMap<string, ToolFamily> = new Map(
  Object.entries(FAMILIES).flatMap(([family, tools]) =>
    tools.map((tool) => [tool, family as ToolFamily] as const),
  ),
);

/** Connected services name their tools in many ways: with a prefix, or with hyphens. */
const PATTERNS: readonly (readonly [RegExp, ToolFamily])[] = [
  [/notion/, "notion"],
  [/sql|database|supabase|postgres|mongo|bigquery/, "database"],
  [/web_?search|web_?fetch|browser/, "web"],
  [/knowledge/, "knowledge"],
  [/file|drive|folder|directory/, "files"],
];

export function toolFamilyOf(toolName: string, integrationName = ""): ToolFamily | undefined {
  const known = FAMILY_OF_TOOL.get(toolName);
  if (known) return known;
  const names = `${toolName} ${integrationName}`.toLowerCase().replaceAll("-", "_");
  return PATTERNS.find(([pattern]) => pattern.test(names))?.[1];
}
