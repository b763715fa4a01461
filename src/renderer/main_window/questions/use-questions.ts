import { type QueryClient, queryOptions, useQuery } from "@tanstack/react-query";
import type { HITLRequest } from "../../../../shared/agent/hitl-request.ts";
import { AgentIpcChannel, HITLRendererChannel } from "../../../../shared/channels/agent.ts";
import { ask } from "../bridge/ask.ts";
import { bridge } from "../bridge/bridge.ts";

export interface OpenQuestions {
  /** Those that wait longest first, so that none moves when another comes. */
  readonly questions: readonly HITLRequest[];
  /** More than are listed, where very many wait. */
  readonly total: number;
}

const SHOWN_AT_ONCE = 50;
/** Browsers run longer ones at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

const questionsQuery = queryOptions({
  queryKey: ["questions"],
  queryFn: async (): Promise<OpenQuestions> => {
    const { requests, total } = await ask(AgentIpcChannel.HITL_GET_PENDING, { limit: SHOWN_AT_ONCE });
    const questions = requests.filter(({ expiresAt = Infinity }) => expiresAt > Date.now()).toReversed();
    return { questions, total: total - requests.length + questions.length };
  },
  // Nobody may have heard of one that has run out meanwhile.
  refetchInterval: ({ state }) => {
    const ends = state.data?.questions.map(({ expiresAt = Infinity }) => expiresAt) ?? [];
    const next = Math.min(...ends) - Date.now();
    return Number.isFinite(next) && Math.min(Math.max(next, 0) + 1, LONGEST_TIMER_MS);
  },
});

/** Whatever waits for the user's answer. */
export const useQuestions = () => useQuery(questionsQuery);

/** Has questions come and go in the window as they do in the main part. */
export function followQuestions(queries: QueryClient): void {
  const refetch = () => void queries.invalidateQueries(questionsQuery);
  for (const channel of Object.values(HITLRendererChannel)) bridge.on(channel, refetch);
}

/** What was answered is gone at once. */
export function dropQuestion(queries: QueryClient, id: string): void {
  queries.setQueryData(questionsQuery.queryKey, (open) => {
    const questions = open?.questions.filter((question) => question.id !== id);
    return open && questions && { questions, total: open.total - open.questions.length + questions.length };
  });
}

/** Whether the main part still waits for an answer to it. */
export async function isOpen(queries: QueryClient, id: string): Promise<boolean> {
  const { questions } = await queries.fetchQuery({ ...questionsQuery, staleTime: 0 });
  return questions.some((question) => question.id === id);
}
