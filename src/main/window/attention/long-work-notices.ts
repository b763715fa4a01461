/*
 * Turns bus events about finished work into notices with a title, a body and a link, provided the
 * work took at least a minute. The constructor subscribes to everything at once, and what it
 * subscribed to lasts until shutdown. Imports, exports and actions report their own duration when
 * they end, so one event is enough for them. Answers report none, so their first event is kept in
 * a map by execution id, and the time is measured when the completion arrives.
 */
import { AgentEventType } from "../../../../shared/agent/agent-event-type.ts";
import { AgentRunEventType } from "../../../../shared/agent/agent-run-event-type.ts";
import { ExternalAgentEventType } from "../../../../shared/agent/external-agent-event-type.ts";
import { ExportOperationEventType } from "../../../../shared/channels/export.ts";
import { ImportRunEventType } from "../../../../shared/channels/import.ts";
import { EXPORT_CANCELLED } from "../../../../shared/exports/export-events.ts";
import type { ProviderKind } from "../../../../shared/external-agent/provider-instance.ts";
import type { ImportCompleted, ImportFailed } from "../../../../shared/imports/import-events.ts";
import { showHidden } from "../../../../shared/show-hidden.ts";
import type { BusEvent } from "../../core/event-bus/bus-event.ts";
import { SSEventType } from "../../core/event-bus/ss-event-type.ts";
import { toVaultId } from "../../database/vault-names.ts";
import type { ActionOutcome } from "../../services/action-registry/action-result.ts";
import type { AttentionNotice, AttentionParts } from "./attention.ts";
import { linkToConversation } from "./link-to-conversation.ts";

interface LongWorkParts extends Pick<AttentionParts, "eventBus" | "findAgentName"> {
  readonly show: (notice: AttentionNotice) => unknown;
}

/**
 * Kept from the first event of an answer until it completes, fails or is cancelled. The events of
 * its end are not relied on for the thread or the agent.
 */
interface BegunAnswer {
  readonly threadId: string;
  readonly vaultId?: string | undefined;
  readonly agentId?: string | undefined;
  /** Milliseconds since the epoch. */
  readonly since: number;
}

/** What the events of answers have in common, whoever answers. */
interface AnswerNews {
  readonly executionId: string;
  readonly type?: string;
  readonly threadId?: string;
  readonly vaultId?: string;
  readonly agentId?: string;
  readonly externalRuntimeProvider?: ProviderKind;
  /**
   * A second place where the thread may be named; it is used when the event has no threadId of its
   * own.
   */
  readonly refs?: { readonly threadId?: string };
}

interface ExportEnd {
  readonly datastoreId: string;
  readonly datastoreName: string;
  readonly durationMs: number;
  readonly error?: { readonly code: string };
}

interface ActionNews {
  readonly actionId: string;
  /** Only the end of an action has one. */
  readonly outcome?: ActionOutcome;
  readonly execution: { readonly durationMs: number };
}

/** People wait for anything shorter. */
const LONG_MS = 60_000;

/**
 * Typed as a full record, so a new provider kind does not compile until it has a name here.
 */
const PROGRAMS: Readonly<Record<ProviderKind, string>> = { codex: "Codex", claude: "Claude Code" };

const IMPORT = ImportRunEventType;
const IMPORT_COMPLETIONS = [IMPORT.IMPORT_COMPLETED, IMPORT.UPDATE_COMPLETED, IMPORT.REPARSE_COMPLETED];
const IMPORT_FAILURES = [IMPORT.IMPORT_FAILED, IMPORT.UPDATE_FAILED, IMPORT.REPARSE_FAILED];

/** Tells the end of answers, imports and exports that nobody waits for in front of the window. */
export class LongWorkNotices {
  readonly #parts: LongWorkParts;
  readonly #answers = new Map<string, BegunAnswer>();
  /**
   * One function per subscribed event type, each ending that subscription.
   */
  readonly #subscriptions: (() => void)[] = [];

  constructor(parts: LongWorkParts) {
    // Must come first, as the three methods below reach the event bus through it.
    this.#parts = parts;
    this.#followAnswers();
    this.#followImports();
    this.#followExports();
  }

