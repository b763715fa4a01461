import { useSyncExternalStore } from "react";
import { useStore } from "../../bridge/store.ts";
import { MAKERS } from "../../outside-assistants/makers.ts";
import { liveAnswers } from "./follow-answers.ts";
import { isOpen, type LiveAnswer } from "./live-answers.ts";

const { store } = liveAnswers;

/** One answer, as it grows. */
export const useLiveAnswer = (executionId: string): LiveAnswer | undefined =>
  useSyncExternalStore(store.subscribe, () => store.value.get(executionId));

/** One answer, as it grows. One that may go on counts as being written until it is known whether it does. */
export function usePossibleAnswer(
  question: Pick<LiveAnswer, "executionId" | "threadId">,
  mayGoOn: boolean,
): LiveAnswer | undefined {
  const live = useLiveAnswer(question.executionId);
  const areOpenKnown = useStore(liveAnswers.areOpenKnown);
  if (live || areOpenKnown || !mayGoOn) return live;
  return { ...question, prompt: "", askedAt: performance.timeOrigin, state: "writing", parts: [] };
}

/** The answers of a conversation that the window has seen, told apart by their ids and states alone: not by their texts. */
export function useAnswerStates(threadId: string): readonly LiveAnswer[] {
  const key = useSyncExternalStore(store.subscribe, () =>
    listOf(threadId)
      .map(({ executionId, state, prompt }) => `${executionId} ${state} ${prompt.length}`)
      .join("\n"),
  );
  return key === "" ? [] : listOf(threadId);
}

function listOf(threadId: string): readonly LiveAnswer[] {
  return [...store.value.values()].filter((answer) => answer.threadId === threadId);
}

/** Who gets what assistants outside read for their answers just now. */
export const useOutsideReceivers = (): string =>
  useSyncExternalStore(store.subscribe, () => {
    const open = [...store.value.values()].filter(isOpen);
    const receivers = open.flatMap(({ outside }) => (outside ? MAKERS[outside.providerKind].name : []));
    return [...new Set(receivers)].join(" and ");
  });

export type ThreadState = "writing" | "waiting";

/** What goes on in which conversation. */
export function useThreadStates(): ReadonlyMap<string, ThreadState> {
  const key = useSyncExternalStore(store.subscribe, describeOpenThreads);
  return new Map(key ? key.split("\n").map((line) => line.split(" ") as [string, ThreadState]) : []);
}

/** The last line about a conversation counts: one in which an answer is written doesn't wait, whatever comes after that. */
function describeOpenThreads(): string {
  const open = [...store.value.values()].filter(isOpen);
  const writing = open.filter(({ state, waitsFor }) => state === "writing" && !waitsFor);
  return [
    ...open.map(({ threadId }) => `${threadId} waiting`),
    ...writing.map(({ threadId }) => `${threadId} writing`),
  ].join("\n");
}
