import { LOCAL_AI_CONTAINER_FAMILIES, type LocalAiFamily } from "./local-ai-families.ts";

/** An assistant that keeps its sessions on the person's own machine. */
export interface LocalAiProfile {
  readonly pluginId: "codex-local" | "claude-code-local";
  readonly displayName: string;
  /** The folder of its records below that of the person. */
  readonly defaultHomeDirName: string;
  readonly containerFamilies: readonly LocalAiFamily[];
}

/** To be raised whenever the same log gives other blocks: only then unchanged logs are read again. */
export const LOCAL_AI_PARSER_VERSION = 5;
/** To be changed whenever other files are taken from a home, or other parts of them. */
export const LOCAL_AI_PROJECTION_POLICY_VERSION = "3";

export const CODEX_LOCAL_PROFILE: LocalAiProfile = {
  pluginId: "codex-local",
  displayName: "Codex",
  defaultHomeDirName: ".codex",
  containerFamilies: LOCAL_AI_CONTAINER_FAMILIES,
};

export const CLAUDE_CODE_LOCAL_PROFILE: LocalAiProfile = {
  pluginId: "claude-code-local",
  displayName: "Claude Code",
  defaultHomeDirName: ".claude",
  containerFamilies: LOCAL_AI_CONTAINER_FAMILIES,
};

const PROFILES = [CODEX_LOCAL_PROFILE, CLAUDE_CODE_LOCAL_PROFILE];

export function isLocalAiDatasource(datasourceName: unknown): datasourceName is LocalAiProfile["pluginId"] {
  return PROFILES.some(({ pluginId }) => pluginId === datasourceName);
}

export function getLocalAiProfile(pluginId: string): LocalAiProfile {
  const profile = PROFILES.find((each) => each.pluginId === pluginId);
  if (!profile) throw new Error(`Unknown local AI plugin: ${pluginId}`);
  return profile;
}