  shutdown(): void {
    // Emptying the list while reading it makes a second shutdown do nothing.
    for (const end of this.#subscriptions.splice(0)) end();
  }

  #followAnswers(): void {
    const { EXECUTION_QUEUED, EXECUTION_COMPLETED, EXECUTION_FAILED, EXECUTION_CANCELLED } = AgentEventType;
    const { TURN_STARTED, TURN_COMPLETED, TURN_FAILED, TURN_CANCELLED } = ExternalAgentEventType;
    // After a restart, answers go on without being queued again.
    this.#hear<AnswerNews>([EXECUTION_QUEUED, AgentRunEventType.EXECUTION_STARTED, TURN_STARTED], (news) =>
      this.#noteAnswer(news),
    );
    this.#hear<AnswerNews>([EXECUTION_COMPLETED, TURN_COMPLETED], (news) => this.#tellAnswer(news));
    // Failed and cancelled answers are dropped without a notice. Without this their entries would
    // stay in the map.
    this.#hear<AnswerNews>(
      [EXECUTION_FAILED, EXECUTION_CANCELLED, TURN_FAILED, TURN_CANCELLED],
      ({ executionId }) => this.#answers.delete(executionId),
    );
  }

  /**
   * An event without a type counts as a chat; other types are not noted.
   */
  #noteAnswer({ executionId, type = "chat", refs, vaultId, agentId, ...news }: AnswerNews): void {
    const known = this.#answers.get(executionId);
    // A later event may leave out the thread, so the one already known is the last resort. With
    // none at all there is nothing to link to, and the answer is not noted.
    const threadId = news.threadId ?? refs?.threadId ?? known?.threadId;
    if (type !== "chat" || !threadId) return;
    // The order of the spread matters: a known start replaces the new one, so time counts from the
    // first event. Queued at 0 s, started at 50 s and completed at 70 s makes 70 s, which is told;
    // counted from the start it would be 20 s and pass in silence.
    this.#answers.set(executionId, { since: Date.now(), ...known, threadId, vaultId, agentId });
  }

  async #tellAnswer({ executionId, externalRuntimeProvider }: AnswerNews): Promise<void> {
    const answer = this.#answers.get(executionId);
    // Removed before the checks, so that short answers leave nothing behind either, and before the
    // wait for the agent's name.
    this.#answers.delete(executionId);
    // An answer whose beginning was not heard has no start to measure from and is passed over.
    // Exactly 60,000 ms is long enough; 59,999 is not.
    if (!answer || Date.now() - answer.since < LONG_MS) return;
    const { threadId, vaultId, agentId } = answer;
    // An external program is named from the table, without a lookup. Otherwise the agent's name is
    // looked up, and a missing or empty one becomes "The assistant" below.
    const name = externalRuntimeProvider
      ? PROGRAMS[externalRuntimeProvider]
      : agentId && (await this.#parts.findAgentName(agentId));
    this.#parts.show({
      title: "Your answer is ready",
      body: `${showHidden(name || "The assistant")} has answered.`,
      link: linkToConversation(threadId, vaultId),
    });
  }

  #followImports(): void {
    this.#hear<ImportCompleted>(IMPORT_COMPLETIONS, ({ datastoreGuid, vaultId, ...end }) =>
      this.#tellImport(end, end.datastoreName, linkToSource(vaultId, datastoreGuid)),
    );
    // A failed import links to the list of imports instead of to its source.
    this.#hear<ImportFailed>(IMPORT_FAILURES, (end) =>
      this.#tellImport(end, `${end.datastoreName} could not be imported.`, "kestrune://app/imports"),
    );
  }

  /**
   * An event without a duration counts as 0 ms and is therefore not told.
   */
  #tellImport({ durationMs = 0 }: Pick<ImportFailed, "durationMs">, body: string, link: string): void {
    if (durationMs < LONG_MS) return;
    this.#parts.show({ title: "The import has ended", body, link });
  }

  #followExports(): void {
    const { OPERATION_COMPLETED, OPERATION_FAILED } = ExportOperationEventType;
    // Success and failure share one listener; the event's type decides on the text. The vault
    // comes from the metadata of the event, as its data has none.
    this.#hear<ExportEnd>([OPERATION_COMPLETED, OPERATION_FAILED], (end, { type, metadata }) => {
      const { datastoreId, datastoreName, durationMs, error } = end;
      // A cancelled export arrives as an error with its own code and is passed over, however long
      // it ran.
      if (durationMs < LONG_MS || error?.code === EXPORT_CANCELLED) return;
      this.#parts.show({
        title: "The export has ended",
        body: type === OPERATION_FAILED ? `${datastoreName} could not be exported.` : datastoreName,
        link: linkToSource(metadata?.vaultId, datastoreId),
      });
    });
    // Collections, and entries of several sources, are exported by an action.
    this.#hear<ActionNews>([SSEventType.SYSTEM_ACTION], ({ actionId, outcome, execution }) => {
      // The same event type is heard for other actions and for stages before the end, which have
      // no outcome yet.
      if (actionId !== "export.materialize" || !outcome || outcome === "cancelled") return;
      if (execution.durationMs < LONG_MS) return;
      this.#parts.show({
        title: "The export has ended",
        body:
          outcome === "failed"
            ? "What you had chosen could not be exported."
            : "It was of entries that you had chosen.",
        link: "kestrune://app/activity?show=tasks",
      });
    });
  }

  /**
   * Subscribes one listener to several types and keeps what ends each subscription. The type News
   * is the caller's word and is not checked at run time.
   */
  #hear<News>(types: readonly string[], listener: (news: News, event: BusEvent) => unknown): void {
    for (const type of types) {
      this.#subscriptions.push(
        this.#parts.eventBus.subscribe(type, (event) => listener(event.data as News, event)),
      );
    }
  }
}

/**
 * The guid is encoded, so a slash or question mark in it cannot change the address. Without a
 * vault the address names the source alone.
 */
function linkToSource(vaultId: string | undefined, datastoreGuid: string): string {
  const source = `datastore/guid/${encodeURIComponent(datastoreGuid)}`;
  return vaultId ? `kestrune://vault/${toVaultId(vaultId)}/${source}` : `kestrune://${source}`;
}
