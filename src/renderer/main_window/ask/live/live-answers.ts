import type { ActiveChat } from "../../../../../shared/agent/agent-threads.ts";
import type { MessageAttachment } from "../../../../../shared/agent/message-attachment.ts";
import { toTurnPartEvent } from "../../../../../shared/agent/to-turn-part-event.ts";
import {
  applyTurnPartEvent,
  type TurnPart,
  type TurnPartState,
} from "../../../../../shared/agent/turn-parts.ts";
import {
  type StreamError,
  type StreamPayload,
  StreamRendererChannel,
} from "../../../../../shared/channels/stream.ts";
import type { ProviderKind } from "../../../../../shared/external-agent/provider-instance.ts";
import { Store } from "../../bridge/store.ts";
import { toOutsidePartEvent } from "./to-outside-part-event.ts";

/** An answer that is wanted, is written or has ended since the window opened. */
export interface LiveAnswer {
  readonly executionId: string;
  readonly threadId: string;
  /** What was asked; empty until that is known. */
  readonly prompt: string;
  /** What went with it, where this window has sent it. */
  readonly attachments?: readonly MessageAttachment[] | undefined;
  /** Milliseconds since the epoch. */
  readonly askedAt: number;
  readonly state: "waiting" | "writing" | "paused" | "done" | "stopped" | "failed";
  /** In their order. One that hasn't changed stays the same object. */
  readonly parts: readonly TurnPart[];
  readonly waitsFor?: ActiveChat["waitsFor"];
  /** Why it failed, or its last attempt did. */
  readonly error?: StreamError;
  /** Only where an assistant outside answers. */
  readonly outside?: OutsideRun | undefined;
}

export interface OutsideRun {
  /** By which it is stopped. */
  readonly runId: string;
  /** Whose assistant it is: its maker gets all that is read for the answer. */
  readonly providerKind: ProviderKind;
}

/** An answer that is open in the main part. */
export type OpenAnswer = ActiveChat & Pick<LiveAnswer, "attachments" | "outside">;

export type LiveAnswersById = ReadonlyMap<string, LiveAnswer>;

export type NewAnswer = Pick<LiveAnswer, "executionId" | "threadId"> &
  Partial<Pick<LiveAnswer, "prompt" | "attachments" | "outside">>;

/** A channel, and what was told over it. */
type News = readonly [channel: string, payload: StreamPayload];

const KEPT_ENDED_ANSWERS = 40;

const STATES: Readonly<Record<ActiveChat["status"], LiveAnswer["state"]>> = {
  pending: "waiting",
  running: "writing",
  paused: "paused",
};

/** Every second picture is enough to read along, and leaves the others to scrolling and typing. */
const inSecondFrame = (show: () => void): void =>
  void requestAnimationFrame(() => requestAnimationFrame(show));

export const isOpen = ({ state }: Pick<LiveAnswer, "state">): boolean =>
  state === "waiting" || state === "writing" || state === "paused";

/** Puts answers together from what the main part tells of them piece by piece. */
export class LiveAnswers {
  readonly store = new Store<LiveAnswersById>(new Map());
  /** Whether the open answers were read. After a start of the application, that takes some seconds. */
  readonly areOpenKnown = new Store(false);
  readonly #parts = new Map<string, TurnPartState>();
  readonly #grown = new Set<string>();
  readonly #forgotten = new Set<string>();
  /** What is told of unknown answers while the open ones are read: they may turn out to be among these. */
  readonly #early = new Map<string, News[]>();
  #readingCount = 0;
  readonly #nextFrame: (show: () => void) => void;

  /** Texts grow many times between two pictures of the screen: they are shown when the next one is drawn. */
  constructor(nextFrame = inSecondFrame) {
    this.#nextFrame = nextFrame;
  }

  get isReading(): boolean {
    return this.#readingCount > 0;
  }

  /** Whoever knows more of an answer that has begun may say it later. */
  begin({ executionId, threadId, prompt = "", attachments, outside }: NewAnswer): void {
    const known = this.#find(executionId);
    if (known) {
      if (prompt) this.#put({ ...known, threadId, prompt, attachments });
      return;
    }
    this.#parts.set(executionId, new Map());
    const question = { executionId, threadId, prompt, attachments, askedAt: Date.now() };
    // Assistants outside have no queue.
    if (outside) this.#put({ ...question, state: "writing", parts: [], outside });
    else this.#put({ ...question, state: "waiting", parts: [] });
  }

