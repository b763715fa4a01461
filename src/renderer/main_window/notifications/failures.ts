import { SharedUiChannel } from "../../../../shared/channels/shared-ui.ts";
import { isFollowed } from "../ask/live/follow-answers.ts";
import { bridge } from "../bridge/bridge.ts";
import { Store } from "../bridge/store.ts";
import type { PushedEvent } from "../bridge/use-pushed.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { notify } from "./notify.ts";

/** An error that the main part reported by itself. */
export interface Failure {
  readonly id: string;
  /** The event's name. */
  readonly type: string;
  readonly timestamp: number;
  readonly message: string;
}

export interface Failures {
  /** Newest first. */
  readonly list: readonly Failure[];
  /** Those that came since the user last looked. */
  readonly unread: number;
}

const KEPT_FAILURES = 50;
const NONE: Failures = { list: [], unread: 0 };

/** Imports, deletions, updates of the application and replaced databases say themselves what went wrong. */
const TOLD_ELSEWHERE = /^(import:|update:|reparse:|datastore\.|vault:|database:replaced$|ui:update-status$)/;

export const failureStore = new Store<Failures>(NONE);

export function followFailures(): void {
  bridge.on<PushedEvent>(SharedUiChannel.NOTIFICATIONS_ERROR, (event) => {
    const { executionId } = (event.data ?? {}) as { readonly executionId?: string };
    // The conversation says what went wrong, and what to do.
    if (executionId && isFollowed(executionId)) return;
    const failure = toFailure(event);
    const { list, unread } = failureStore.value;
    // The same failure may come by several ways, and again and again.
    const isSame = ({ type, message }: Failure) =>
      message === failure.message && TOLD_ELSEWHERE.test(type) === TOLD_ELSEWHERE.test(failure.type);
    const isKnown = list.slice(0, unread).some(isSame);
    const others = list.filter((other) => !isSame(other));
    failureStore.set({
      list: [failure, ...others].slice(0, KEPT_FAILURES),
      unread: isKnown ? unread : unread + 1,
    });
    if (!isKnown && !TOLD_ELSEWHERE.test(event.type)) notify("error", failure.message);
  });
}

export const markFailuresRead = (): void => failureStore.set((failures) => ({ ...failures, unread: 0 }));
export const forgetFailures = (): void => failureStore.set(NONE);

export function toFailure({ id, type, timestamp, data }: PushedEvent): Failure {
  const { error, message: ownMessage, status } = (data ?? {}) as Record<string, unknown>;
  const message = [messageIn(error), error, ownMessage, messageIn(status)].find(
    (text) => typeof text === "string" && text !== "",
  );
  return {
    id,
    type,
    timestamp,
    message: typeof message === "string" ? explainBriefly(new Error(message)) : "Something went wrong.",
  };
}

const messageIn = (value: unknown): unknown => (value as { message?: unknown } | null | undefined)?.message;
