import { typedCommandOf } from "../../../../../../shared/reading/text/typed-command.ts";
import type { PlainRecord } from "../../../../../../shared/values.ts";
import { ConversationAccumulator, firstText, readTimestamp } from "../local-ai/conversation-accumulator.ts";
import { CLAUDE_CODE_LOCAL_PROFILE } from "../local-ai/local-ai-profile.ts";
import type { LocalAiTurn } from "../local-ai/turn-records.ts";
import { recordToTurn } from "./record-to-turn.ts";

/** Reads one log of Claude Code. */
export class ClaudeCodeJsonlConversationAccumulator extends ConversationAccumulator {
  protected readonly pluginId = CLAUDE_CODE_LOCAL_PROFILE.pluginId;
  /** Of this log: results name only the call that they answer. */
  readonly #toolNamesByUseId = new Map<string, string>();
  /** By the words of what waits to be read, the name of its turn. */
  readonly #queued = new Map<string, string>();
  #isOfHelper = false;

  protected visitRecord(record: PlainRecord, lineNumber: number): LocalAiTurn | undefined {
    const { sessionId, session_id, conversationId } = record;
    this.sourceConversationId = firstText(sessionId, session_id, conversationId) ?? this.sourceConversationId;
    this.noteTime(readTimestamp(record));
    if (record.type === "custom-title") this.noteName("person", record.customTitle);
    if (record.type === "ai-title") this.noteName("program", record.aiTitle);
    this.#isOfHelper = record.isSidechain === true;
    const turn = recordToTurn(this.relativePath, { lineNumber, value: record }, this.#toolNamesByUseId);
    if (!turn || (turn.role !== "user" && turn.role !== "system")) return turn;
    if (record.type !== "queue-operation") return this.#takeFromQueue(turn);
    this.#queued.set(wordsOf(turn), turn.sourceTurnId);
    return { ...turn, isQueued: true };
  }

  /** What is only attached when it is read keeps the name under which it waited: vaults may know it by that. */
  #takeFromQueue(turn: LocalAiTurn): LocalAiTurn {
    const words = wordsOf(turn);
    const sourceTurnId = turn.sourceEventKind === "attachment" ? this.#queued.get(words) : undefined;
    // Several can be read as one.
    for (const queued of this.#queued.keys()) {
      if (`\n${words}\n`.includes(`\n${queued}\n`)) this.#queued.delete(queued);
    }
    return sourceTurnId ? { ...turn, sourceTurnId } : turn;
  }

  protected override isLeftInQueue(turn: LocalAiTurn): boolean {
    return this.#queued.get(wordsOf(turn)) === turn.sourceTurnId;
  }

  /** Of a command, what the person wrote behind its name. The log of a helper is called after its task. */
  protected override titleFrom(turn: LocalAiTurn): string | null {
    const title = super.titleFrom(
      this.#isOfHelper && turn.role === "system" ? { ...turn, role: "user" } : turn,
    );
    return title?.replace(/^<command-args>(.*?)(?:<\/command-args>)?$/, "$1").trim() || null;
  }

  protected chooseTitle(modifiedAt: Date | null): string {
    return this.firstUserTitle ?? claudeCodeFallbackTitle(this.relativePath, modifiedAt);
  }
}

/** Of a command, as it was typed. */
function wordsOf({ parts }: LocalAiTurn): string {
  const text = parts.map((part) => part.text?.trim()).join("\n");
  return typedCommandOf(text, { processed_data: { datasource: CLAUDE_CODE_LOCAL_PROFILE.pluginId } }) ?? text;
}

export function createClaudeCodeJsonlConversationAccumulator(
  relativePath: string,
  modifiedAt: Date | null,
): ClaudeCodeJsonlConversationAccumulator {
  return new ClaudeCodeJsonlConversationAccumulator(relativePath, modifiedAt);
}

/** The folder that was worked in, and the day. */
export function claudeCodeFallbackTitle(relativePath: string, modifiedAt: Date | null): string {
  const [top, project = "", ...rest] = relativePath.split("/");
  const isInProject = top === "projects" && rest.length > 0;
  const label = (isInProject && project.split("-").filter(Boolean).at(-1)) || "Claude Code session";
  return modifiedAt ? `${label} — ${formatDateYMD(modifiedAt)}` : label;
}

/** The same in every time zone, since another title would change the conversation. */
function formatDateYMD(date: Date): string {
  return date.toISOString().slice(0, 10);
}
