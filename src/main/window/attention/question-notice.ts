/*
 * Keeps a map of the questions that agents or the app have put to the user, and one notification
 * that sums them up. A new question enters the map, the askers' names are looked up, and a fresh
 * notification takes the place of the old one. Events that end questions take them out of the map,
 * and an empty map closes the notification. Expired questions are sorted out on these same
 * occasions, not by a timer.
 */
import { HITLEventType } from "../../../../shared/agent/hitl-event-type.ts";
import type { HITLRequest, HITLResponse } from "../../../../shared/agent/hitl-request.ts";
import { showHidden } from "../../../../shared/show-hidden.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import type { ShownNotification } from "../dialogs/show-notification.ts";
import type { AttentionNotice, AttentionParts } from "./attention.ts";
import { linkToConversation } from "./link-to-conversation.ts";

interface QuestionNoticeParts extends Pick<AttentionParts, "eventBus" | "findAgentName"> {
  readonly show: (notice: AttentionNotice) => ShownNotification | undefined;
}

/** What the events tell, each in its own way, of questions that are no longer open. */
interface ClosedQuestions {
  /**
   * An ending may name its question here or inside the response, or name an execution instead.
   */
  readonly requestId?: string;
  readonly executionId?: string;
  readonly response?: HITLResponse;
}

const ALL_QUESTIONS = "kestrune://app/activity?show=questions";

/** One notification for all questions that are open. It goes with the last of them. */
export class QuestionNotice {
  readonly #parts: QuestionNoticeParts;
  readonly #open = new Map<string, HITLRequest>();
  readonly #subscriptions: readonly (() => void)[];
  #shown: ShownNotification | undefined;

  constructor(parts: QuestionNoticeParts) {
    this.#parts = parts;
    this.#subscriptions = this.#follow(parts.eventBus);
  }

  shutdown(): void {
    // Subscriptions end first, so that no further event starts a notification after the last one
    // is closed.
    for (const end of this.#subscriptions) end();
    this.#withdraw();
  }

  #follow(eventBus: Pick<CentralEventBus, "subscribe">): readonly (() => void)[] {
    // Everything in HITLEventType other than the creation is taken for an ending. A type added
    // there is heard as one, without a change here.
    const { REQUEST_CREATED, ...ENDINGS } = HITLEventType;
    return [
      eventBus.subscribe(REQUEST_CREATED, ({ data }) =>
        this.#tell((data as { request: HITLRequest }).request),
      ),
      ...Object.values(ENDINGS).map((type) =>
        eventBus.subscribe(type, ({ data }) => this.#forget(data as ClosedQuestions)),
      ),
    ];
  }

  async #tell(question: HITLRequest): Promise<void> {
    this.#open.set(question.id, question);
    // Sweeps out questions that have expired, so that they are not counted below. The new one goes
    // too if its time is already past, and the check after the wait then stops.
    this.#forget({});
    const open = [...this.#open.values()];
    // A set, so an asker with several questions is named once: two questions from Ada read "2
    // questions wait, from Ada."
    const askers = new Set(await Promise.all(open.map((each) => this.#nameAsker(each))));
    // It may have been answered meanwhile, or another one has come that tells of this one, too.
    if (!this.#open.has(question.id) || [...this.#open.keys()].at(-1) !== question.id) return;
    const names = new Intl.ListFormat("en").format(askers);
    const notice = this.#parts.show({
      title: "Kestrune needs your answer",
      body: open.length === 1 ? `${names} asks.` : `${open.length} questions wait, from ${names}.`,
      link: open.length === 1 ? linkToQuestion(question) : ALL_QUESTIONS,
    });
    // When nothing was shown, the earlier notification stays as it is.
    if (!notice) return;
    this.#withdraw();
    this.#shown = notice;
  }

  #forget({ requestId, executionId, response }: ClosedQuestions): void {
    // Without expiresAt a question stays open until an event ends it. Deleting from a map while
    // going through its values is allowed and skips no other entry.
    for (const { id, executionId: asker, expiresAt = Infinity } of this.#open.values()) {
      // An execution may have several questions open; news that names the execution closes them
      // all.
      const isClosed = id === (requestId ?? response?.requestId) || asker === executionId;
      if (isClosed || expiresAt <= Date.now()) this.#open.delete(id);
    }
    if (this.#open.size === 0) this.#withdraw();
  }

  #withdraw(): void {
    // Forgetting the closed notification makes repeated calls harmless, as when several endings
    // find the map empty.
    this.#shown?.close();
    this.#shown = undefined;
  }

  async #nameAsker({ requestedBy: { actorId, actorName, actorType } }: HITLRequest): Promise<string> {
    if (actorType === "app") return "Kestrune";
    // A name in the request spares the lookup.
    const name = actorName ?? (await this.#parts.findAgentName(actorId));
    return showHidden(name ?? "The assistant");
  }
}

function linkToQuestion({ metadata }: HITLRequest): string {
  // The metadata is checked at run time. Without a thread the link leads to the list of questions;
  // without a vault it leads to the conversation outside any vault.
  const { threadId, vaultId } = metadata ?? {};
  if (typeof threadId !== "string") return ALL_QUESTIONS;
  return linkToConversation(threadId, typeof vaultId === "string" ? vaultId : undefined);
}
