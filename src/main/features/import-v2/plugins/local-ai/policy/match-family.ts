import type { LocalAiFamily } from "../local-ai-families.ts";
import type { LocalAiProfile } from "../local-ai-profile.ts";

export type LocalAiArtifactKind =
  | "codex-session-jsonl"
  | "claude-code-project-jsonl"
  | "instruction"
  | "config-summary"
  | "agent"
  | "prompt"
  | "command"
  | "skill"
  | "account-summary"
  | "operational"
  | "unknown";

export interface FamilyMatch {
  readonly family: LocalAiFamily;
  readonly artifactKind: LocalAiArtifactKind;
  readonly action?: "summarize";
}

interface PlacedFile {
  /** As the person wrote it. */
  readonly path: string;
  readonly lowerPath: string;
  readonly isAtTop: boolean;
  readonly firstFolder: string | undefined;
  readonly base: string;
}

type Rule = readonly [
  condition: (file: PlacedFile) => boolean,
  match: FamilyMatch,
  of?: LocalAiProfile["pluginId"],
];

const CONFIG_FILES = ["config.toml", "hooks.json", "settings.json", "version.json", ".claude.json"];
const INSTRUCTION: FamilyMatch = { family: "config", artifactKind: "instruction" };
const AGENT: FamilyMatch = { family: "agents", artifactKind: "agent" };

const isLog = ({ lowerPath }: PlacedFile, ...folders: readonly string[]): boolean =>
  lowerPath.endsWith(".jsonl") && folders.some((folder) => lowerPath.startsWith(`${folder}/`));

/** The first that applies counts. */
const RULES: readonly Rule[] = [
  [({ path }) => path === "AGENTS.md", INSTRUCTION],
  [
    (file) => isLog(file, "sessions", "archived_sessions"),
    { family: "conversations", artifactKind: "codex-session-jsonl" },
    "codex-local",
  ],
  [({ lowerPath }) => lowerPath === "agents.md", AGENT, "codex-local"],
  [
    ({ firstFolder }) => firstFolder === "prompts",
    { family: "commands", artifactKind: "prompt" },
    "codex-local",
  ],
  [
    (file) => isLog(file, "projects"),
    { family: "conversations", artifactKind: "claude-code-project-jsonl" },
    "claude-code-local",
  ],
  [({ lowerPath }) => lowerPath === "claude.md", INSTRUCTION, "claude-code-local"],
  [
    ({ firstFolder, lowerPath }) => firstFolder === "skills" || lowerPath === "skill.md",
    { family: "skills", artifactKind: "skill" },
  ],
  [({ firstFolder }) => firstFolder === "agents", AGENT],
  [({ firstFolder }) => firstFolder === "commands", { family: "commands", artifactKind: "command" }],
  [({ isAtTop, base }) => isAtTop && (base === "agents.md" || base === "agents.json"), AGENT],
  [
    ({ base }) => CONFIG_FILES.includes(base),
    { family: "config", artifactKind: "config-summary", action: "summarize" },
  ],
  [
    ({ base }) => base === "accounts.json",
    { family: "accounts", artifactKind: "account-summary", action: "summarize" },
  ],
];

/** Where in the datastore a file of an assistant's home belongs, if anywhere. */
export function matchFamily(
  { pluginId }: LocalAiProfile,
  normalizedRelativePath: string,
): FamilyMatch | null {
  const segments = normalizedRelativePath.toLowerCase().split("/");
  const isAtTop = segments.length === 1;
  const file: PlacedFile = {
    path: normalizedRelativePath,
    lowerPath: segments.join("/"),
    isAtTop,
    firstFolder: isAtTop ? undefined : segments[0],
    base: segments.at(-1)!,
  };
  const rule = RULES.find(([applies, , of]) => (of === undefined || of === pluginId) && applies(file));
  return rule?.[1] ?? null;
}
