import { posix } from "node:path";
import { userTurnTitleFromTurn } from "../local-ai/blocks/turn-title.ts";
import type { LocalAiTurn } from "../local-ai/turn-records.ts";
import { withoutProgramBlocks } from "./program-blocks.ts";

/** With these begin messages that the program writes in the person's name. Lower case. */
export const CODEX_TITLE_BOILERPLATE_PREFIXES: readonly string[] = [
  "# agents.md instructions",
  "# context from my ide setup",
  "<environment_context>",
  "<user_instructions>",
  "<permissions instructions>",
  "<turn_aborted>",
  "<user_shell_command>",
];
/** In editors, what is open and which files are attached stands before it. */
const REQUEST_HEADING = /^## My request(?: for Codex)?:/m;
const MAX_TITLE_LENGTH = 80;

/** What a conversation can be called after this turn. */
export function codexUserTurnTitle(turn: LocalAiTurn): string | null {
  if (turn.role !== "user") return null;
  const parts = turn.parts.map((part) => ({ ...part, text: requestIn(part.text) }));
  const text = parts.find((part) => part.text !== "")?.text.toLowerCase() ?? "";
  if (CODEX_TITLE_BOILERPLATE_PREFIXES.some((prefix) => text.startsWith(prefix))) return null;
  const written = parts.map((part) => ({ ...part, text: withoutProgramBlocks(part.text) }));
  const title = userTurnTitleFromTurn({ ...turn, parts: written });
  if (title === null || title.length <= MAX_TITLE_LENGTH) return title;
  const beginning = title.slice(0, MAX_TITLE_LENGTH).replace(/[\uD800-\uDBFF]$/, "");
  return `${beginning.trimEnd()}...`;
}

function requestIn(text = ""): string {
  const heading = REQUEST_HEADING.exec(text);
  return (heading ? text.slice(heading.index + heading[0].length) : text).trim();
}

/** The name of a log tells when its session began. */
export function cleanCodexRolloutTitle(relativePath: string): string {
  const name = posix.basename(relativePath).replace(/\.jsonl$/i, "");
  const [, day, hour, minute] = /^rollout-(\d{4}-\d\d-\d\d)T(\d\d)-(\d\d)/.exec(name) ?? [];
  return day ? `Codex session ${day} ${hour}:${minute}` : name.replaceAll(/[-_]+/g, " ").trim() || name;
}
