import { normalizeToForwardSlash } from "../../../shared/vocabulary/normalize-to-forward-slash.ts";
import { isMarkdownPath } from "../blocks/artifact-groups.ts";
import type { LocalAiFamily } from "../local-ai-families.ts";
import type { LocalAiProfile } from "../local-ai-profile.ts";
import { type LocalAiArtifactKind, matchFamily } from "./match-family.ts";
import { isLocalAiSensitiveBasename, isSensitiveForLoginsOnly } from "./sensitive-names.ts";
import { SKIP_SEGMENTS } from "./skip-segments.ts";

/** What becomes of a file: nothing, a summary of what is harmless in it, all of it, or a note that nobody knows it. */
export type LocalAiProjectionAction = "skip" | "summarize" | "include" | "unknown";

export interface LocalAiProjection {
  readonly action: LocalAiProjectionAction;
  readonly reason: string;
}

export interface LocalAiArtifactClassification extends LocalAiProjection {
  readonly relativePath: string;
  readonly normalizedRelativePath: string;
  readonly family: LocalAiFamily | null;
  readonly artifactKind: LocalAiArtifactKind;
}

/** What the assistants and other programs keep for themselves. All names are lower case. */
const SKIP_BASENAMES = new Set([
  ".env",
  ".netrc",
  ".npmrc",
  ".pypirc",
  ".ds_store",
  "thumbs.db",
  "desktop.ini",
  "id_rsa",
  "id_dsa",
  "id_ecdsa",
  "id_ed25519",
  "installation_id",
  "history.jsonl",
  "history.json",
  "session_index.jsonl",
  "models_cache.json",
  "stats-cache.json",
]);
/** These can stand at the top only: a person may well call a skill so. */
const SKIP_FOLDERS_AT_TOP = new Set([
  "backups",
  "cache",
  "debug",
  "downloads",
  "ide",
  "log",
  "logs",
  "sqlite",
  "tasks",
  "telemetry",
  "temp",
  "tmp",
  ".tmp",
  "todos",
  "usage-data",
]);
const CONFIG_SUMMARY_BASENAMES = new Set([
  "config.toml",
  "hooks.json",
  "settings.json",
  "version.json",
  ".claude.json",
  "accounts.json",
]);
const AUTHORED_FOLDERS = new Set(["skills", "agents", "commands", "prompts"]);
const AUTHORED_FILES = new Set(["agents.md", "claude.md", "skill.md", "agents.json"]);
const LOG = /^(?:sessions|archived_sessions|projects)\/.*\.jsonl$/i;

const SKIPPED: LocalAiProjection = { action: "skip", reason: "operational-or-secret-like-file" };
const SUMMARIZED: LocalAiProjection = { action: "summarize", reason: "safe-config-summary" };
const INCLUDED: LocalAiProjection = { action: "include", reason: "user-authored-artifact" };
const UNKNOWN: LocalAiProjection = { action: "unknown", reason: "unrecognized-artifact" };

/** The same for all assistants. */
export function decideLocalAiProjection(_profile: LocalAiProfile, relativePath: string): LocalAiProjection {
  const path = normalizeRelativePath(relativePath);
  const segments = path.toLowerCase().split("/");
  const base = segments.at(-1)!;
  const isSecret = SKIP_BASENAMES.has(base) || base.startsWith(".env.") || hasSecretName(path);
  const isOperational =
    segments.some((segment) => SKIP_SEGMENTS.has(segment)) ||
    (segments.length > 1 && SKIP_FOLDERS_AT_TOP.has(segments[0]!));
  if (isSecret || isOperational) return SKIPPED;
  if (CONFIG_SUMMARY_BASENAMES.has(base)) return SUMMARIZED;
  return isUserAuthoredPath(path) ? INCLUDED : UNKNOWN;
}

export function classifyLocalAiArtifact(
  profile: LocalAiProfile,
  relativePath: string,
): LocalAiArtifactClassification {
  const normalizedRelativePath = normalizeRelativePath(relativePath);
  const paths = { relativePath, normalizedRelativePath };
  const { action, reason } = decideLocalAiProjection(profile, relativePath);
  if (action === "skip") return { ...paths, action, reason, family: null, artifactKind: "operational" };
  const match = matchFamily(profile, normalizedRelativePath);
  if (match) {
    const { family, artifactKind } = match;
    return { ...paths, action: match.action ?? action, reason, family, artifactKind };
  }
  return action === "summarize"
    ? { ...paths, action, reason, family: "config", artifactKind: "config-summary" }
    : { ...paths, action, reason, family: null, artifactKind: "unknown" };
}

/** Where the files of a folder would belong, if any were taken from there. */
export function familyOfFolder(profile: LocalAiProfile, relativeFolder: string): LocalAiFamily | null {
  for (const name of ["any.md", "any.jsonl"]) {
    const { action, family } = classifyLocalAiArtifact(profile, `${relativeFolder}/${name}`);
    if (action === "include" && family !== null) return family;
  }
  return null;
}

export function normalizeRelativePath(relativePath: string): string {
  const segments = normalizeToForwardSlash(relativePath).split("/");
  return segments.filter((segment) => segment !== "" && segment !== ".").join("/");
}

/** Whether a file may hold a secret, going by its name. What people write for an assistant can well be about logins. */
export function hasSecretName(relativePath: string): boolean {
  const name = relativePath.split("/").at(-1)!;
  if (/\.(?:pem|key)$/i.test(name)) return true;
  if (isMarkdownPath(name) && isInAuthoredFolder(relativePath) && isSensitiveForLoginsOnly(name))
    return false;
  return isLocalAiSensitiveBasename(name);
}

export function isInAuthoredFolder(relativePath: string): boolean {
  const [first = "", ...rest] = relativePath.toLowerCase().split("/");
  return rest.length > 0 && AUTHORED_FOLDERS.has(first);
}

function isUserAuthoredPath(path: string): boolean {
  return LOG.test(path) || isInAuthoredFolder(path) || AUTHORED_FILES.has(path.toLowerCase());
}
