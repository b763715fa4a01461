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

/** Programs outside give up 30 seconds after their call, and an answer that waits holds up all others. */
const LONGEST_WAIT_MS = 15_000;
/** Work tells its id as soon as it has begun, unless it copies a whole source before. */
const LONGEST_START_MS = 5_000;

const STILL_AT_WORK: ToldEnd = {
  message: "Still at work. Kestrune's window tells under “Tasks” how it ends.",
};

/** Tells an agent how its work has ended, in the words that the work gives. It goes on when nobody waits any more. */
export async function tellEnd(
  work: Promise<string>,
  { surface, calledAt, abortSignal }: ActionInvocationContext,
): Promise<ToldEnd> {
  const expiry = new Error(STILL_AT_WORK.message);
  const waited = surface === "mcp" ? Math.max(Date.now() - calledAt, 0) : 0;
  const left = Math.max(LONGEST_WAIT_MS - waited, 0);
  try {
    const message = await rejectOnAbort(abortSignal, () => withinTime(left, expiry, work));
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
  invocation: ActionInvocationContext,
): Promise<Partial<Answer>> {
  if (!eventBus || !actsForAnAgent(invocation.ctx.type, invocation.surface)) return start();
  const ends = followEnds(eventBus);
  const begun = start();
  const work = async () => {
    const answer = await begun;
    const refusal = explainUndoneChange({ sideEffectClass: "write" }, answer);
    if (refusal !== undefined) throw new Error(refusal);
    const { exportId, importId = exportId, importIds = [importId] } = recordOf(answer);
    const all = (importIds as readonly string[]).map((id) => ends.waitFor(id));
    return describeAll(all, describe);
  };
  try {
    // First, since a refusal is told as that, however late a person has answered.
    const answer: Partial<Answer> = await withinTime(LONGEST_START_MS, "No id yet", begun).catch(() => ({}));
    return { ...answer, ...(await tellEnd(work(), invocation)) };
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
