import { type PlainRecord, recordOf } from "../../../../../shared/values.ts";
import { withinTime } from "../../../core/workers/within-time.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { rejectOnAbort } from "../../../libs/reject-on-abort.ts";
import type { ActionInvocationContext } from "../action-definition.ts";
import { explainUndoneChange } from "../explain-undone-change.ts";
import { actsForAnAgent } from "../gates/acts-for-an-agent.ts";
import { type EventSource, followEnds } from "./follow-ends.ts";

interface ToldEnd {
  /** Nothing as long as nobody knows. */
  readonly success?: boolean;
  readonly message: string;
}

/** Programs outside give up after 30 seconds, and an answer that waits holds up all others. */
const LONGEST_WAIT_MS = 15_000;

const STILL_AT_WORK: ToldEnd = {
  message: "Still at work. Kestrune's window tells under “Tasks” how it ends.",
};

/** Tells an agent how its work has ended, in the words that the work gives. It goes on when nobody waits any more. */
export async function tellEnd(work: Promise<string>, abortSignal?: AbortSignal): Promise<ToldEnd> {
  const expiry = new Error(STILL_AT_WORK.message);
  try {
    const message = await rejectOnAbort(abortSignal, () => withinTime(LONGEST_WAIT_MS, expiry, work));
    return { success: true, message };
  } catch (error) {
    if (error === expiry || abortSignal?.aborted) return STILL_AT_WORK;
    return { success: false, message: messageOf(error) };
  }
}

/** Starts an export or imports. Agents are answered how it has ended, and others that it has begun. */
export async function startAndTellEnd<Answer extends object>(
  start: () => Promise<Answer>,
  describe: (completions: readonly PlainRecord[]) => string,
  eventBus: EventSource | undefined,
  { ctx, surface, abortSignal }: ActionInvocationContext,
): Promise<Partial<Answer>> {
  if (!eventBus || !actsForAnAgent(ctx.type, surface)) return start();
  const ends = followEnds(eventBus);
  let answer: Partial<Answer> = {};
  // Some copy a whole source before they answer.
  const work = async () => {
    answer = await start();
    const refusal = explainUndoneChange({ sideEffectClass: "write" }, answer);
    if (refusal !== undefined) throw new Error(refusal);
    const { exportId, importId = exportId, importIds = [importId] } = recordOf(answer);
    const all = (importIds as readonly string[]).map((id) => ends.waitFor(id));
    return describeAll(all, describe);
  };
  try {
    const end = await tellEnd(work(), abortSignal);
    return { ...answer, ...end };
  } finally {
    ends.stop();
  }
}

/** Of several files, some may come in and others fail. */
async function describeAll(
  all: readonly Promise<PlainRecord>[],
  describe: (completions: readonly PlainRecord[]) => string,
): Promise<string> {
  const ends = await Promise.allSettled(all);
  const completions = ends.flatMap((end) => (end.status === "fulfilled" ? [end.value] : []));
  const failures = ends.flatMap((end) => (end.status === "rejected" ? [end.reason] : []));
  if (completions.length === 0) throw failures[0];
  const told = describe(completions);
  return failures.length === 0
    ? told
    : `${told} ${failures.length} of ${ends.length} have failed: ${messageOf(failures[0])}`;
}
