import type { PlainRecord } from "../../../../../../shared/values.ts";
import { NumberedUids } from "../../shared/numbered-uids.ts";
import {
  ConversationAccumulator,
  firstText,
  readTimestamp,
  recordOrUndefined,
} from "../local-ai/conversation-accumulator.ts";
import { CODEX_LOCAL_PROFILE } from "../local-ai/local-ai-profile.ts";
import { withoutSecrets } from "../local-ai/policy/secret-texts.ts";
import type { LocalAiTurn } from "../local-ai/turn-records.ts";
import { cleanCodexRolloutTitle, codexUserTurnTitle } from "./codex-titles.ts";
import { isEcho, isNonDialogueRecord } from "./non-dialogue-records.ts";
import { recordToTurn } from "./record-to-turn.ts";

const HEADER_KINDS = ["session", "session_meta", "session_metadata"];

/** Reads one log of Codex. */
export class CodexJsonlConversationAccumulator extends ConversationAccumulator {
  protected readonly pluginId = CODEX_LOCAL_PROFILE.pluginId;
  /** Of this log: results name only the call that they answer. */
  readonly #callIdToToolName = new Map<string, string>();
  readonly #turnIds = new NumberedUids();
  #title: string | null = null;
  #hasItems = false;

  protected visitRecord(record: PlainRecord, lineNumber: number): LocalAiTurn | null | undefined {
    const payload = recordOrUndefined(record.payload);
    const kind = firstText(record.type, record.kind) ?? "record";
    const payloadKind = firstText(payload?.type);
    this.noteTime(readTimestamp(record, payload));
    if (HEADER_KINDS.includes(kind)) {
      this.#readHeader(record, payload);
      return null;
    }
    if (payloadKind === "thread_name_updated") this.noteName("person", payload?.thread_name);
    if (isNonDialogueRecord(kind, payloadKind) || (this.#hasItems && isEcho(kind, payloadKind))) return null;
    this.#hasItems ||= kind === "response_item";
    const turn = recordToTurn(record, { lineNumber, kind, toolNames: this.#callIdToToolName });
    return turn && { ...turn, sourceTurnId: this.#turnIds.next(turn.sourceTurnId).uid };
  }

  protected chooseTitle(): string {
    return this.#title ?? this.firstUserTitle ?? cleanCodexRolloutTitle(this.relativePath);
  }

  protected override titleFrom(turn: LocalAiTurn): string | null {
    return codexUserTurnTitle(turn);
  }

  #readHeader(record: PlainRecord, payload: PlainRecord | undefined): void {
    const id = firstText(
      record.id,
      payload?.id,
      record.session_id,
      record.conversation_id,
      payload?.session_id,
    );
    this.sourceConversationId = id ?? this.sourceConversationId;
    const title = firstText(record.title, record.name, payload?.title, payload?.name);
    if (title) this.#title = withoutSecrets(title);
  }
}

export function createCodexJsonlConversationAccumulator(
  relativePath: string,
  modifiedAt: Date | null,
): CodexJsonlConversationAccumulator {
  return new CodexJsonlConversationAccumulator(relativePath, modifiedAt);
}