  /** For an answer that can be told of before it is known here: it may have failed at once. */
  async beginAs(start: () => Promise<NewAnswer>): Promise<NewAnswer> {
    return this.#missNothing(async () => {
      const answer = await start();
      this.begin(answer);
      this.#hearEarly(answer.executionId);
      return answer;
    });
  }

  /** Reads all answers that are open in the main part. Of those that the window follows already it knows the texts. */
  async read(readOpen: () => Promise<readonly OpenAnswer[]>): Promise<void> {
    const followed = this.store.value;
    try {
      await this.#missNothing(async () => this.#take(await readOpen(), followed));
    } finally {
      // An assistant that can't even say it writes nothing.
      this.areOpenKnown.set(true);
    }
  }

  async #missNothing<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#readingCount += 1;
    try {
      return await work();
    } finally {
      this.#readingCount -= 1;
      if (!this.isReading) this.#early.clear();
    }
  }

  #take(chats: readonly OpenAnswer[], followed: LiveAnswersById): void {
    for (const chat of chats) {
      const { executionId } = chat;
      const isGone = this.#forgotten.has(executionId) || this.#hasEndedSince(followed, executionId);
      if (!isGone) this.#takeOne(chat);
    }
    const listed = new Set(chats.map(({ executionId }) => executionId));
    for (const executionId of followed.keys()) {
      const answer = this.#find(executionId);
      if (answer && isOpen(answer) && !listed.has(executionId)) this.end(executionId, "done");
    }
  }

  /** What was open when the list was made may have ended before it came. One that is tried again is in the next list, too. */
  #hasEndedSince(followed: LiveAnswersById, executionId: string): boolean {
    const before = followed.get(executionId);
    const now = this.#find(executionId);
    return now !== undefined && !isOpen(now) && (before === undefined || isOpen(before));
  }

  hear(channel: string, payload: StreamPayload): void {
    const { executionId = "" } = payload;
    const parts = this.#parts.get(executionId);
    if (!parts) this.#keepEarly(executionId, [channel, payload]);
    else if (channel === StreamRendererChannel.AGENT_COMPLETE) this.end(executionId, "done");
    else if (channel === StreamRendererChannel.AGENT_ABORTED) this.end(executionId, "stopped");
    else if (channel === StreamRendererChannel.AGENT_ERROR) this.#fail(executionId, payload);
    else {
      const isOutside = this.#find(executionId)?.outside !== undefined;
      const event = isOutside
        ? toOutsidePartEvent(channel, payload, parts)
        : toTurnPartEvent(channel, payload);
      if (!event) return;
      // What a tool gave back is kept elsewhere; as long as the window is open, it has it at hand.
      applyTurnPartEvent(parts, event.kind === "tool_result" ? { ...event, result: payload.result } : event);
      this.#showSoon(executionId);
    }
  }

  end(executionId: string, state: "done" | "stopped"): void {
    const answer = this.#find(executionId);
    // Another attempt can be done before any of its words were drawn.
    const isDoneAfterAll = answer?.state === "failed" && state === "done";
    if (!answer || !(isOpen(answer) || isDoneAfterAll)) return;
    const { waitsFor: _waitsFor, error: _error, ...rest } = answer;
    this.#put({ ...rest, state, parts: this.#listParts(executionId) });
    this.#forgetOldest();
  }

  /** For a message that was taken back before it had its turn. */
  forget(executionId: string): void {
    // What is being read may still tell of it.
    this.#forgotten.add(executionId);
    this.#parts.delete(executionId);
    this.store.set((answers) => new Map([...answers].filter(([id]) => id !== executionId)));
  }

  #takeOne({ executionId, threadId, prompt, createdAt, status, parts, waitsFor, ...more }: OpenAnswer): void {
    const known = this.#find(executionId);
    const { attachments = known?.attachments, outside } = more;
    // One that has failed is followed too: it may be tried again.
    const isFollowed = known !== undefined && (isOpen(known) || known.state === "failed");
    if (!isFollowed) this.#parts.set(executionId, new Map(parts.map((part) => [part.partId, part])));
    this.#put({
      executionId,
      threadId,
      prompt,
      askedAt: createdAt,
      state: STATES[status],
      parts: this.#listParts(executionId),
      ...(waitsFor && { waitsFor }),
      ...(attachments && { attachments }),
      ...(outside && { outside }),
      ...(known?.error && { error: known.error }),
    });
    this.#hearEarly(executionId);
  }

  #hearEarly(executionId: string): void {
    for (const [channel, payload] of this.#early.get(executionId) ?? []) this.hear(channel, payload);
    this.#early.delete(executionId);
  }

  #keepEarly(executionId: string, news: News): void {
    if (!this.isReading) return;
    const earlier = this.#early.get(executionId);
    if (earlier) earlier.push(news);
    else this.#early.set(executionId, [news]);
  }

  /** Another attempt writes the answer anew. */
  #fail(executionId: string, { error = { message: "" }, willRetry }: StreamPayload): void {
    const answer = this.#find(executionId);
    this.#parts.set(executionId, new Map());
    this.#grown.delete(executionId);
    if (answer) this.#put({ ...answer, state: willRetry ? answer.state : "failed", parts: [], error });
  }

  #showSoon(executionId: string): void {
    if (this.#grown.size === 0) this.#nextFrame(() => this.#showGrown());
    this.#grown.add(executionId);
  }

  #showGrown(): void {
    const grown = [...this.#grown];
    this.#grown.clear();
    const answers = new Map(this.store.value);
    for (const executionId of grown) {
      const answer = answers.get(executionId);
      if (!answer) continue;
      const { error: _error, ...rest } = answer;
      const parts = this.#listParts(executionId);
      const hasBegun = answer.state === "waiting" || answer.state === "failed";
      // What was allowed is done while the answer still waits for another one.
      answers.set(executionId, {
        ...rest,
        parts,
        ...(hasBegun && { state: "writing", waitsFor: undefined }),
      });
    }
    this.store.set(answers);
  }

  #listParts(executionId: string): readonly TurnPart[] {
    const parts = [...(this.#parts.get(executionId)?.values() ?? [])];
    return parts.sort((one, other) => one.seq - other.seq);
  }

  #find(executionId: string): LiveAnswer | undefined {
    return this.store.value.get(executionId);
  }

  #put(answer: LiveAnswer): void {
    this.store.set((answers) => new Map(answers).set(answer.executionId, answer));
  }

  #forgetOldest(): void {
    const ended = [...this.store.value.values()].filter((answer) => !isOpen(answer));
    const forgotten = ended.slice(0, Math.max(0, ended.length - KEPT_ENDED_ANSWERS));
    if (forgotten.length === 0) return;
    const answers = new Map(this.store.value);
    for (const { executionId } of forgotten) {
      answers.delete(executionId);
      this.#parts.delete(executionId);
    }
    this.store.set(answers);
  }
}
