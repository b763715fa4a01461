/*
 * Gathers the events of one externally answered turn and, on the first terminal event, turns them
 * into the record to be persisted. Text goes both into a flat string and into the ordered parts,
 * so the two must be cut and extended alike. Tool calls and approvals are merged by id, so that a
 * request and its result end up as one entry. Until the end, the gathered state can be read as a
 * snapshot for display or for a draft, and the names of begun changes are held apart so that an
 * early stop can still report them.
 */
import { ExternalAgentEventType } from "../../../../../shared/agent/external-agent-event-type.ts";
import type { MessageAttachment } from "../../../../../shared/agent/message-attachment.ts";
import type { TurnPart } from "../../../../../shared/agent/turn-parts.ts";
import type { ActiveExternalTurn } from "../../../../../shared/external-agent/active-external-turn.ts";
import type { RuntimeDiagnostic } from "../../../../../shared/external-agent/external-runtime-status.ts";
import type { ProviderKind } from "../../../../../shared/external-agent/provider-instance.ts";
import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import type { AnswerDraft } from "../../agent/engine/chat/answer-draft.ts";
import { PARAGRAPH } from "../../agent/engine/steps/add-last-words.ts";
import { listBegunChanges } from "../../agent/engine/steps/explain-stop.ts";
import { findClosingWords } from "../../agent/engine/steps/run-end.ts";
import type {
  ExternalRuntimeApproval,
  ExternalRuntimeTool,
  ExternalRuntimeTurnPersistenceInput,
  ExternalVendorRefs,
} from "../../agent/engine/turns/external-runtime-turn.ts";
import { type TextPlace, TurnPartsBuilder } from "../../agent/memory/parts/turn-parts-builder.ts";
import type { ExternalRuntimeEvent } from "../runtime/external-runtime-event.ts";
import type { TerminalStatus } from "../runtime/external-runtime-session-store.ts";
import type { TerminalReason } from "../runtime/terminal-reason.ts";
import { keepCitations } from "./keep-citations.ts";
import { normalizeApprovalStatus } from "./normalize-approval-status.ts";
import { readToolOutput } from "./read-tool-output.ts";

/** A turn as it begins. */
export interface ExternalTurnStart {
  readonly runId: string;
  readonly executionId: string;
  readonly threadId: string;
  readonly vaultId: string;
  readonly providerKind: ProviderKind;
  readonly externalRuntimeInstanceId: string;
  readonly model?: string | undefined;
  readonly userPrompt: string;
  readonly attachments?: readonly MessageAttachment[] | undefined;
  /** Milliseconds since the epoch. */
  readonly startedAt: number;
  readonly scopeLockHash: string;
  readonly vendorRefs?: ExternalVendorRefs | undefined;
}

type Payload = Readonly<PlainRecord>;

/**
 * Counted as string length is, in UTF-16 units, and applied to the text held at the moment, so
 * replaced text gives its room back.
 */
const MAX_ANSWER_CHARACTERS = 1_000_000;

/**
 * Used only where the terminal event brings no reason of its own.
 */
const REASONS: Readonly<Record<TerminalStatus, TerminalReason>> = {
  completed: "completed",
  failed: "runtime_error",
  cancelled: "cancelled",
};

/** What is known of a turn while a program answers it. */
export class LiveExternalTurn {
  /**
   * The vendor references are split off because later events add to them, while the rest stays as
   * given.
   */
  readonly #start: Omit<ExternalTurnStart, "vendorRefs">;
  readonly #parts: TurnPartsBuilder;
  /**
   * Kept in the order of first mention, since a result takes the place of its request instead of
   * moving to the end.
   */
  readonly #tools: ExternalRuntimeTool[] = [];
  readonly #approvals: ExternalRuntimeApproval[] = [];
  readonly #warnings: Partial<RuntimeDiagnostic>[] = [];
  readonly #errors: Partial<RuntimeDiagnostic>[] = [];
  /** The names of what it has begun to change. */
  readonly #changes = new Set<string>();
  #draft: AnswerDraft | undefined;
  #vendorRefs: ExternalVendorRefs;
  /**
   * The made-up id of the latest question that came without one, held until an answer without an
   * id takes it.
   */
  #unnamedQuestion: string | undefined;
  #text = "";
  #isTextCut = false;
  #isFinalized = false;

