import type { KnownDatasource } from "../datasource-descriptor.ts";

export const CODEX_LOCAL: KnownDatasource = {
  id: "codex-local",
  name: "Codex",
  icon: "square-terminal",
  entry: ["conversation", "conversations"],
  aliases: ["codex"],
  textFormat: "markdown",
};
