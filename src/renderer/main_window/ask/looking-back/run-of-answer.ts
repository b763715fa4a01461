import type { HistoryMessage } from "../../../../../shared/agent/agent-threads.ts";
import type { ThreadArtifact } from "../../../../../shared/agent/thread-artifact.ts";
import { unfinishedAnswerIdOf } from "../../../../../shared/agent/turn-message-ids.ts";
import type { TurnPart } from "../../../../../shared/agent/turn-parts.ts";
import { listReadEntries } from "../transcript/list-read-entries.ts";
import { listTurns } from "../transcript/list-turns.ts";
import { type ConversationUsage, sumUsage } from "../transcript/sum-usage.ts";
import { textOfMessage } from "../transcript/text-of-message.ts";

/** How an answer came about. */
export interface RunOfAnswer {
  readonly executionId: string;
  /** Milliseconds since the epoch. */
  readonly askedAt: number;
  readonly question: string;
  readonly answer: string;
  readonly parts: readonly TurnPart[];
  readonly sources: HistoryMessage["sources"];
  /** The entries that its text may lead to, or undefined for all. */
  readonly readEntries: ReadonlySet<string> | undefined;
  /** As its provider names it. */
  readonly model: string;
  readonly provider: string;
  readonly usage: ConversationUsage;
  /** It was stopped, or failed on the way. */
  readonly isUnfinished: boolean;
}

/** The answers of a conversation, the latest first. Those that were taken over from another one have no run here. */
export function listRuns(
  messages: readonly HistoryMessage[],
  artifacts: readonly ThreadArtifact[],
): readonly RunOfAnswer[] {
  const usages = Map.groupBy(
    artifacts.filter(({ kind }) => kind === "usage"),
    ({ source }) => source.jobId,
  );
  return listTurns(messages, [])
    .flatMap(({ executionId, askedAt, question, answer }) => {
      const ofRun = usages.get(executionId);
      const { model, provider } = ofRun?.at(-1)?.details ?? {};
      const text = answer ? textOfMessage(answer) : "";
      if (!executionId || !ofRun || !text) return [];
      return {
        executionId,
        askedAt,
        question: question?.text ?? "",
        answer: text,
        parts: answer?.parts ?? [],
        sources: answer?.sources,
        usage: sumUsage(ofRun),
        readEntries: listReadEntries(answer),
        model: String(model),
        provider: String(provider),
        isUnfinished: answer?.id === unfinishedAnswerIdOf(executionId),
      };
    })
    .toReversed();
}