  constructor({ vendorRefs = {}, ...start }: ExternalTurnStart) {
    this.#start = start;
    this.#vendorRefs = vendorRefs;
    this.#parts = new TurnPartsBuilder(start.executionId);
  }

  /** Where new words stand: behind all others, or in the place of the last ones. */
  placeText({ replacedLength }: Payload): TextPlace {
    // With the end at offset 12 and a replacedLength of 5, new words start at 7. A missing or
    // non-numeric length counts as 0, and one greater than the offset stops at 0.
    const end = this.#parts.textEnd;
    return { ...end, offset: Math.max(0, end.offset - (Number(replacedLength) || 0)) };
  }

  describe(): ActiveExternalTurn {
    const { runId, executionId, threadId, providerKind, userPrompt, attachments, startedAt } = this.#start;
    return {
      runId,
      executionId,
      threadId,
      providerKind,
      prompt: userPrompt,
      createdAt: startedAt,
      parts: this.#parts.toOrderedParts(),
      ...(attachments && { attachments }),
    };
  }

  /** What a later answer has to know if the application ends now. */
  listBeginning(): readonly TurnPart[] {
    const parts = this.#parts.toOrderedParts();
    if (this.#changes.size === 0) return parts;
    const { executionId } = this.#start;
    // One seq after the last text puts the list of changes behind it. The part is added only to
    // the returned array, not to the builder, so repeated calls don't pile up copies.
    const place = { partId: "changes", executionId, seq: this.#parts.textEnd.seq + 1 };
    return [...parts, { kind: "text", ...place, text: listBegunChanges([...this.#changes]) }];
  }

  /**
   * Until a draft is given, noting a change only remembers its name, and ending the draft does
   * nothing.
   */
  keepDraft(draft: AnswerDraft): void {
    this.#draft = draft;
  }

  /** To be called before the change. */
  async noteChange(actionName: string): Promise<void> {
    // The name goes in before the save, so that a draft which reads this turn while saving already
    // finds it.
    this.#changes.add(actionName);
    await this.#draft?.save();
  }

  /** To be called before the answer itself is kept, and when nobody wants it any more. */
  async endDraft(): Promise<void> {
    const draft = this.#draft;
    // Cleared before the wait, so that a second call, or a change noted meanwhile, no longer
    // reaches a draft that is being ended.
    this.#draft = undefined;
    await draft?.end();
  }

  /** What is still to be said where the answer ends too early, or has no word for what it has changed. */
  findLastWords(status: TerminalStatus): string | undefined {
    const changes = [...this.#changes];
    // A completed turn that changed something but said nothing gets the list of changes as its
    // only words.
    if (status === "completed" && !this.#text && changes.length > 0) return listBegunChanges(changes);
    const outcome = status === "failed" ? "failed_transient" : status;
    const error = status === "failed" ? outcome : undefined;
    const words = findClosingWords({ outcome, error }, changes);
    // The paragraph break is needed only behind text that is already there. The words are
    // returned, not added to the turn's own text.
    return words && this.#text ? PARAGRAPH + words : words;
  }

  record({ type, refs, payload }: ExternalRuntimeEvent): ExternalRuntimeTurnPersistenceInput | undefined {
    // Late events are dropped, so a turn yields at most one record. That record shares its arrays
    // with this object, and this check keeps later events from altering them.
    if (this.#isFinalized) return undefined;
    // Later ids replace earlier ones, and an event without ids leaves the known ones standing. The
    // session hash in refs wins over the one in the payload.
    this.#vendorRefs = {
      ...this.#vendorRefs,
      ...pickTexts(payload, ["vendorTurnId", "vendorThreadId", "vendorSessionHash"]),
      ...(refs.vendorSessionHash !== undefined && { vendorSessionHash: refs.vendorSessionHash }),
    };
    switch (type) {
      case ExternalAgentEventType.CONTENT_DELTA:
        this.#addText(payload);
        return undefined;
      case ExternalAgentEventType.TOOL_REQUESTED:
        this.#addToolCall(payload);
        return undefined;
      case ExternalAgentEventType.TOOL_COMPLETED:
        this.#addToolResult(payload);
        return undefined;
      case ExternalAgentEventType.APPROVAL_REQUESTED:
        this.#addApproval(payload, "pending");
        return undefined;
      case ExternalAgentEventType.APPROVAL_RESOLVED:
        // The fallback counts only if the answer carries neither a known status nor a known
        // decision.
        this.#addApproval(payload, "not_required");
        return undefined;
      case ExternalAgentEventType.WARNING:
        this.#warnings.push(readDiagnostic(payload));
        return undefined;
      case ExternalAgentEventType.ERROR:
        this.#errors.push(readDiagnostic(payload));
        return undefined;
      case ExternalAgentEventType.TURN_COMPLETED:
        return this.#finalize("completed", payload);
      case ExternalAgentEventType.TURN_FAILED:
        // The failure itself joins the errors before the record is built, even if its payload
        // holds no diagnostic fields.
        this.#errors.push(readDiagnostic(payload));
        return this.#finalize("failed", payload);
      case ExternalAgentEventType.TURN_CANCELLED:
        return this.#finalize("cancelled", payload);
      default:
        return undefined;
    }
  }

  #addText(payload: Payload): void {
    const { delta } = payload;
    // An empty delta is skipped whole, its replacedLength included.
    if (typeof delta !== "string" || delta === "") return;
    const { offset } = this.placeText(payload);
    // Taken from the limited offset, not from the payload, so that string and parts lose the same
    // number of characters: with the end at 5 and a replacedLength of 9, five are cut.
    const replacedLength = this.#parts.textEnd.offset - offset;
    // Without the check, a length of 0 would become slice(0, 0) and wipe the whole answer.
    if (replacedLength > 0) this.#text = this.#text.slice(0, -replacedLength);
    // The room is measured after the replacement. With 999,990 characters held, a delta of 25
    // keeps its first 10 and marks the text as cut.
    const kept = delta.slice(0, MAX_ANSWER_CHARACTERS - this.#text.length);
    this.#isTextCut ||= kept.length < delta.length;
    this.#text += kept;
    this.#parts.text(kept, offset);
  }

  #addToolCall(payload: Payload): void {
    const call = this.#readToolCall(payload, "requested");
    // A repeated request for a known id changes nothing; the first name and arguments stand.
    if (this.#tools.some(({ toolCallId }) => toolCallId === call.toolCallId)) return;
    this.#tools.push(call);
    const args = [payload.args, payload.input].find(isRecord) ?? {};
    this.#parts.toolCall(call.toolCallId, call.toolName, args);
  }

  #addToolResult(payload: Payload): void {
    const { isError, durationMs } = payload;
    // An explicit success wins; only without one is isError inverted, so isError true alone gives
    // false.
    const success =
      payload.success === undefined && typeof isError === "boolean" ? !isError : payload.success;
    const privateMeta = keepCitations(payload.privateMeta);
    const output = readToolOutput(payload.result);
    // Absent fields are left out instead of being set to undefined, because the merge below would
    // otherwise erase what the request had stored.
    const result: ExternalRuntimeTool = {
      ...this.#readToolCall(payload, "completed"),
      ...(typeof success === "boolean" && { success }),
      ...(typeof durationMs === "number" && { durationMs }),
      ...pickTexts(payload, ["error"]),
      ...(output !== undefined && { output }),
      ...(privateMeta && { privateMeta }),
    };
    // Without a match the index is -1, which reads as undefined below, so the result then supplies
    // its own id and name.
    const index = this.#tools.findIndex((tool) => isSameCall(tool, result));
    // The call keeps its id, by which its part of the turn finds its result.
    const { toolCallId, toolName } = this.#tools[index] ?? result;
    // The request's name is restored too, as a result that names no tool carries the default
    // external_tool.
    const tool = { ...this.#tools[index], ...result, toolCallId, toolName };
    // Splicing at the array's length removes nothing and appends, so a result without a known
    // request becomes a new entry.
    this.#tools.splice(index < 0 ? this.#tools.length : index, 1, tool);
    // Without a success flag, the absence of an error counts as done. An error "timeout" alone
    // thus means not done, with "timeout" as the reason.
    const isDone = result.success ?? result.error === undefined;
    // Plain output text can stand in for a missing error, but structured output can't.
    const reason = result.error ?? (typeof output === "string" ? output : undefined);
    this.#parts.toolResult(toolCallId, isDone, isDone ? undefined : reason);
  }

  #readToolCall(payload: Payload, defaultStatus: string): ExternalRuntimeTool {
    const {
      toolCallId,
      toolName = "external_tool",
      status = defaultStatus,
    } = pickTexts(payload, ["toolCallId", "toolName", "status"]);
    const vendorIds = pickTexts(payload, ["vendorCallId", "vendorItemId", "vendorTurnId"]);
    const { vendorCallId, vendorItemId } = vendorIds;
    // The last resort counts the tools held so far: with two of them, a nameless-id call of
    // "search" becomes "search-3".
    const id = toolCallId ?? vendorCallId ?? vendorItemId ?? `${toolName}-${this.#tools.length + 1}`;
    return { toolCallId: id, toolName, ...vendorIds, status };
  }

  #addApproval(payload: Payload, fallbackStatus: "pending" | "not_required"): void {
    const ids = pickTexts(payload, ["vendorItemId", "vendorTurnId", "toolCallId"]);
    const { approvalId: givenId } = pickTexts(payload, ["approvalId"]);
    // Question and answer meet only if both arrive at the same id here, so the order of these
    // sources has to be the same for both.
    const approvalId = givenId ?? ids.vendorItemId ?? this.#nameApproval(fallbackStatus === "pending");
    const status =
      normalizeApprovalStatus(payload.status) ?? normalizeApprovalStatus(payload.decision) ?? fallbackStatus;
    const index = this.#approvals.findIndex((approval) => approval.approvalId === approvalId);
    // Ids known from the question survive an answer that omits them, while the status is always
    // replaced.
    const approval = { ...this.#approvals[index], ...ids, approvalId, status };
    this.#approvals.splice(index < 0 ? this.#approvals.length : index, 1, approval);
  }

  /** An answer that names no question is one to the question before it. */
  #nameApproval(isQuestion: boolean): string {
    // With nothing recorded, an unnamed question becomes approval-1 and the unnamed answer after
    // it takes the same name. Another unnamed answer then finds no open question and becomes
    // approval-2.
    const next = `approval-${this.#approvals.length + 1}`;
    const name = isQuestion ? next : (this.#unnamedQuestion ?? next);
    this.#unnamedQuestion = isQuestion ? name : undefined;
    return name;
  }

  #finalize(status: TerminalStatus, payload: Payload): ExternalRuntimeTurnPersistenceInput {
    this.#isFinalized = true;
    if (this.#isTextCut) {
      // Added once at the end, however many deltas were cut.
      this.#warnings.push({
        diagnosticCode: "external_assistant_text_truncated",
        detail: `Assistant text exceeded ${MAX_ANSWER_CHARACTERS} characters`,
        recoverable: true,
      });
    }
    // Read once, so that the end time and the duration agree.
    const completedAt = Date.now();
    const { terminalReason = REASONS[status] } = pickTexts(payload, ["terminalReason"]);
    return {
      ...this.#start,
      assistantText: this.#text,
      status,
      terminalReason,
      completedAt,
      durationMs: completedAt - this.#start.startedAt,
      vendorRefs: this.#vendorRefs,
      tools: this.#tools,
      approvals: this.#approvals,
      warnings: this.#warnings,
      errors: this.#errors,
      orderedParts: this.#parts.toOrderedParts(),
    };
  }
}

function isSameCall(call: ExternalRuntimeTool, result: ExternalRuntimeTool): boolean {
  // One shared id is enough. The check for undefined keeps two calls that both lack an id from
  // passing as the same.
  return (["toolCallId", "vendorCallId", "vendorItemId"] as const).some(
    (name) => result[name] !== undefined && call[name] === result[name],
  );
}

function readDiagnostic(payload: Payload): Partial<RuntimeDiagnostic> {
  const { recoverable } = payload;
  return {
    ...pickTexts(payload, ["diagnosticCode", "detail"]),
    ...(typeof recoverable === "boolean" && { recoverable }),
    ...pickTexts(payload, ["nextAction"]),
  };
}

/** Those of the fields that hold a text. */
function pickTexts<Name extends string>(
  payload: Payload,
  names: readonly Name[],
): { readonly [Field in Name]?: string } {
  // Empty strings count as absent, which lets the callers' defaults and ?? chains move on to the
  // next source.
  const texts = names.filter((name) => typeof payload[name] === "string" && payload[name] !== "");
  return Object.fromEntries(texts.map((name) => [name, payload[name]])) as { [Field in Name]?: string };
}
