import { hash } from "node:crypto";
import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import { userTurnTitleFromTurn } from "./blocks/turn-title.ts";
import { withoutSecrets } from "./policy/secret-texts.ts";
import type { JsonlRecord } from "./reading/stream-jsonl-file.ts";
import type { LocalAiConversation, LocalAiTurn } from "./turn-records.ts";

/** A record of a log in which there is nothing to read. */
export interface SkippedRecordDiagnostic {
  readonly code: "SKIPPED_RECORD";
  readonly sourceRelativePath: string;
  readonly lineNumber: number;
  readonly message: string;
}

const HASH_LENGTH = 16;

/** Reads one log, record by record, and gathers meanwhile what is to be said of the whole conversation. */
export abstract class ConversationAccumulator {
  readonly diagnostics: SkippedRecordDiagnostic[] = [];
  protected readonly relativePath: string;
  protected sourceConversationId: string | null = null;
  protected firstUserTitle: string | null = null;
  readonly #modifiedAt: Date | null;
  readonly #turnIds = new Set<string>();
  /** The last ones. */
  readonly #namesBy: Partial<Record<"person" | "program", string>> = {};
  #createdAt: Date | null = null;
  #updatedAt: Date | null = null;
  #turnCount = 0;

  constructor(relativePath: string, modifiedAt: Date | null) {
    this.relativePath = relativePath;
    this.#modifiedAt = modifiedAt;
  }

  protected abstract readonly pluginId: string;
  /** Reads what is to be known of the conversation. Null when there is nothing else in the record. */
  protected abstract visitRecord(record: PlainRecord, lineNumber: number): LocalAiTurn | null | undefined;
  /** What a conversation is called that was given no name. */
  protected abstract chooseTitle(modifiedAt: Date | null): string;

  /** The turn that a record tells, if it tells one. */
  visit({ value, lineNumber }: JsonlRecord): LocalAiTurn | undefined {
    const turn = isRecord(value) ? this.visitRecord(value, lineNumber) : undefined;
    if (turn === undefined) this.diagnostics.push(skippedDiagnostic(this.relativePath, lineNumber));
    if (!turn) return undefined;
    return turn.isQueued ? turn : this.#take(turn);
  }

  /** To be asked at the end of the log for each turn that was queued. Nothing if it stands there again. */
  takeQueued(turn: LocalAiTurn): LocalAiTurn | undefined {
    return this.isLeftInQueue(turn) ? this.#take(turn) : undefined;
  }

  protected isLeftInQueue(_turn: LocalAiTurn): boolean {
    return true;
  }

  /** The conversation as far as it has been read. */
  finish(): LocalAiConversation {
    const fallback = this.#modifiedAt ?? new Date(0);
    return {
      pluginId: this.pluginId,
      sourceRelativePath: this.relativePath,
      sourceConversationId: this.sourceConversationId ?? `path-${hashIdentity(this.relativePath)}`,
      title: this.#namesBy.person ?? this.#namesBy.program ?? this.chooseTitle(this.#modifiedAt),
      createdAt: this.#createdAt ?? fallback,
      updatedAt: this.#updatedAt ?? fallback,
      turnCount: this.#turnCount,
    };
  }

  protected titleFrom(turn: LocalAiTurn): string | null {
    return userTurnTitleFromTurn(turn);
  }

  /** How the conversation is called in its own program. */
  protected noteName(giver: "person" | "program", name: unknown): void {
    const text = typeof name === "string" ? withoutSecrets(name).trim() : "";
    if (text) this.#namesBy[giver] = text;
  }

  protected noteTime(time: Date | null): void {
    if (!time) return;
    if (!this.#createdAt || time < this.#createdAt) this.#createdAt = time;
    if (!this.#updatedAt || time > this.#updatedAt) this.#updatedAt = time;
  }

  #take(turn: LocalAiTurn): LocalAiTurn {
    this.#turnCount += 1;
    this.firstUserTitle ??= this.titleFrom(turn);
    return { ...turn, sourceTurnId: this.#makeUnique(turn.sourceTurnId, turn.lineNumber) };
  }

  #makeUnique(id: string, lineNumber: number): string {
    const ofLine = `${id}:line-${lineNumber}`;
    let unique = this.#turnIds.has(id) ? ofLine : id;
    for (let count = 2; this.#turnIds.has(unique); count += 1) unique = `${ofLine}:dup-${count}`;
    this.#turnIds.add(unique);
    return unique;
  }
}

export function skippedDiagnostic(sourceRelativePath: string, lineNumber: number): SkippedRecordDiagnostic {
  const message = `Line ${lineNumber} tells no turn of the conversation`;
  return { code: "SKIPPED_RECORD", sourceRelativePath, lineNumber, message };
}

/** The same for a path on every machine. */
export function hashIdentity(relativePath: string): string {
  return hash("sha256", relativePath).slice(0, HASH_LENGTH);
}

const TIME_FIELDS = ["timestamp", "created_at", "createdAt", "time", "ts"];
const FIRST_MILLISECONDS = 1e11;

/** When a record was written, in ISO 8601, seconds or milliseconds. */
export function readTimestamp(...records: readonly (PlainRecord | undefined)[]): Date | null {
  for (const record of records) {
    for (const field of TIME_FIELDS) {
      const value = record?.[field];
      if (typeof value !== "string" && typeof value !== "number") continue;
      const isSeconds = typeof value === "number" && value < FIRST_MILLISECONDS;
      const time = new Date(isSeconds ? value * 1000 : value);
      if (!Number.isNaN(time.getTime())) return time;
    }
  }
  return null;
}

/** The first of the values that is a text and not empty. */
export function firstText(...values: readonly unknown[]): string | undefined {
  return values.find((value): value is string => typeof value === "string" && value !== "");
}

export function recordOrUndefined(value: unknown): PlainRecord | undefined {
  return isRecord(value) ? value : undefined;
}
