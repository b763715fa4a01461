import type { KnownDatasource } from "../datasource-descriptor.ts";

export const CLAUDE_CODE_LOCAL: KnownDatasource = {
  id: "claude-code-local",
  name: "Claude Code",
  icon: "code-xml",
  entry: ["conversation", "conversations"],
  aliases: ["claude-code"],
  textFormat: "markdown",
};
